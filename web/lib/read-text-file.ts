interface TextFileLimits {
  maxBytes: number
  /** What a larger file is refused with, before it is read. */
  tooLarge: string
  /** What a file that is no UTF-8 is refused with; else its odd bytes are replaced. */
  malformed?: string
}

/** The text of a file that the user chose. */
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

/** "PK", as every ZIP_SIGNATURE archive begins. */
const ZIP_SIGNATURE = [0x50, 0x4b, 3, 4]
const ZIP_ERROR = 'This is a ZIP archive. Unpack it first, then choose a file from it.'
