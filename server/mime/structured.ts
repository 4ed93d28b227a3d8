/** A header's value with its folds undone. */
export function unfold(raw: string): string {
  return raw.replace(/\r?\n(?=[ \t])/g, '')
}

/** Header text without its comments, which nest; each leaves a space. */
export function stripComments(text: string): string {
  if (!text.includes('(')) return text
  let result = ''
  let depth = 0
  let isQuoted = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    if (character === '\\' && (depth > 0 || isQuoted)) {
      if (depth === 0) result += text.slice(at, at + 2)
      at++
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

/** Cuts text at separators that stand neither in quotes nor in angle brackets. */
export function splitTop(text: string, separators: string): string[] {
  const pieces: string[] = []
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
      pieces.push(text.slice(start, at))
      start = at + 1
    }
  }
  return [...pieces, text.slice(start)]
}

/** It also takes an unterminated one, so that no text is searched twice. */
export const QUOTED = /"((?:\\[\s\S]|[^"\\])*)("|\\?$)/g

/** Text with what quotes hold in place of the quoted strings. */
export function unquote(text: string): string {
  return text.replace(QUOTED, (whole, content: string, end: string) =>
    end === '' ? whole : content.replace(/\\([\s\S])/g, '$1'),
  )
}
