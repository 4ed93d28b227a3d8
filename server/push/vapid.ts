import { createPrivateKey, generateKeyPairSync, sign } from 'node:crypto'

/** Tells push services who sends (RFC 8292). */

const TOKEN_SECONDS = 43_200

/** The server's own pair of keys; only their public form leaves it. */
export interface VapidKeys {
  kty: 'EC'
  crv: 'P-256'
  x: string
  y: string
  d: string
}

export function createVapidKeys(): VapidKeys {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const { x, y, d } = privateKey.export({ format: 'jwk' }) as unknown as VapidKeys
  return { kty: 'EC', crv: 'P-256', x, y, d }
}

/** The key that browsers subscribe with. */
export function vapidPublicKey({ x, y }: VapidKeys): string {
  return Buffer.concat([Buffer.of(4), Buffer.from(x, 'base64url'), Buffer.from(y, 'base64url')]).toString('base64url')
}

/** The Authorization value for one push, at a time in milliseconds. */
export function vapidAuthorization(endpoint: string, keys: VapidKeys, subject: string, now: number): string {
  const claims = { aud: new URL(endpoint).origin, exp: Math.floor(now / 1000) + TOKEN_SECONDS, sub: subject }
  const signed = [{ typ: 'JWT', alg: 'ES256' }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')
  const key = createPrivateKey({ key: { ...keys }, format: 'jwk' })
  const signature = sign('sha256', Buffer.from(signed), { key, dsaEncoding: 'ieee-p1363' }).toString('base64url')
  return `vapid t=${signed}.${signature}, k=${vapidPublicKey(keys)}`
}
