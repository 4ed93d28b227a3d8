import { readFileSync } from 'node:fs'
import { extname } from 'node:path'
import type { File } from '../../server/mime/write.ts'

const TYPES: Record<string, string> = {
  '.csv': 'text/csv',
  '.jpg': 'image/jpeg',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.txt': 'text/plain',
}

/** Returns one of the files in files/ as an attachment. With a content id it is an image within the text. */
export function sampleFile(name: string, contentId?: string): File {
  const type = TYPES[extname(name)]
  if (!type) throw new Error(`${name} has no known type`)
  return { name, type, content: readFileSync(new URL(`files/${name}`, import.meta.url)), contentId }
}
