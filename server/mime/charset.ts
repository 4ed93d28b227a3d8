/** Text in the charset that a message names; `problem` when the charset is unknown or the bytes are not of it. */
export function decodeText(bytes: Uint8Array, charset: string | null): { text: string; problem: boolean } {
  const label = charset?.trim().toLowerCase() || 'utf-8'
  try {
    const text = new TextDecoder(label === 'us-ascii' ? 'utf-8' : label, { ignoreBOM: true }).decode(bytes)
    return { text, problem: text.includes('\ufffd') }
  } catch {
    return { text: new TextDecoder('windows-1252').decode(bytes), problem: true }
  }
}

function decodeQuotedPrintable(text: string): Buffer {
  const joined = text.replace(/[ \t]+(\r?\n|$)/g, '$1').replace(/=\r?\n/g, '')
  const octets = joined.replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(octets, 'latin1')
}

export function decodeTransfer(bytes: Buffer, encoding: string): Buffer {
  if (encoding === 'base64') return Buffer.from(bytes.toString('latin1').replace(/[^A-Za-z0-9+/]/g, ''), 'base64')
  if (encoding === 'quoted-printable') return decodeQuotedPrintable(bytes.toString('latin1'))
  return bytes
}

const word = /=\?([^?*\s]+)(?:\*[^?]*)?\?([bq])\?([^?]*)\?=/gi

/** Text with its encoded words decoded. A character may be cut over two words, so neighbours are decoded as one. */
export function decodeWords(text: string): string {
  const joined = text.replace(/(\?=)[ \t\r\n]+(?==\?)/g, '$1')
  let result = ''
  let end = 0
  let open: { charset: string; octets: Buffer[] } | undefined
  const close = () => {
    if (open) result += decodeText(Buffer.concat(open.octets), open.charset).text
    open = undefined
  }
  for (const match of joined.matchAll(word)) {
    const [whole, charset = '', encoding = '', content = ''] = match
    if (match.index > end || open?.charset !== charset.toLowerCase()) close()
    result += joined.slice(end, match.index)
    end = match.index + whole.length
    open ??= { charset: charset.toLowerCase(), octets: [] }
    open.octets.push(
      encoding.toLowerCase() === 'b'
        ? Buffer.from(content, 'base64')
        : decodeQuotedPrintable(content.replaceAll('_', '=20')),
    )
  }
  close()
  return result + joined.slice(end)
}
