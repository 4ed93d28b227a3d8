/** A property of a vCard (RFC 6350, section 3.3). */
export interface ContentLine {
  name: string
  group?: string
  parameters?: Record<string, string | string[] | undefined>
  /** Already escaped, with `escapeText` or `escapeUri`. */
  value: string
}

const MAX_LINE_BYTES = 75

/** Escapes text for a value or a part of one. */
export function escapeText(text: string): string {
  return text.replace(/[\\,;]/g, '\\$&').replace(/\r\n|[\r\n\u2028\u2029]/g, '\\n')
}

/** Escapes a URI for a value, where commas stay as they are. */
export function escapeUri(uri: string): string {
  return uri.replace(/\s/g, encodeURIComponent)
}

/** Formats a property, folded and with its line ends. */
export function contentLine({ name, group, parameters = {}, value }: ContentLine): string {
  const formatted = Object.entries(parameters).flatMap(([key, parameter]) => {
    const values = [parameter ?? []].flat()
    return values.length > 0 ? [`;${key.toUpperCase()}=${values.map(parameterValue).join()}`] : []
  })
  return foldLine(`${group ? `${group}.` : ''}${name.toUpperCase()}${formatted.join('')}:${value}`)
}

/** Parameters can't contain quotation marks (RFC 6350, section 3.3), so apostrophes replace them. */
function parameterValue(text: string): string {
  const plain = text.replaceAll('"', "'").replace(/\r\n|[\r\n\u2028\u2029]/g, '\\n')
  return /^[\w-]+$/.test(plain) ? plain : `"${plain}"`
}

/** Splits a long line as RFC 6350, section 3.2, demands, but never within a character. */
export function foldLine(line: string): string {
  const pieces = ['']
  let size = 0
  for (const character of line) {
    const bytes = Buffer.byteLength(character)
    if (size + bytes > MAX_LINE_BYTES) {
      pieces.push('')
      // The space at the start of a continuation line counts too.
      size = 1
    }
    pieces[pieces.length - 1] += character
    size += bytes
  }
  return `${pieces.join('\r\n ')}\r\n`
}
