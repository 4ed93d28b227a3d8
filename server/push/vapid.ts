import { createPrivateKey, generateKeyPairSync, sign } from 'node:crypto'

/** Identifies the server to push services (RFC 8292). */

const TOKEN_SECONDS = 43_200

/** The server's key pair in JWK format. `d` is the private key. */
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

/** The public key that browsers need to subscribe. */
export function vapidPublicKey({ x, y }: VapidKeys): string {
  return Buffer.concat([Buffer.of(4), Buffer.from(x, 'base64url'), Buffer.from(y, 'base64url')]).toString('base64url')
}

/** Returns the Authorization value for a push message. `now` is in milliseconds. */
export function vapidAuthorization(endpoint: string, keys: VapidKeys, subject: string, now: number): string {
  const claims = { aud: new URL(endpoint).origin, exp: Math.floor(now / 1000) + TOKEN_SECONDS, sub: subject }
  const content = [{ typ: 'JWT', alg: 'ES256' }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')
  const key = createPrivateKey({ key: { ...keys }, format: 'jwk' })
  const signature = sign('sha256', Buffer.from(content), { key, dsaEncoding: 'ieee-p1363' }).toString('base64url')
  return `vapid t=${content}.${signature}, k=${vapidPublicKey(keys)}`
}
