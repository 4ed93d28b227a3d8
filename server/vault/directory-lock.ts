import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const BUSY = 5
/** They hold their files for as long as they are not collected. */
const held: DatabaseSync[] = []

/**
 * Keeps other servers away from a directory, since each would overwrite what the other one stores.
 * The lock is the operating system's: it ends with the process, however that ends.
 */
export function holdDirectory(directory: string): void {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  try {
    const lock = new DatabaseSync(join(directory, 'lock'), { timeout: 0 })
    held.push(lock)
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
  } catch (error) {
    // A disk that is full or cannot lock does not keep the server from starting.
    if ((error as { errcode?: number }).errcode === BUSY)
      throw new Error(`Another Tavro server is using ${directory}. Stop it first, or choose another directory.`)
  }
}
