/** Joins the folded lines of a header value. */
export function unfold(raw: string): string {
  return raw.replace(/\r?\n(?=[ \t])/g, '')
}

/** Removes comments, which can be nested. Each is replaced with a space. */
export function stripComments(text: string): string {
  if (!text.includes('(')) return text
  let result = ''
  let depth = 0
  let isQuoted = false
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (character === '\\' && (depth > 0 || isQuoted)) {
      if (depth === 0) result += text.slice(index, index + 2)
      index++
    } else if (depth > 0) {
      if (character === '(') depth++
      if (character === ')') {
        depth--
        result += ' '
      }
    } else if (character === '(' && !isQuoted) depth++
    else {
      if (character === '"') isQuoted = !isQuoted
      result += character
    }
  }
  return result
}

/** Splits text at separators that are neither in quotes nor in angle brackets. */
export function splitTop(text: string, separators: string): string[] {
  const parts: string[] = []
  let start = 0
  let isQuoted = false
  let isBracketed = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    if (isQuoted) {
      if (character === '\\') at++
      if (character === '"') isQuoted = false
    } else if (character === '"') isQuoted = true
    else if (character === '<') isBracketed = true
    else if (character === '>') isBracketed = false
    else if (!isBracketed && separators.includes(character)) {
      parts.push(text.slice(start, at))
      start = at + 1
    }
  }
  return [...parts, text.slice(start)]
}

/** Also matches an unterminated string. Otherwise, the text after it would be searched again from each quote. */
export const QUOTED = /"((?:\\[\s\S]|[^"\\])*)("|\\?$)/g

/** Replaces quoted strings with their contents. */
export function unquote(text: string): string {
  return text.replace(QUOTED, (whole, content: string, end: string) =>
    end === '' ? whole : content.replace(/\\([\s\S])/g, '$1'),
  )
}
