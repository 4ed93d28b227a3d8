/**
 * Encodes text in charsets that are still used in mail. Node can only decode these, so the tables are created with its
 * decoder.
 */
export function encodeText(text: string, charset: string): Buffer {
  // Names are compared as they stand, so callers must pass them in lower case.
  if (charset === 'utf-8') return Buffer.from(text)
  if (charset === 'iso-2022-jp') return encodeJapanese(text)
  if (!tables.has(charset)) tables.set(charset, singleByteTable(charset))
  const bytes = tables.get(charset)!
  return Buffer.from(Array.from(text, (character) => requireCode(bytes.get(character), character, charset)))
}

const tables = new Map<string, Map<string, number>>()

/**
 * Inverts the decoder by decoding every byte once. In windows-1252, 0x80 decodes to €, so € maps
 * back to 0x80.
 */
function singleByteTable(charset: string): Map<string, number> {
  const decoder = new TextDecoder(charset)
  return new Map(Array.from({ length: 256 }, (_, byte) => [decoder.decode(Uint8Array.of(byte)), byte]))
}

const TO_JAPANESE = '\x1b$B'
const TO_ASCII = '\x1b(B'
let japaneseCodes: Map<string, string> | undefined

/**
 * Each run is wholly ASCII or wholly not, so its first character decides. Every Japanese run
 * switches back to ASCII at its end, so the next run and the end of the text are in ASCII.
 */
function encodeJapanese(text: string): Buffer {
  japaneseCodes ??= japaneseTable()
  const codes = japaneseCodes
  const runs = text.match(/[\0-\x7f]+|[^\0-\x7f]+/g) ?? []
  const encoded = runs.map((run) => {
    if (run.charCodeAt(0) < 0x80) return run
    const characters = Array.from(run, (character) => requireCode(codes.get(character), character, 'iso-2022-jp'))
    return TO_JAPANESE + characters.join('') + TO_ASCII
  })
  return Buffer.from(encoded.join(''), 'latin1')
}

/**
 * EUC-JP uses the same row and cell numbers with the high bit set. For あ, the bytes A4 A2 give the
 * codes 24 22.
 */
function japaneseTable(): Map<string, string> {
  const decoder = new TextDecoder('euc-jp')
  const table = new Map<string, string>()
  for (let row = 0x21; row < 0x7f; row++) {
    for (let cell = 0x21; cell < 0x7f; cell++) {
      table.set(decoder.decode(Uint8Array.of(row | 0x80, cell | 0x80)), String.fromCharCode(row, cell))
    }
  }
  return table
}

/**
 * Compares with undefined because 0 is a valid code, that of the NUL character.
 */
function requireCode<T>(code: T | undefined, character: string, charset: string): T {
  if (code === undefined) throw new RangeError(`${charset} has no ${character}`)
  return code
}
