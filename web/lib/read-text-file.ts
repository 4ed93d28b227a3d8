interface TextFileLimits {
  maxBytes: number
  /** The error message for larger files, which aren't read at all. */
  tooLarge: string
  /** The error message for files that aren't valid UTF-8. Without it, invalid bytes are replaced. */
  malformed?: string
  /** Matches the charset that a file declares. It is used if the file isn't valid UTF-8. */
  declaredCharset?: RegExp
}

/** Reads a text file that the user has chosen. */
export async function readTextFile(file: Blob, limits: TextFileLimits): Promise<string> {
  const { maxBytes, tooLarge, malformed, declaredCharset } = limits
  if (file.size > maxBytes) throw new Error(tooLarge)
  if (!malformed) return file.text()
  const content = new Uint8Array(await file.arrayBuffer())
  if (ZIP_SIGNATURE.every((byte, index) => content[index] === byte)) throw new Error(ZIP_ERROR)
  const text = decodeText(content, 'utf-8') ?? decodeText(content, declaredCharset?.exec(await file.text())?.[1])
  if (text === undefined) throw new Error(malformed)
  return text
}

function decodeText(content: Uint8Array<ArrayBuffer>, charset?: string): string | undefined {
  try {
    return new TextDecoder(charset, { fatal: true }).decode(content)
  } catch {
    return undefined
  }
}

/** "PK", the first bytes of every ZIP archive. */
const ZIP_SIGNATURE = [0x50, 0x4b, 3, 4]
const ZIP_ERROR = 'This is a ZIP archive. Unpack it first, then choose a file from it.'
