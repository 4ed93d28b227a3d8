import type { ContactFileFormat } from '../../../shared/contacts/contact-files.ts'

/** Where a contact stands in a file, in bytes. */
export type Piece = readonly [from: number, to: number]

const SLICE = 4 * 1024 * 1024
const LARGEST_PIECE = 32 * 1024 * 1024
const END = /^END:VCARD(?:[\r\n]+|(?=BEGIN:VCARD)|(?![\s\S]))/gim
const [QUOTE, BACKSLASH, OPEN, CLOSE] = [...'"\\{}'].map((sign) => sign.charCodeAt(0))

/** Where the contacts of a file stand: an address book with photos is too large to be held as one text. */
export function contactPieces(file: Blob, format: ContactFileFormat, stop: AbortSignal): Promise<Piece[]> {
  return format === 'json' ? jsonPieces(file, stop) : vcardPieces(file, stop)
}

async function vcardPieces(file: Blob, stop: AbortSignal): Promise<Piece[]> {
  const pieces: Piece[] = []
  let size = SLICE
  for (let from = 0; from < file.size; ) {
    stop.throwIfAborted()
    const to = Math.min(from + size, file.size)
    // One character for each byte, so that places in the text are places in the file.
    const text = new TextDecoder('latin1').decode(await file.slice(from, to).arrayBuffer())
    let read = 0
    for (const { index, 0: end } of text.matchAll(END)) {
      const next = index + end.length
      if (next === text.length && to < file.size) break
      pieces.push([from + read, from + next])
      read = next
    }
    if (to === file.size || (read === 0 && size === LARGEST_PIECE)) {
      if (/\S/.test(text.slice(read))) pieces.push([from + read, to])
      from = to
    } else {
      from += read
      size = read === 0 ? size * 2 : SLICE
    }
  }
  return pieces
}

/** The outermost objects, whether the file is one of them or a list. */
async function jsonPieces(file: Blob, stop: AbortSignal): Promise<Piece[]> {
  const pieces: Piece[] = []
  let start = 0
  let depth = 0
  let isText = false
  let isEscaped = false
  for (let from = 0; from < file.size; from += SLICE) {
    stop.throwIfAborted()
    const bytes = new Uint8Array(await file.slice(from, from + SLICE).arrayBuffer())
    for (let index = 0; index < bytes.length; index++) {
      const byte = bytes[index]
      if (isEscaped) isEscaped = false
      else if (isText && byte === BACKSLASH) isEscaped = true
      else if (byte === QUOTE) isText = !isText
      else if (isText) continue
      else if (byte === OPEN && depth++ === 0) start = from + index
      else if (byte === CLOSE && --depth === 0) pieces.push([start, from + index + 1])
    }
  }
  if (depth > 0) pieces.push([start, file.size])
  return pieces
}
