import type { ContactFileFormat } from '../../../shared/contacts/contact-files.ts'

/** The position of a contact in a file, in bytes. */
export type FileRange = readonly [from: number, to: number]

const CHUNK_BYTES = 4 * 1024 * 1024
const MAX_CHUNK_BYTES = 32 * 1024 * 1024
const VCARD_END = /^END:VCARD(?:[\r\n]+|(?=BEGIN:VCARD)|(?![\s\S]))/gim
const [QUOTE, BACKSLASH, OPEN, CLOSE] = [...'"\\{}'].map((character) => character.charCodeAt(0))

/**
 * Finds the contacts in a file without loading all of it, because an address book with photos can be too large for a
 * string.
 */
export function findContactRanges(file: Blob, format: ContactFileFormat, stop: AbortSignal): Promise<FileRange[]> {
  return format === 'json' ? findJsonRanges(file, stop) : findVcardRanges(file, stop)
}

async function findVcardRanges(file: Blob, stop: AbortSignal): Promise<FileRange[]> {
  const ranges: FileRange[] = []
  let size = CHUNK_BYTES
  for (let from = 0; from < file.size; ) {
    stop.throwIfAborted()
    const to = Math.min(from + size, file.size)
    // In Latin-1 each character is one byte, so positions in the text are positions in the file.
    const text = new TextDecoder('latin1').decode(await file.slice(from, to).arrayBuffer())
    let rangeStart = 0
    for (const { index, 0: end } of text.matchAll(VCARD_END)) {
      const next = index + end.length
      if (next === text.length && to < file.size) break
      ranges.push([from + rangeStart, from + next])
      rangeStart = next
    }
    if (to === file.size || (rangeStart === 0 && size === MAX_CHUNK_BYTES)) {
      if (/\S/.test(text.slice(rangeStart))) ranges.push([from + rangeStart, to])
      from = to
    } else {
      from += rangeStart
      size = rangeStart === 0 ? size * 2 : CHUNK_BYTES
    }
  }
  return ranges
}

/** Finds the outermost objects. The file may contain a single one or an array. */
async function findJsonRanges(file: Blob, stop: AbortSignal): Promise<FileRange[]> {
  const ranges: FileRange[] = []
  let start = 0
  let depth = 0
  let isText = false
  let isEscaped = false
  for (let from = 0; from < file.size; from += CHUNK_BYTES) {
    stop.throwIfAborted()
    const bytes = new Uint8Array(await file.slice(from, from + CHUNK_BYTES).arrayBuffer())
    for (let index = 0; index < bytes.length; index++) {
      const byte = bytes[index]
      if (isEscaped) isEscaped = false
      else if (isText && byte === BACKSLASH) isEscaped = true
      else if (byte === QUOTE) isText = !isText
      else if (isText) continue
      else if (byte === OPEN && depth++ === 0) start = from + index
      else if (byte === CLOSE && --depth === 0) ranges.push([start, from + index + 1])
    }
  }
  if (depth > 0) ranges.push([start, file.size])
  return ranges
}
