interface TextFileLimits {
  maxBytes: number
  /** The error message for larger files, which aren't read at all. */
  tooLarge: string
  /** The error message for files that aren't valid UTF-8. Without it, invalid bytes are replaced. */
  malformed?: string
}

/** Reads a text file that the user has chosen. */
export async function readTextFile(file: Blob, { maxBytes, tooLarge, malformed }: TextFileLimits): Promise<string> {
  if (file.size > maxBytes) throw new Error(tooLarge)
  if (!malformed) return file.text()
  const content = new Uint8Array(await file.arrayBuffer())
  if (ZIP_SIGNATURE.every((byte, index) => content[index] === byte)) throw new Error(ZIP_ERROR)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content)
  } catch {
    throw new Error(malformed)
  }
}

/** "PK", the first bytes of every ZIP archive. */
const ZIP_SIGNATURE = [0x50, 0x4b, 3, 4]
const ZIP_ERROR = 'This is a ZIP archive. Unpack it first, then choose a file from it.'
