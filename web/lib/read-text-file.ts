interface TextFileLimits {
  bytes: number
  /** What a larger file is refused with, before it is read. */
  tooLarge: string
  /** What a file that is no UTF-8 is refused with; else its odd bytes are replaced. */
  malformed?: string
}

/** The text of a file that the user chose. */
export async function readTextFile(file: Blob, { bytes, tooLarge, malformed }: TextFileLimits): Promise<string> {
  if (file.size > bytes) throw new Error(tooLarge)
  if (!malformed) return file.text()
  const content = new Uint8Array(await file.arrayBuffer())
  if (ZIP.every((byte, index) => content[index] === byte)) throw new Error(ZIPPED)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content)
  } catch {
    throw new Error(malformed)
  }
}

/** "PK", as every ZIP archive begins. */
const ZIP = [0x50, 0x4b, 3, 4]
const ZIPPED = 'This is a ZIP archive. Unpack it first, then choose a file from it.'
