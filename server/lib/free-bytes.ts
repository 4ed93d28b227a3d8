import { statfsSync } from 'node:fs'

/** What the disk of a directory still takes. */
export function freeBytes(directory: string): number {
  const { bavail, bsize } = statfsSync(directory)
  return bavail * bsize
}
