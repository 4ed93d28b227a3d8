import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { KeyStore } from '../platform.ts'

const SERVICE = 'Tavro'
const ACCOUNT = 'desktop'
const NONCE = 12
const TAG = 16

/** The place for secrets that the operating system locks with the user's password. */
interface SecretPlace {
  read(): string | null
  write(secret: string): void
}

/** That of this system; nothing where there is none. */
export async function systemSecrets(): Promise<SecretPlace | undefined> {
  try {
    const { Entry } = await import('@napi-rs/keyring')
    // Each belongs to the key store that runs when it is made, and that can start late, or again.
    const entry = () => new Entry(SERVICE, ACCOUNT, { linux: { store: 'secret-service' } })
    return { read: () => entry().getPassword(), write: (secret) => entry().setPassword(secret) }
  } catch {
    return undefined
  }
}

/** Encrypts with a secret that only the system's key store has. */
export function keyStoreOver(place: SecretPlace | undefined): KeyStore {
  const secret = () => {
    const kept = place?.read()
    return kept ? Buffer.from(kept, 'base64') : undefined
  }
  return {
    async available() {
      try {
        place?.read()
        return place !== undefined
      } catch {
        return false
      }
    },
    async encrypt(text) {
      const key = secret() ?? randomBytes(32)
      place!.write(key.toString('base64'))
      const nonce = randomBytes(NONCE)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64')
    },
    async decrypt(encrypted) {
      const key = secret()
      if (!key) throw new Error('The key store no longer knows the secret.')
      const bytes = Buffer.from(encrypted, 'base64')
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE))
      decipher.setAuthTag(bytes.subarray(NONCE, NONCE + TAG))
      return Buffer.concat([decipher.update(bytes.subarray(NONCE + TAG)), decipher.final()]).toString('utf8')
    },
  }
}
