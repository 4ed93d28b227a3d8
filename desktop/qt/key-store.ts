import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { KeyStore } from '../platform.ts'

const SERVICE = 'Tavro'
const ACCOUNT = 'desktop'
const NONCE_LENGTH = 12
const TAG_LENGTH = 16

/** The operating system's storage for secrets, which is protected by the user's password. */
interface SecretStorage {
  read(): string | null
  write(secret: string): void
}

/** Returns the storage of this system, or undefined if there is none. */
export async function systemSecretStorage(): Promise<SecretStorage | undefined> {
  try {
    const { Entry } = await import('@napi-rs/keyring')
    // An Entry is connected to the key store that is running when it is created. The key store may start later, or
    // restart.
    const entry = () => new Entry(SERVICE, ACCOUNT, { linux: { store: 'secret-service' } })
    return { read: () => entry().getPassword(), write: (secret) => entry().setPassword(secret) }
  } catch {
    return undefined
  }
}

/** Returns a key store that encrypts with a key from the system's storage for secrets. */
export function createKeyStore(storage: SecretStorage | undefined): KeyStore {
  const secret = () => {
    const stored = storage?.read()
    return stored ? Buffer.from(stored, 'base64') : undefined
  }
  return {
    async isAvailable() {
      try {
        storage?.read()
        return storage !== undefined
      } catch {
        return false
      }
    },
    async encrypt(text) {
      const key = secret() ?? randomBytes(32)
      storage!.write(key.toString('base64'))
      const nonce = randomBytes(NONCE_LENGTH)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64')
    },
    async decrypt(encrypted) {
      const key = secret()
      if (!key) throw new Error('The system’s key store no longer contains the key.')
      const bytes = Buffer.from(encrypted, 'base64')
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE_LENGTH))
      decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH))
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_LENGTH + TAG_LENGTH)), decipher.final()]).toString(
        'utf8',
      )
    },
  }
}
