import { isUtf8 } from 'node:buffer'

const decoders = new Map<string, TextDecoder>()

/**
 * Returns the decoder for a charset name in a message. Only valid names are cached, since senders can invent any number
 * of others.
 */
export function decoder(label: string | null | undefined): TextDecoder | undefined {
  const name = label?.trim().toLowerCase() || 'utf-8'
  const cached = decoders.get(name)
  if (cached) return cached
  for (const spelling of [name, name.replace(/^(?:x-)?cp(?=\d+$)/, 'windows-').replace('latin-', 'latin')]) {
    try {
      const textDecoder = new TextDecoder(spelling)
      decoders.set(name, textDecoder)
      return textDecoder
    } catch {}
  }
  return undefined
}

/** Whether a text has no charset but the default, which many programs also declare for texts with other characters. */
export function isUndeclaredCharset(label: string | null | undefined): boolean {
  return !label?.trim() || /^\s*(?:(?:us-)?ascii|ansi_x3\.4-1968)\s*$/i.test(label)
}

const DECLARATION_LENGTH = 1024
const HTML_CHARSET = /<meta[^>]+charset\s*=\s*["']?\s*([\w.:-]+)/i

/** Decodes text without a charset: as UTF-8 if it is valid, otherwise with the charset that its HTML declares. */
function decodeUndeclared(bytes: Uint8Array): string {
  const text = decodeUtf8(bytes)
  if (text !== undefined) return text
  const [, declared] = HTML_CHARSET.exec(latin1(bytes.subarray(0, DECLARATION_LENGTH))) ?? []
  const htmlDecoder = declared ? decoder(declared) : undefined
  // Since the declaration could be read, it can't be UTF-16, which Word declares as "unicode".
  const isUsable = htmlDecoder && !htmlDecoder.encoding.startsWith('utf-16')
  return (isUsable ? htmlDecoder : new TextDecoder('windows-1252')).decode(bytes)
}

/** Returns undefined if the bytes are not UTF-8. The last character may be incomplete, since previews are cut. */
function decodeUtf8(bytes: Uint8Array): string | undefined {
  if (isUtf8(bytes)) return new TextDecoder().decode(bytes)
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
    return /[^\0-\x7f]/.test(text) ? text : undefined
  } catch {
    return undefined
  }
}

const ESCAPE = `${String.fromCharCode(27)}[($][@BIJ]`
/** If two texts were joined, there can be two escape sequences in a row, which decoders treat as an error. */
const REDUNDANT_ESCAPE = new RegExp(`${ESCAPE}(?=${ESCAPE})`, 'g')

/** Decodes text with the charset of a message. `problem` is true if that is unknown. */
export function decodeText(bytes: Uint8Array, label: string | null | undefined): { text: string; problem: boolean } {
  if (isUndeclaredCharset(label)) return { text: decodeUndeclared(bytes), problem: false }
  const textDecoder = decoder(label)
  if (!textDecoder) return { text: utf8OrLatin1(bytes), problem: true }
  const hasEscapes = textDecoder.encoding === 'iso-2022-jp'
  const cleanBytes = hasEscapes ? Buffer.from(latin1(bytes).replace(REDUNDANT_ESCAPE, ''), 'latin1') : bytes
  return { text: textDecoder.decode(cleanBytes), problem: false }
}

export function utf8OrLatin1(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return latin1(bytes)
  }
}

const latin1 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')

/** Decodes a Content-Transfer-Encoding. Returns the same bytes if it is unknown. */
export function decodeTransfer(bytes: Uint8Array, encoding: string | null | undefined): Buffer {
  const name = encoding?.trim().toLowerCase()
  if (name === 'base64') return decodeBase64(latin1(bytes))
  if (name === 'quoted-printable') return decodeQuotedPrintable(bytes)
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
}

const BASE64 = new Map(
  Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/', (digit, value) => [digit, value]),
)

