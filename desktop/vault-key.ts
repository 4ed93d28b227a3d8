import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { readFileIfExists, writeFileAtomically } from './files.ts'
import type { KeyStore } from './platform.ts'

const KEY_LENGTH = 32
const KEY_FILE = 'vault-key.os'
/** The directory of the files that are encrypted with the key. */
export const VAULT_DIRECTORY = 'vault'

/** Thrown when the saved sign-ins can't be decrypted, perhaps only for now. */
export class LockedVaultError extends Error {}

/** Returns the key of the vault, or undefined if the system has no safe key store. Creates a key at the first start. */
export async function loadVaultKey(directory: string, keyStore: KeyStore): Promise<Buffer | undefined> {
  const path = join(directory, KEY_FILE)
  const encrypted = await readFileIfExists(path)
  const isAvailable = await keyStore.isAvailable()
  if (encrypted === undefined) return isAvailable ? createKey(directory, path, keyStore) : undefined
  // A key store that isn't available now may be available when the user tries again.
  const text = isAvailable && (await keyStore.decrypt(encrypted).catch(() => undefined))
  if (!text) throw new LockedVaultError('The system key store could not unlock your saved sign-in.')
  const key = Buffer.from(text, 'base64')
  if (key.length !== KEY_LENGTH) throw new LockedVaultError('The saved sign-in key is invalid.')
  return key
}

/** Throws if there are saved sign-ins, which a new key would make unreadable forever. */
export function assertNewVaultKey(directory: string): void {
  if (existsSync(join(directory, VAULT_DIRECTORY)))
    throw new LockedVaultError('The key to your saved sign-ins is missing.')
}

async function createKey(directory: string, path: string, keyStore: KeyStore): Promise<Buffer | undefined> {
  assertNewVaultKey(directory)
  const key = randomBytes(KEY_LENGTH)
  // Some key stores are available but reject new secrets, e.g. if the user hasn't set a password for them.
  const encrypted = await keyStore.encrypt(key.toString('base64')).catch(() => undefined)
  if (encrypted === undefined) return undefined
  await writeFileAtomically(path, encrypted)
  return key
}

/**
 * Moves the saved sign-ins to another directory, from which users can restore them once their key store works again.
 */
export async function setVaultAside(directory: string, now: Date): Promise<void> {
  const aside = join(directory, `locked-${now.toISOString().replace(/\W/g, '-')}`)
  await mkdir(aside, { mode: 0o700 })
  for (const name of [VAULT_DIRECTORY, KEY_FILE]) {
    if (existsSync(join(directory, name))) await rename(join(directory, name), join(aside, name))
  }
}
