import { open, readFile, rename } from 'node:fs/promises'
import { dirname } from 'node:path'

/** Puts a file in the place of the one before, whole or not at all, whatever happens to the computer meanwhile. */
export async function writeWhole(path: string, content: string): Promise<void> {
  const temporary = `${path}.tmp`
  const file = await open(temporary, 'w', 0o600)
  try {
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
  await rename(temporary, path)
  const folder = await open(dirname(path)).catch(() => undefined)
  // Windows knows no folder that could be synced.
  await folder?.sync().catch(() => {})
  await folder?.close()
}

/** The file's text; nothing when there is none. */
export async function readIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
