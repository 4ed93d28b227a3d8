import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from './vault-file.ts'

const KEY_BYTES = 32
/**
 * The files and folders that are encrypted with the key. If the key is missing while one of them has content, no new
 * key is created, since the content would be lost. Never remove an entry, even if its feature no longer exists.
 */
const ENCRYPTED_STORES = [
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

/** The server's encrypted storage. */
export interface Vault {
  /** Opens the store of a feature, with a path in the vault's directory and the vault's key. */
  store: <Store>(name: string, opener: (path: string, key: Buffer) => Store) => Store
}

export function openVault(directory: string, suppliedKey?: Buffer): Vault {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  chmodSync(directory, 0o700)
  const key = suppliedKey ? copyKey(suppliedKey) : readOrCreateKey(directory)
  return { store: (name, opener) => opener(join(directory, name), key) }
}

function copyKey(key: Buffer): Buffer {
  if (key.length !== KEY_BYTES) throw new Error('Invalid supplied session vault key')
  return Buffer.from(key)
}

/**
 * Reads the key, or creates it on the first start. An empty key file counts as missing, since a full disk can leave
 * one.
 */
function readOrCreateKey(directory: string): Buffer {
  const path = join(directory, 'key')
  if (!hasContent(path)) {
    if (ENCRYPTED_STORES.some((name) => hasContent(join(directory, name))))
      throw new Error(`Session vault key is missing: ${keyAdvice(path)}`)
    replaceFile(path, randomBytes(KEY_BYTES))
  }
  const key = readFileSync(path)
  if (key.length !== KEY_BYTES) throw new Error(`Invalid session vault key: ${keyAdvice(path)}`)
  return key
}

function keyAdvice(path: string): string {
  return `restore ${path} from a backup. Without it, nothing in that directory can be read. To start with an empty directory instead, move all files out of it.`
}

function hasContent(path: string): boolean {
  const entry = statSync(path, { throwIfNoEntry: false })
  return entry !== undefined && (entry.isDirectory() ? readdirSync(path).length > 0 : entry.size > 0)
}