function decodeBase64(text: string): Buffer {
  if (!/[^A-Za-z0-9+/=\r\n\t ]|=[\r\n\t ]*[A-Za-z0-9+/]/.test(text)) return Buffer.from(text, 'base64')
  // If encoded texts were joined, there can be padding in the middle.
  const decoded = Buffer.allocUnsafe(Math.ceil((text.length * 3) / 4))
  let length = 0
  let bits = 0
  let pendingBits = 0
  for (const character of text) {
    const value = BASE64.get(character)
    if (character === '=') pendingBits = 0
    if (value === undefined) continue
    bits = ((bits << 6) | value) & 0xffff
    pendingBits += 6
    if (pendingBits < 8) continue
    pendingBits -= 8
    decoded[length++] = bits >> pendingBits
  }
  return decoded.subarray(0, length)
}

const [TAB, LF, CR, SPACE, EQUALS] = Buffer.from('\t\n\r =') as unknown as [number, number, number, number, number]

export function decodeQuotedPrintable(bytes: Uint8Array): Buffer {
  const decoded = Buffer.allocUnsafe(bytes.length)
  let length = 0
  for (let index = 0; index < bytes.length; ) {
    const byte = bytes[index]!
    if (byte === SPACE || byte === TAB) {
      const end = skipBlanks(bytes, index)
      // White space at the end of a line was added during transport (RFC 2045, section 6.7).
      if (end < bytes.length && lineBreak(bytes, end) === 0) {
        decoded.set(bytes.subarray(index, end), length)
        length += end - index
      }
      index = end
    } else if (byte === EQUALS) {
      const end = skipBlanks(bytes, index + 1)
      const value = hexPair(bytes, index + 1)
      if (lineBreak(bytes, end) > 0) index = end + lineBreak(bytes, end)
      else {
        decoded[length++] = value ?? byte
        index += value === undefined ? 1 : 3
      }
    } else {
      decoded[length++] = byte
      index++
    }
  }
  return decoded.subarray(0, length)
}

function skipBlanks(bytes: Uint8Array, from: number): number {
  let at = from
  while (bytes[at] === SPACE || bytes[at] === TAB) at++
  return at
}

/** Returns the length of the line break at a position, or 0 if there is none. */
export function lineBreak(bytes: Uint8Array, at: number): number {
  if (bytes[at] === LF) return 1
  return bytes[at] === CR && bytes[at + 1] === LF ? 2 : 0
}

function hexPair(bytes: Uint8Array, at: number): number | undefined {
  const digits = String.fromCharCode(bytes[at] ?? 0, bytes[at + 1] ?? 0)
  return /^[0-9a-f]{2}$/i.test(digits) ? Number.parseInt(digits, 16) : undefined
}

const ENCODED_WORD = /=\?([^?\s]+)\?([bq])\?([^?\s]*)\?=/gi

/**
 * Decodes the encoded words in a text. Adjacent ones are decoded together, since a character may be split between them.
 */
export function decodeWords(text: string): string {
  if (!text.includes('=?')) return text
  let result = ''
  let end = 0
  let pending: { charset: string; octets: Buffer[] } | undefined
  const decodePending = () => {
    if (pending) result += decodeText(Buffer.concat(pending.octets), pending.charset).text
    pending = undefined
  }
  for (const match of text.matchAll(ENCODED_WORD)) {
    const [word, label = '', encoding = '', content = ''] = match
    const [charset = ''] = label.toLowerCase().split('*')
    const between = text.slice(end, match.index)
    const isAdjacent = end > 0 && /^\s*$/.test(between)
    if (!isAdjacent || pending?.charset !== charset) decodePending()
    if (!isAdjacent) result += between
    end = match.index + word.length
    pending ??= { charset, octets: [] }
    pending.octets.push(/b/i.test(encoding) ? decodeBase64(content) : decodeQ(content))
  }
  decodePending()
  return result + text.slice(end)
}

function decodeQ(text: string): Buffer {
  const octets = text
    .replaceAll('_', ' ')
    .replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(octets, 'latin1')
}
