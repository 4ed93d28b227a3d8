import { hash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { AppConfig } from '../config.ts'
import type { Vault } from '../vault/vault.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'
import type { SavedSignIn } from './session-store.ts'

const FILE = /^[0-9a-f]{64}$/
const MAX_LIFETIME_MS = 2_592_000_000

interface OldSignIn {
  saved: Omit<SavedSignIn, 'way'>
  /** Deletes the old file. */
  remove: () => void
}

/**
 * Reads sign-ins in the formats of earlier versions. These could only be decrypted with exactly the same configuration.
 * Files from other configurations are kept until their sign-ins have expired, in case that configuration is restored.
 */
export function* readOldSignIns(vault: Vault, config: AppConfig): Generator<OldSignIn> {
  const binding = hash('sha256', JSON.stringify(config), 'buffer')
  const { directory, file } = vault.store('sign-ins', (directory, key) => ({
    directory,
    file: (path: string) => new VaultFile(path, key, binding),
  }))
  // The first version stored all sign-ins in this file.
  const list = vault.store('sessions', file)
  const rows = readIfDecryptable<[string, Omit<SavedSignIn, 'way' | 'id'>][]>(list) ?? []
  for (const [id, saved] of rows) yield { saved: { ...saved, id }, remove: () => {} }
  if (rows.length > 0) list.delete()

  for (const name of readdirSync(directory).filter((file) => FILE.test(file))) {
    const path = join(directory, name)
    const saved = readIfDecryptable<Omit<SavedSignIn, 'way'>>(file(path))
    if (saved) yield { saved, remove: () => file(path).delete() }
    else if (Date.now() - statSync(path).mtimeMs > MAX_LIFETIME_MS) file(path).delete()
  }
}

/**
 * Returns the content of a file, or undefined if it doesn't exist or can't be decrypted. Other errors prevent the
 * server from starting.
 */
function readIfDecryptable<Content>(file: VaultFile): Content | undefined {
  try {
    return file.read() as Content | undefined
  } catch (error) {
    if (error instanceof UnreadableFile) return undefined
    throw error
  }
}
