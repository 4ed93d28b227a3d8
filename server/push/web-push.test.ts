/*
 * Checks push encryption, endpoints, keys, sending and the relay address without any network.
 * Published example values pin the encryption to the standard; sending runs against
 * `TestPushService`, which decrypts what it gets, so headers, payload and signature are checked
 * from the receiver's side.
 */
import { expect, test } from 'vitest'
import { encryptPayload, subscriptionKeys } from './encryption.ts'
import { pushRelayBase } from './push-relay-base.ts'
import { pushEndpoint, sendPush } from './send-push.ts'
import { decryptPayload, TestPushService, vapidClaims } from './testing.ts'
import { createVapidKeys, vapidPublicKey } from './vapid.ts'

const bytes = (text: string) => Buffer.from(text, 'base64url')

test('encrypts the example of RFC 8291', () => {
  const keys = {
    p256dh: 'BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4',
    auth: 'BTBZMqHH6r4Tts7J_aSIgg',
  }
  // Both are normally different for each message. Fixing them makes the result repeatable, so it
  // can be compared as a whole.
  const senderKey = bytes('yfWPiYE-n46HLnH0KqZOF1fJJU3MYrct3AELtAQ-oRw')
  const salt = bytes('DGv6ra1nlYgDCS1FRnbzlw')
  const text = 'When I grow up, I want to be a watermelon'
  expect(encryptPayload(text, keys, { senderKey, salt }).toString('base64url')).toBe(
    'DGv6ra1nlYgDCS1FRnbzlwAAEABBBP4z9KsN6nGRTbVYI_c7VJSPQTBtkgcy27mlmlMoZIIgDll6e3vCYLocInmYWAmS6TlzAC8wEqKK6PBru3jl7A_yl95bQpu6cVPTpK4Mqgkf1CXztLVBSt2Ks3oZwbuwXPXLWyouBWLVWGNWQexSgSxsj_Qulcy4a-fN',
  )
  const receiverKey = bytes('q1dXpw3UpT5VOmu_cf_v6ih07Aems3njxI-JWgLcM94')
  // Fills a record exactly: 86 bytes of header, 3990 of text, 1 delimiter, 3 of padding and a tag
  // of 16 make 4096. Without padding, 3994 characters come to 4097, one too many.
  const padded = encryptPayload('x'.repeat(3990), keys, { padding: 3 })
  expect(padded).toHaveLength(4096)
  expect(String(decryptPayload(padded, receiverKey, keys.auth))).toBe('x'.repeat(3990))
  expect(() => encryptPayload('x'.repeat(3994), keys)).toThrow('Push payload is too large')
})

// The default port 443 disappears when the URL is parsed, so it is accepted, unlike 8443. The last
// URL has 27 + 2022 = 2049 characters, one more than allowed.
test.each([
  ['https://fcm.googleapis.com:443/fcm/send/x', 'https://fcm.googleapis.com/fcm/send/x'],
  ['https://WEB.push.apple.com/x', 'https://web.push.apple.com/x'],
  ['https://db5p.notify.windows.com/w/?token=x', 'https://db5p.notify.windows.com/w/?token=x'],
  ['https://updates.push.services.mozilla.com:8443/x', undefined],
  ['http://fcm.googleapis.com/x', undefined],
  ['https://me@fcm.googleapis.com/x', undefined],
  ['https://a.b.push.apple.com/x', undefined],
  ['https://fcm.googleapis.com.example.org/x', undefined],
  [`https://fcm.googleapis.com/${'x'.repeat(2022)}`, undefined],
])('%.60s becomes %s', (value, endpoint) => {
  expect(pushEndpoint(value)).toBe(endpoint)
})

test('rejects invalid keys', () => {
  const { keys } = new TestPushService().subscription('x')
  expect(subscriptionKeys({ p256dh: `${keys.p256dh}=`, auth: `${keys.auth}==` })).toEqual(keys)
  // Starts with 4 and has 65 bytes like a real key, so its form is right and just the curve check
  // can refuse it.
  const offCurve = Buffer.alloc(65, 4).toString('base64url')
  for (const wrong of [
    { p256dh: offCurve },
    { p256dh: keys.p256dh.slice(0, 44) },
    { auth: `${keys.auth}AA` },
    { auth: 1 },
  ])
    expect(subscriptionKeys({ ...keys, ...wrong })).toBeUndefined()
})

test.each([
  [201, 'sent'],
  [410, 'gone'],
  [404, 'gone'],
  [301, 'failed'],
  [429, 'failed'],
])('status %i means %s', async (status, result) => {
  const service = new TestPushService()
  service.status = status
  const vapid = createVapidKeys()
  const payload = { v: 1, kind: 'mail', scope: 's', accountId: 'a', connectionId: 'default' } as const
  // `now` is in milliseconds: 5999 is rounded down to 5 seconds, and 43,200 more give the `exp` of
  // 43,205 expected below.
  const options = { vapid, subject: 'https://app.test/', fetcher: service.fetcher, now: 5999, topic: 'news' }
  expect(await sendPush(service.subscription('x'), payload, options)).toBe(result)
  const [{ headers, payload: received }] = service.received as [(typeof service.received)[0]]
  expect(received).toEqual(payload)
  expect(Object.fromEntries(headers)).toMatchObject({ ttl: '86400', urgency: 'normal', topic: 'news' })
  expect(vapidClaims(headers.get('authorization')!, vapidPublicKey(vapid))).toEqual({
    aud: 'https://fcm.googleapis.com',
    exp: 43_205,
    sub: 'https://app.test/',
  })
})

test('rejects an invalid pushRelayUrl', () => {
  expect(pushRelayBase('https://APP.test/mail/')).toBe('https://app.test/mail/')
  expect(pushRelayBase('')).toBe('')
  // A bare "?" gives an empty query once parsed, so it is found in the text of the address and not
  // in the parsed URL.
  for (const wrong of [
    'mail',
    'https://app.test/mail',
    'ftp://app.test/',
    'https://me@app.test/',
    'https://app.test/?',
  ])
    expect(() => pushRelayBase(wrong)).toThrow('pushRelayUrl must be')
})
