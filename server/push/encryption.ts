import { createCipheriv, createECDH, ECDH, hkdfSync, randomBytes } from 'node:crypto'
import type { BrowserSubscription } from '../../shared/accounts/push.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'

/** Encrypts push messages, so that only the browser can read them (RFC 8291). */

type SubscriptionKeys = BrowserSubscription['keys']

export const CURVE = 'prime256v1'
const POINT_BYTES = 65
const SECRET_BYTES = 16
const SALT_BYTES = 16
const TAG_BYTES = 16
const RECORD_SIZE = 4096
export const HEADER_BYTES = SALT_BYTES + 4 + 1 + POINT_BYTES
export const LAST_RECORD = 2

/** Normalizes the keys of a browser's subscription. Returns undefined if they are invalid. */
export function subscriptionKeys(value: unknown): SubscriptionKeys | undefined {
  if (!isObject(value) || !isNonEmptyString(value.p256dh, 200) || !isNonEmptyString(value.auth, 64)) return undefined
  const point = Buffer.from(value.p256dh, 'base64url')
  const auth = Buffer.from(value.auth, 'base64url')
  if (point.length !== POINT_BYTES || !isOnCurve(point) || auth.length !== SECRET_BYTES) return undefined
  return { p256dh: point.toString('base64url'), auth: auth.toString('base64url') }
}

function isOnCurve(point: Buffer): boolean {
  try {
    return point[0] === 4 && ECDH.convertKey(point, CURVE).length > 0
  } catch {
    return false
  }
}

interface EncryptionOptions {
  /** Set in tests for a predictable result. By default, each message has a new key. */
  senderKey?: Buffer
  salt?: Buffer
  /** Hides the length of the text. */
  padding?: number
}

/** Creates the body of a push message: a single record in the format of RFC 8188. */
export function encryptPayload(
  plaintext: string,
  { p256dh, auth }: SubscriptionKeys,
  { senderKey, salt = randomBytes(SALT_BYTES), padding = 0 }: EncryptionOptions = {},
): Buffer<ArrayBuffer> {
  const record = Buffer.concat([Buffer.from(plaintext), Buffer.of(LAST_RECORD), Buffer.alloc(padding)])
  if (HEADER_BYTES + record.length + TAG_BYTES > RECORD_SIZE) throw new Error('Push payload is too large')
  const sender = createECDH(CURVE)
  if (senderKey) sender.setPrivateKey(senderKey)
  else sender.generateKeys()
  const receiver = Buffer.from(p256dh, 'base64url')
  const shared = sender.computeSecret(receiver)
  const { key, nonce } = contentKeys(shared, { auth, salt, receiver, sender: sender.getPublicKey() })
  const cipher = createCipheriv('aes-128-gcm', key, nonce)
  const encrypted = [cipher.update(record), cipher.final()]
  const size = Buffer.alloc(4)
  size.writeUInt32BE(RECORD_SIZE)
  return Buffer.concat([salt, size, Buffer.of(POINT_BYTES), sender.getPublicKey(), ...encrypted, cipher.getAuthTag()])
}

/** Derives the encryption key and the nonce from the shared secret. */
export function contentKeys(
  shared: Buffer,
  { auth, salt, receiver, sender }: { auth: string; salt: Buffer; receiver: Buffer; sender: Buffer },
): { key: Buffer; nonce: Buffer } {
  const info = Buffer.concat([Buffer.from('WebPush: info\0'), receiver, sender])
  const secret = hkdfSync('sha256', shared, Buffer.from(auth, 'base64url'), info, 32)
  const derived = (name: string, bytes: number) =>
    Buffer.from(hkdfSync('sha256', secret, salt, `Content-Encoding: ${name}\0`, bytes))
  return { key: derived('aes128gcm', 16), nonce: derived('nonce', 12) }
}
