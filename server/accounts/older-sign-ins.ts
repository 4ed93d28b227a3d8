import { hash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { AppConfig } from '../config.ts'
import type { Vault } from '../vault/vault.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'
import type { SavedSignIn } from './session-store.ts'

const FILE = /^[0-9a-f]{64}$/
/** Milliseconds. */
const LONGEST_LIFE = 2_592_000_000

interface OlderSignIn {
  saved: Omit<SavedSignIn, 'way'>
  /** Deletes it where it was. */
  taken: () => void
}

/**
 * Sign-ins that were saved when they opened only under the configuration that wrote them, as a whole. Those of another
 * configuration wait for it, for as long as they could have lasted.
 */
export function* olderSignIns(vault: Vault, config: AppConfig): Generator<OlderSignIn> {
  const binding = hash('sha256', JSON.stringify(config), 'buffer')
  const { directory, file } = vault.store('sign-ins', (directory, key) => ({
    directory,
    file: (path: string) => new VaultFile(path, key, binding),
  }))
  // Where they all stood once.
  const list = vault.store('sessions', file)
  const rows = readable<[string, Omit<SavedSignIn, 'way' | 'id'>][]>(list) ?? []
  for (const [id, saved] of rows) yield { saved: { ...saved, id }, taken: () => {} }
  if (rows.length > 0) list.delete()

  for (const name of readdirSync(directory).filter((each) => FILE.test(each))) {
    const path = join(directory, name)
    const saved = readable<Omit<SavedSignIn, 'way'>>(file(path))
    if (saved) yield { saved, taken: () => file(path).delete() }
    else if (Date.now() - statSync(path).mtimeMs > LONGEST_LIFE) file(path).delete()
  }
}

/** The content of a file; nothing when there is none or it does not open. One that cannot be read at all stops the start. */
function readable<Content>(file: VaultFile): Content | undefined {
  try {
    return file.read() as Content | undefined
  } catch (error) {
    if (error instanceof UnreadableFile) return undefined
    throw error
  }
}
