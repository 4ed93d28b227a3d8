import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const CIPHER = 'aes-256-gcm'
const NONCE = 12
const TAG = 16
/** Bytes that a seal adds to its content. */
export const SEAL_LENGTH = NONCE + TAG

/** Encrypts bytes. The binding says what they are for: they open with the same one only. */
export function seal(key: Uint8Array, binding: string | Uint8Array, content: Uint8Array): Buffer {
  return Buffer.concat(sealInPieces(key, binding, content))
}

/** The same, to be written one after the other: what is large is not copied once more. */
export function sealInPieces(key: Uint8Array, binding: string | Uint8Array, content: Uint8Array): Buffer[] {
  const nonce = randomBytes(NONCE)
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(binding))
  const sealed = cipher.update(content)
  // This cipher keeps nothing back for its end.
  cipher.final()
  return [nonce, cipher.getAuthTag(), sealed]
}

/** Throws for anything but what `seal` made with the same key and binding. */
export function open(key: Uint8Array, binding: string | Uint8Array, sealed: Uint8Array): Buffer {
  const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, NONCE), { authTagLength: TAG })
  decipher.setAAD(Buffer.from(binding)).setAuthTag(sealed.subarray(NONCE, NONCE + TAG))
  const content = decipher.update(sealed.subarray(NONCE + TAG))
  // It proves all before it, and adds nothing.
  decipher.final()
  return content
}

/** Another one each time that something is sealed. */
export function sealOf(sealed: Uint8Array): string {
  return Buffer.from(sealed.subarray(0, NONCE)).toString('hex')
}
