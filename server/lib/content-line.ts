/** One property of a vCard (RFC 6350, section 3.3). */
export interface ContentLine {
  name: string
  group?: string
  parameters?: Record<string, string | string[] | undefined>
  /** As it stands in the line: made by `escaped` or one of its likes. */
  value: string
}

const FOLD_AT = 75

/** Text as a value, or as a part of one: nothing in it can end the line or the value. */
export function escaped(text: string): string {
  return text.replace(/[\\,;]/g, '\\$&').replace(/\r\n|[\r\n\u2028\u2029]/g, '\\n')
}

/** An address of the web as a value: commas belong to it, and line breaks never do. */
export function escapedUri(uri: string): string {
  return uri.replace(/\s/g, encodeURIComponent)
}

/** The property with its line ends, folded where it is long. */
export function contentLine({ name, group, parameters = {}, value }: ContentLine): string {
  const told = Object.entries(parameters).flatMap(([key, given]) => {
    const values = [given ?? []].flat()
    return values.length > 0 ? [`;${key.toUpperCase()}=${values.map(parameterValue).join()}`] : []
  })
  return folded(`${group ? `${group}.` : ''}${name.toUpperCase()}${told.join('')}:${value}`)
}

/** A parameter has no way to write a quotation mark. */
function parameterValue(text: string): string {
  const plain = text.replaceAll('"', "'").replace(/\r\n|[\r\n\u2028\u2029]/g, '\\n')
  return /^[\w-]+$/.test(plain) ? plain : `"${plain}"`
}

/** Lines of 75 bytes at most, never cut inside of a character. */
export function folded(line: string): string {
  const pieces = ['']
  let size = 0
  for (const character of line) {
    const bytes = Buffer.byteLength(character)
    if (size + bytes > FOLD_AT) {
      pieces.push('')
      // The space that a further line begins with counts too.
      size = 1
    }
    pieces[pieces.length - 1] += character
    size += bytes
  }
  return `${pieces.join('\r\n ')}\r\n`
}
