import { encodeText } from './encode-text.ts'

/** For header lines. */
const MAX_LINE_LENGTH = 78
/** An encoded word of this length fits on a line with the usual field names. */
const MAX_WORD_LENGTH = 64
/** For the sections of a parameter. */
const MAX_SECTION_LENGTH = 60

/** A MIME entity with its encoded body, which contains the boundaries if it is a multipart. */
export interface Entity {
  headers: string[]
  body: string
}

export interface File {
  name: string
  type: string
  content: Buffer | string
  /** For an image that the HTML refers to with "cid:". */
  contentId?: string
}

export type TransferEncoding = '7bit' | 'quoted-printable' | 'base64'

export function textEntity(type: string, text: string, charset = 'utf-8', encoding?: TransferEncoding): Entity {
  const bytes = encodeText(text.replace(/\r?\n/g, '\r\n'), charset)
  const transferEncoding = encoding ?? suitableEncoding(bytes)
  return {
    headers: [`Content-Type: ${type}; charset=${charset}`, `Content-Transfer-Encoding: ${transferEncoding}`],
    body: transferEncode(bytes, transferEncoding),
  }
}

export function fileEntity({ name, type, content, contentId }: File): Entity {
  const bytes = Buffer.from(content)
  // A forwarded message is never encoded (RFC 2046, 5.2.1).
  const encoding = type === 'message/rfc822' ? '7bit' : 'base64'
  return {
    headers: [
      fieldWithFileName('Content-Type', type, 'name', name),
      fieldWithFileName('Content-Disposition', contentId ? 'inline' : 'attachment', 'filename', name),
      `Content-Transfer-Encoding: ${encoding}`,
      ...(contentId ? [`Content-ID: <${contentId}>`] : []),
    ],
    body: transferEncode(bytes, encoding),
  }
}

/** Returns a header field with the name of a file. */
export function fieldWithFileName(
  field: string,
  value: string,
  key: 'name' | 'filename',
  name: string | undefined,
): string {
  return foldParts(`${field}:`, name === undefined ? [value] : [`${value};`, ...fileNameParts(key, name)])
}

function fileNameParts(key: 'name' | 'filename', name: string): string[] {
  if (/^[ !#-[\]-~]{0,900}$/.test(name)) return [`${key}="${name}"`]
  // Mail programs that don't support RFC 2231, such as QQ Mail, use the "name" in encoded words.
  if (key === 'name') return `${key}="${encodedWords(name).join(' ')}"`.split(' ')
  const sections = encodedSections(name)
  if (sections.length === 1) return [`${key}*=${sections[0]}`]
  return sections.map((section, index) => `${key}*${index}*=${section}${index < sections.length - 1 ? ';' : ''}`)
}

/**
 * Encodes a parameter as defined in RFC 2231: characters other than ASCII as bytes with their charset, and long values
 * in several sections. No section ends within a character, since some programs decode each one separately.
 */
function encodedSections(value: string): string[] {
  const encoded = encodeURIComponent(value.toWellFormed()).replace(
    /['()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16)}`,
  )
  const sections: string[] = []
  let section = "utf-8''"
  for (const character of encoded.match(/[^%]|%[0-7C-F].(?:%[89AB].)*/g) ?? []) {
    if (section.length + character.length > MAX_SECTION_LENGTH) {
      sections.push(section)
      section = ''
    }
    section += character
  }
  return [...sections, section]
}

/** Combines several entities. A single one is returned unchanged. */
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

/**
 * Folds a header line before the words that would exceed the maximum length. Text around several spaces in a row stays
 * on one line.
 */
export function fold(header: string): string {
  const [name = '', ...words] = header.split(/(?<=[^ ]) (?=[^ ])/)
  return foldParts(name, words)
}

/** Folds a header line between parts that may contain spaces but must not be split, such as names. */
export function foldParts(field: string, parts: readonly string[]): string {
  let column = field.length
  const foldedParts = parts.map((part, index) => {
    const needsLineBreak = index > 0 && column + 1 + part.length > MAX_LINE_LENGTH
    column = (needsLineBreak ? 0 : column) + 1 + part.length
    return `${needsLineBreak ? '\r\n ' : ' '}${part}`
  })
  return field + foldedParts.join('')
}

/** Returns text for a header, as encoded words if necessary. */
export function headerText(text: string, charset = 'utf-8'): string {
  return isPlain(text) && !/[^ ]{900}/.test(text) ? text : encodedWords(text, charset).join(' ')
}

/** Whether text can be used in a header without encoding. */
export function isPlain(text: string): boolean {
  return /^[ -~]*$/.test(text) && !text.includes('=?')
}

/** Encodes text as defined in RFC 2047. */
export function encodedWords(text: string, charset = 'utf-8'): string[] {
  const [start, end] = [`=?${charset}?B?`, '?=']
  const maxBytes = Math.floor((MAX_WORD_LENGTH - start.length - end.length) / 4) * 3
  const characters = Array.from(text)
  const words: string[] = []
  for (let at = 0; at < characters.length; ) {
    // A character has at least one byte in any charset.
    const chunk = characters.slice(at, at + maxBytes)
    while (encodeText(chunk.join(''), charset).length > maxBytes) chunk.pop()
    words.push(start + encodeText(chunk.join(''), charset).toString('base64') + end)
    at += chunk.length
  }
  return words
}

export function suitableEncoding(bytes: Buffer): TransferEncoding {
  const eightBit = bytes.filter((byte) => byte > 0x7e).length
  if (eightBit > bytes.length / 4) return 'base64'
  const lines = bytes.toString('latin1').split('\r\n')
  const longest = lines.reduce((max, line) => Math.max(max, line.length), 0)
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
  // At most 76 characters per line, without splitting an escape sequence.
  return encoded.match(/.{1,75}(?<!=[0-9A-F]?)/g)?.join('=\r\n') ?? ''
}
