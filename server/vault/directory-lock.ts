import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const SQLITE_BUSY = 5
/** Keeps the databases from being garbage collected, which would release their locks. */
const locks: DatabaseSync[] = []

/**
 * Keeps other Tavro servers from using the same directory, since they would overwrite each other's files. The operating
 * system releases the lock when the process ends, even after a crash.
 */
export function lockDirectory(directory: string): void {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  try {
    const lock = new DatabaseSync(join(directory, 'lock'), { timeout: 0 })
    locks.push(lock)
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
  } catch (error) {
    // The server also starts if the disk is full or doesn't support locks.
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY)
      throw new Error(`Another Tavro server is using ${directory}. Stop it first, or choose another directory.`)
  }
}
