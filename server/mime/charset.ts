const decoders = new Map<string, TextDecoder>()

/** The decoder for a charset as mail names it. Only those that exist are remembered: anybody can make up a name. */
export function decoder(label: string | null | undefined): TextDecoder | undefined {
  const name = label?.trim().toLowerCase() || 'utf-8'
  const known = decoders.get(name)
  if (known) return known
  for (const spelling of [name, name.replace(/^(?:x-)?cp(?=\d+$)/, 'windows-').replace('latin-', 'latin')]) {
    try {
      const found = new TextDecoder(ASCII.test(spelling) ? 'utf-8' : spelling)
      decoders.set(name, found)
      return found
    } catch {}
  }
  return undefined
}

/** Eight-bit text that calls itself ASCII is UTF-8 by now. */
const ASCII = /^(?:us-)?ascii$/

const ESCAPE = `${String.fromCharCode(27)}[($][@BIJ]`
/** Two texts that were joined leave one shift before the next, which decoders take for a fault. */
const IDLE_SHIFT = new RegExp(`${ESCAPE}(?=${ESCAPE})`, 'g')

/** Text in the charset that a message names; `problem` when nobody knows that charset. */
export function decodeText(bytes: Uint8Array, label: string | null | undefined): { text: string; problem: boolean } {
  const known = decoder(label)
  if (!known) return { text: utf8OrLatin1(bytes), problem: true }
  const shifts = known.encoding === 'iso-2022-jp'
  const read = shifts ? Buffer.from(latin1(bytes).replace(IDLE_SHIFT, ''), 'latin1') : bytes
  return { text: known.decode(read), problem: false }
}

export function utf8OrLatin1(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return latin1(bytes)
  }
}

const latin1 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')

/** Undoes a Content-Transfer-Encoding. One that nobody knows leaves the bytes as they are. */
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
  // Whoever joins encoded texts leaves an end in the middle.
  const decoded = Buffer.allocUnsafe(Math.ceil((text.length * 3) / 4))
  let length = 0
  let bits = 0
  let left = 0
  for (const character of text) {
    const value = BASE64.get(character)
    if (character === '=') left = 0
    if (value === undefined) continue
    bits = ((bits << 6) | value) & 0xffff
    left += 6
    if (left < 8) continue
    left -= 8
    decoded[length++] = bits >> left
  }
  return decoded.subarray(0, length)
}

const [TAB, LF, CR, SPACE, EQUALS] = Buffer.from('\t\n\r =') as unknown as [number, number, number, number, number]

export function decodeQuotedPrintable(bytes: Uint8Array): Buffer {
  const decoded = Buffer.allocUnsafe(bytes.length)
  let length = 0
  for (let at = 0; at < bytes.length; ) {
    const byte = bytes[at]!
    if (byte === SPACE || byte === TAB) {
      const end = afterBlanks(bytes, at)
      // White space at the end of a line came with the transport.
      if (end < bytes.length && lineBreak(bytes, end) === 0) {
        decoded.set(bytes.subarray(at, end), length)
        length += end - at
      }
      at = end
    } else if (byte === EQUALS) {
      const end = afterBlanks(bytes, at + 1)
      const value = hexPair(bytes, at + 1)
      if (lineBreak(bytes, end) > 0) at = end + lineBreak(bytes, end)
      else {
        decoded[length++] = value ?? byte
        at += value === undefined ? 1 : 3
      }
    } else {
      decoded[length++] = byte
      at++
    }
  }
  return decoded.subarray(0, length)
}

function afterBlanks(bytes: Uint8Array, from: number): number {
  let at = from
  while (bytes[at] === SPACE || bytes[at] === TAB) at++
  return at
}

/** How long the line break is that begins there; 0 where none does. */
export function lineBreak(bytes: Uint8Array, at: number): number {
  if (bytes[at] === LF) return 1
  return bytes[at] === CR && bytes[at + 1] === LF ? 2 : 0
}

function hexPair(bytes: Uint8Array, at: number): number | undefined {
  const digits = String.fromCharCode(bytes[at] ?? 0, bytes[at + 1] ?? 0)
  return /^[0-9a-f]{2}$/i.test(digits) ? Number.parseInt(digits, 16) : undefined
}

const ENCODED_WORD = /=\?([^?\s]+)\?([bq])\?([^?\s]*)\?=/gi

/** Text with its encoded words decoded. A character may be cut over two words, so neighbours are decoded as one. */
export function decodeWords(text: string): string {
  if (!text.includes('=?')) return text
  let result = ''
  let end = 0
  let open: { charset: string; octets: Buffer[] } | undefined
  const close = () => {
    if (open) result += decodeText(Buffer.concat(open.octets), open.charset).text
    open = undefined
  }
  for (const match of text.matchAll(ENCODED_WORD)) {
    const [whole, label = '', encoding = '', content = ''] = match
    const [charset = ''] = label.toLowerCase().split('*')
    const between = text.slice(end, match.index)
    const follows = end > 0 && /^\s*$/.test(between)
    if (!follows || open?.charset !== charset) close()
    if (!follows) result += between
    end = match.index + whole.length
    open ??= { charset, octets: [] }
    open.octets.push(/b/i.test(encoding) ? decodeBase64(content) : decodeQ(content))
  }
  close()
  return result + text.slice(end)
}

function decodeQ(text: string): Buffer {
  const octets = text
    .replaceAll('_', ' ')
    .replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(octets, 'latin1')
}
