import { encodeText } from './encode-text.ts'

/** Columns of a header line. */
const WIDTH = 78
/** Columns of an encoded word, which fits beside the names of the usual fields. */
const LONGEST_WORD = 64
/** Columns of a piece of a parameter. */
const LONGEST_PIECE = 60

/** A MIME entity: a leaf with its body encoded, or a multipart with its boundaries in place. */
export interface Entity {
  headers: string[]
  body: string
}

export interface File {
  name: string
  type: string
  content: Buffer | string
  /** Set for a picture that the HTML shows by "cid:". */
  contentId?: string
}

export type TransferEncoding = '7bit' | 'quoted-printable' | 'base64'

export function textEntity(type: string, text: string, charset = 'utf-8', encoding?: TransferEncoding): Entity {
  const bytes = encodeText(text.replace(/\r?\n/g, '\r\n'), charset)
  const chosen = encoding ?? suitableEncoding(bytes)
  return {
    headers: [`Content-Type: ${type}; charset=${charset}`, `Content-Transfer-Encoding: ${chosen}`],
    body: transferEncode(bytes, chosen),
  }
}

export function fileEntity({ name, type, content, contentId }: File): Entity {
  const bytes = Buffer.from(content)
  // A forwarded message is never encoded (RFC 2046, 5.2.1).
  const encoding = type === 'message/rfc822' ? '7bit' : 'base64'
  return {
    headers: [
      namedField('Content-Type', type, 'name', name),
      namedField('Content-Disposition', contentId ? 'inline' : 'attachment', 'filename', name),
      `Content-Transfer-Encoding: ${encoding}`,
      ...(contentId ? [`Content-ID: <${contentId}>`] : []),
    ],
    body: transferEncode(bytes, encoding),
  }
}

/** A header field that also tells what a file is called. */
export function namedField(field: string, value: string, key: string, name: string | undefined): string {
  const all = [value, ...(name === undefined ? [] : parameter(key, name))]
  return foldPieces(
    `${field}:`,
    all.map((piece, index) => (index < all.length - 1 ? `${piece};` : piece)),
  )
}

/**
 * Parameters keep to ASCII: other characters are written as octets with their charset, and in pieces where they are long
 * (RFC 2231), as no line may be. Some readers decode each piece by itself, so none ends within a character.
 */
function parameter(key: string, value: string): string[] {
  if (/^[ !#-[\]-~]{0,900}$/.test(value)) return [`${key}="${value}"`]
  const octets = encodeURIComponent(value.toWellFormed()).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`,
  )
  const pieces: string[] = []
  let piece = "utf-8''"
  for (const character of octets.match(/[^%]|%[0-7C-F].(?:%[89AB].)*/g) ?? []) {
    if (piece.length + character.length > LONGEST_PIECE) {
      pieces.push(piece)
      piece = ''
    }
    piece += character
  }
  if (pieces.length === 0) return [`${key}*=${piece}`]
  return [...pieces, piece].map((each, index) => `${key}*${index}*=${each}`)
}

/** Several entities as one; a single one stays as it is. */
export function multipart(kind: 'mixed' | 'alternative' | 'related', parts: Entity[], boundary: string): Entity {
  if (parts.length === 1) return parts[0]!
  const sections = parts.map((part) => `--${boundary}\r\n${render(part)}\r\n`)
  return {
    headers: [`Content-Type: multipart/${kind};\r\n boundary="${boundary}"`],
    body: `${sections.join('')}--${boundary}--\r\n`,
  }
}

export function render({ headers, body }: Entity): string {
  return `${headers.join('\r\n')}\r\n\r\n${body}`
}

/** Breaks a line of text before the words that would pass column 78; what stands around several blanks stays together. */
export function fold(header: string): string {
  const [name = '', ...words] = header.split(/(?<=[^ ]) (?=[^ ])/)
  return foldPieces(name, words)
}

/** The same for pieces that may hold blanks but are never broken, such as names. */
export function foldPieces(field: string, pieces: readonly string[]): string {
  let column = field.length
  const placed = pieces.map((piece, index) => {
    const breaks = index > 0 && column + 1 + piece.length > WIDTH
    column = (breaks ? 0 : column) + 1 + piece.length
    return `${breaks ? '\r\n ' : ' '}${piece}`
  })
  return field + placed.join('')
}

/** Header text, as encoded words where ASCII does not do. */
export function headerText(text: string, charset = 'utf-8'): string {
  return isPlain(text) && !/[^ ]{900}/.test(text) ? text : encodedWords(text, charset).join(' ')
}

/** Whether text can stand in a header as it is. */
export function isPlain(text: string): boolean {
  return /^[ -~]*$/.test(text) && !text.includes('=?')
}

/** Text in the form of RFC 2047. */
export function encodedWords(text: string, charset = 'utf-8'): string[] {
  const [start, end] = [`=?${charset}?B?`, '?=']
  const mostBytes = Math.floor((LONGEST_WORD - start.length - end.length) / 4) * 3
  const characters = Array.from(text)
  const words: string[] = []
  for (let at = 0; at < characters.length; ) {
    // No charset has characters of less than a byte.
    const next = characters.slice(at, at + mostBytes)
    while (encodeText(next.join(''), charset).length > mostBytes) next.pop()
    words.push(start + encodeText(next.join(''), charset).toString('base64') + end)
    at += next.length
  }
  return words
}

export function suitableEncoding(bytes: Buffer): TransferEncoding {
  const eightBit = bytes.filter((byte) => byte > 0x7e).length
  if (eightBit > bytes.length / 4) return 'base64'
  const lines = bytes.toString('latin1').split('\r\n')
  const longest = lines.reduce((most, line) => Math.max(most, line.length), 0)
  return eightBit > 0 || longest > 78 ? 'quoted-printable' : '7bit'
}

export function transferEncode(bytes: Buffer, encoding: TransferEncoding): string {
  if (encoding === '7bit') return bytes.toString('latin1')
  if (encoding === 'base64') return bytes.toString('base64').replace(/.{1,76}/g, '$&\r\n')
  return bytes.toString('latin1').split('\r\n').map(quotedPrintableLine).join('\r\n')
}

function quotedPrintableLine(line: string): string {
  const encoded = line.replace(
    /[^ -~\t]|=|[ \t]$/g,
    (character) => `=${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`,
  )
  // At most 76 characters a line, and never a break within an escape.
  return encoded.match(/.{1,75}(?<!=[0-9A-F]?)/g)?.join('=\r\n') ?? ''
}
