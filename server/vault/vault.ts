import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from './vault-file.ts'

const KEY_BYTES = 32
/**
 * Whatever of these exists cannot be read again without its key. The list stays whole, whichever features are there:
 * a key that is missing is never made anew while one of them still has something.
 */
const ENCRYPTED = [
  'sign-ins',
  'sessions',
  'templates',
  'signatures',
  'mail-imports',
  'paused-rules',
  'contact-merges',
  'calendar-feeds',
  'file-staging',
  'file-folders',
  'office-staging',
  'office-relative',
  'bridge-profiles',
  'bridge-unfiled',
  'push',
]

/** The server's encrypted storage: a directory and its key. */
export interface Vault {
  /** Opens a feature's own store, on a path in the vault's directory and with the vault's key. */
  store: <Store>(name: string, opener: (path: string, key: Buffer) => Store) => Store
}

export function openVault(directory: string, suppliedKey?: Buffer): Vault {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  chmodSync(directory, 0o700)
  const key = suppliedKey ? suppliedCopy(suppliedKey) : ownKey(directory)
  return { store: (name, opener) => opener(join(directory, name), key) }
}

function suppliedCopy(key: Buffer): Buffer {
  if (key.length !== KEY_BYTES) throw new Error('Invalid supplied session vault key')
  return Buffer.from(key)
}

/** A first start on a full disk can leave an empty key; nothing was ever encrypted with that. */
function ownKey(directory: string): Buffer {
  const path = join(directory, 'key')
  if (!holdsSomething(path)) {
    if (ENCRYPTED.some((name) => holdsSomething(join(directory, name))))
      throw new Error(`Session vault key is missing: ${wayOut(path)}`)
    replaceFile(path, randomBytes(KEY_BYTES))
  }
  const key = readFileSync(path)
  if (key.length !== KEY_BYTES) throw new Error(`Invalid session vault key: ${wayOut(path)}`)
  return key
}

function wayOut(path: string): string {
  return `put back ${path} from a backup. Without it nothing in that directory can be read any more; Tavro starts anew once all of it is moved away.`
}

function holdsSomething(path: string): boolean {
  const found = statSync(path, { throwIfNoEntry: false })
  return found !== undefined && (found.isDirectory() ? readdirSync(path).length > 0 : found.size > 0)
}
