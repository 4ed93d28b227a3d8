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
  const content = await file.arrayBuffer()
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(content)
  } catch {
    throw new Error(malformed)
  }
}
