import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { readIfThere, writeWhole } from './files.ts'
import type { KeyStore } from './platform.ts'

const KEY_LENGTH = 32
const FILE = 'vault-key.os'
/** Where the runtime keeps what is encrypted with the key. */
export const VAULT = 'vault'

/** The saved sign-ins cannot be read any more, or not now. */
export class LockedVault extends Error {}

/** The key of the vault, which the system's key store locks; nothing where there is no safe one. */
export async function vaultKey(directory: string, keyStore: KeyStore): Promise<Buffer | undefined> {
  const path = join(directory, FILE)
  const encrypted = await readIfThere(path)
  const isAvailable = await keyStore.available()
  if (encrypted === undefined) return isAvailable ? newKey(directory, path, keyStore) : undefined
  // One that is not there now may be there again after the next try.
  const text = isAvailable && (await keyStore.decrypt(encrypted).catch(() => undefined))
  if (!text) throw new LockedVault('The system key store could not unlock your saved sign-in.')
  const key = Buffer.from(text, 'base64')
  if (key.length !== KEY_LENGTH) throw new LockedVault('The saved sign-in key is invalid.')
  return key
}

/** A new key would make what is there unreadable for good. */
export function assertNewVaultKey(directory: string): void {
  if (existsSync(join(directory, VAULT)))
    throw new LockedVault('Your saved sign-ins are there, but the key to them is missing.')
}

async function newKey(directory: string, path: string, keyStore: KeyStore): Promise<Buffer | undefined> {
  assertNewVaultKey(directory)
  const key = randomBytes(KEY_LENGTH)
  // A key store can be there and take nothing, as without a password of its own.
  const encrypted = await keyStore.encrypt(key.toString('base64')).catch(() => undefined)
  if (encrypted === undefined) return undefined
  await writeWhole(path, encrypted)
  return key
}

/** Begins anew, and keeps the old sign-ins beside, for who gets the key store back. */
export async function putVaultAside(directory: string, now: Date): Promise<void> {
  const aside = join(directory, `locked-${now.toISOString().replace(/\W/g, '-')}`)
  await mkdir(aside, { mode: 0o700 })
  for (const name of [VAULT, FILE]) {
    if (existsSync(join(directory, name))) await rename(join(directory, name), join(aside, name))
  }
}
