import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'

export const BODY_FOLDER = 'tavro-office-body-'
const LEFTOVER = new RegExp(`^${BODY_FOLDER}[A-Za-z\\d]{6}$`)

/** Prepares the place of documents on their way. What a stopped process left there has lost its key and goes. */
export function officeTemporaryDirectory(given: string): string {
  const directory = resolve(given)
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  if (!lstatSync(directory).isDirectory()) throw new Error('Office temporary storage must be a real directory')
  for (const entry of readdirSync(directory, { withFileTypes: true })) {
    if (!entry.isDirectory() || !LEFTOVER.test(entry.name)) continue
    const folder = join(directory, entry.name)
    const files = readdirSync(folder, { withFileTypes: true })
    // Whatever else lies there is somebody's, and not ours to delete.
    if (files.every((file) => file.isFile() && /^\d+\.bin$/.test(file.name))) rmSync(folder, { recursive: true })
  }
  return directory
}
