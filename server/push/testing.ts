/*
 * Stands in for a push service in tests: it hands out a subscription, catches what is sent to it
 * and decrypts it with the private key that belongs to that subscription. `fetcher` goes where the
 * sending code expects a real one, and tests then look at `received`. The two functions below also
 * work alone, for messages and tokens that did not pass through the service.
 */
import { createDecipheriv, createECDH, createPublicKey, randomBytes, verify } from 'node:crypto'
import type { BrowserSubscription } from '../../shared/accounts/push.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { CURVE, contentKeys, HEADER_BYTES, LAST_RECORD } from './encryption.ts'

interface Push {
  endpoint: string
  headers: Headers
  payload: unknown
}

/** Replaces the push service of a browser, and decrypts the messages like the browser. */
export class TestPushService {
  readonly received: Push[] = []
  /** The status of all responses. */
  status = 201
  readonly #receiver = createECDH(CURVE)
  readonly #auth = randomBytes(16).toString('base64url')

  constructor() {
    this.#receiver.generateKeys()
  }

  /**
   * The name changes nothing but the endpoint; the keys are the same for all subscriptions of one
   * instance.
   */
  subscription(name: string): BrowserSubscription {
    const p256dh = this.#receiver.getPublicKey().toString('base64url')
    return { endpoint: `https://fcm.googleapis.com/fcm/send/${name}`, keys: { p256dh, auth: this.#auth } }
  }

  /** Receives push messages. All other requests are sent normally. */
  fetcher: Fetcher = async (url, init) => {
    if (new URL(url).hostname !== 'fcm.googleapis.com') return fetch(url, init)
    const text = decryptPayload(init.body as Buffer, this.#receiver.getPrivateKey(), this.#auth)
    this.received.push({ endpoint: url, headers: new Headers(init.headers), payload: JSON.parse(text.toString()) })
    return new Response(null, { status: this.status })
  }
}

export function decryptPayload(message: Buffer, privateKey: Buffer, auth: string): Buffer {
  const receiver = createECDH(CURVE)
  receiver.setPrivateKey(privateKey)
  const salt = message.subarray(0, 16)
  // The 16 bytes of salt are followed by 4 for the record size and 1 for the key length, so the
  // sender's public key starts at 21.
  const sender = message.subarray(21, HEADER_BYTES)
  const keys = { auth, salt, receiver: receiver.getPublicKey(), sender }
  const { key, nonce } = contentKeys(receiver.computeSecret(sender), keys)
  const decipher = createDecipheriv('aes-128-gcm', key, nonce).setAuthTag(message.subarray(-16))
  const record = Buffer.concat([decipher.update(message.subarray(HEADER_BYTES, -16)), decipher.final()])
  // Zeros after the delimiter are padding. For "hi", 2, 0, 0 the last byte that isn't zero is at
  // 2, and the first two bytes are returned.
  const end = record.findLastIndex((byte) => byte !== 0)
  if (record[end] !== LAST_RECORD) throw new Error('Invalid padding delimiter')
  return record.subarray(0, end)
}

/** Returns the claims of the token in an Authorization value, or undefined if the signature is wrong. */
export function vapidClaims(authorization: string, publicKey: string): unknown {
  const [header, claims, signature] = /t=([^,\s]+)/.exec(authorization)![1]!.split('.') as [string, string, string]
  const point = Buffer.from(publicKey, 'base64url')
  // Byte 0 marks an uncompressed point; x and y follow with 32 bytes each.
  const [x, y] = [point.subarray(1, 33), point.subarray(33)].map((half) => half.toString('base64url')) as [
    string,
    string,
  ]
  const key = createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' })
  const signed = Buffer.from(`${header}.${claims}`)
  // A JWT holds r and s joined together, while Node expects DER by default, which would make valid
  // signatures fail.
  const isValid = verify('sha256', signed, { key, dsaEncoding: 'ieee-p1363' }, Buffer.from(signature, 'base64url'))
  return isValid ? JSON.parse(Buffer.from(claims, 'base64url').toString()) : undefined
}
