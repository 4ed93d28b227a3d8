import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'

export const BODY_FOLDER = 'tavro-office-body-'
const FOLDER_NAME = new RegExp(`^${BODY_FOLDER}[A-Za-z\\d]{6}$`)

/**
 * Prepares the directory for contents that are being received. Deletes those that a stopped process has left, since
 * their keys are lost.
 */
export function officeTemporaryDirectory(path: string): string {
  const directory = resolve(path)
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  if (!lstatSync(directory).isDirectory()) throw new Error('Office temporary storage must be a real directory')
  for (const entry of readdirSync(directory, { withFileTypes: true })) {
    if (!entry.isDirectory() || !FOLDER_NAME.test(entry.name)) continue
    const folder = join(directory, entry.name)
    const files = readdirSync(folder, { withFileTypes: true })
    // A folder with other files doesn't belong to Tavro.
    if (files.every((file) => file.isFile() && /^\d+\.bin$/.test(file.name))) rmSync(folder, { recursive: true })
  }
  return directory
}
