import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const CIPHER = 'aes-256-gcm'
const NONCE_LENGTH = 12
const TAG_LENGTH = 16
/** How many bytes longer the result of `encrypt` is than its content. */
export const ENCRYPTION_OVERHEAD = NONCE_LENGTH + TAG_LENGTH

/** Encrypts content. It can only be decrypted with the same binding, which says what it is used for. */
export function encrypt(key: Uint8Array, binding: string | Uint8Array, content: Uint8Array): Buffer {
  return Buffer.concat(encryptToBuffers(key, binding, content))
}

/** Like `encrypt`, for large content that is written buffer by buffer. Saves a copy. */
export function encryptToBuffers(key: Uint8Array, binding: string | Uint8Array, content: Uint8Array): Buffer[] {
  const nonce = randomBytes(NONCE_LENGTH)
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(binding))
  const encrypted = cipher.update(content)
  // With GCM, this returns no further bytes.
  cipher.final()
  return [nonce, cipher.getAuthTag(), encrypted]
}

/** Throws an error if the bytes are damaged, or were encrypted with another key or binding. */
export function decrypt(key: Uint8Array, binding: string | Uint8Array, encrypted: Uint8Array): Buffer {
  const decipher = createDecipheriv(CIPHER, key, encrypted.subarray(0, NONCE_LENGTH), { authTagLength: TAG_LENGTH })
  decipher.setAAD(Buffer.from(binding)).setAuthTag(encrypted.subarray(NONCE_LENGTH, ENCRYPTION_OVERHEAD))
  const content = decipher.update(encrypted.subarray(ENCRYPTION_OVERHEAD))
  // This checks the content, and returns no further bytes.
  decipher.final()
  return content
}

/** The nonce differs each time that something is encrypted, so it can serve as a revision. */
export function nonceOf(encrypted: Uint8Array): string {
  return Buffer.from(encrypted.subarray(0, NONCE_LENGTH)).toString('hex')
}
