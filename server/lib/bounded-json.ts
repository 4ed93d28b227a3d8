/** Deeper than anything that people or programs write on purpose. */
const DEEPEST = 200

const OPENING = new Set(['[', '{'])
const CLOSING = new Set([']', '}'])

/** Many more than one thing has that people or programs write on purpose. */
const MOST_VALUES = 200_000
const MOST_MEMBERS = 50_000

/**
 * Parses JSON that anybody may have written. A few megabytes of brackets or names keep the thread busy for seconds, and
 * everybody else waiting: such a text is refused like one that is no JSON.
 */
export function parseJson(text: string): unknown {
  if (isTooMuch(text)) throw new SyntaxError('The JSON text holds too much.')
  return JSON.parse(text)
}

function isTooMuch(text: string): boolean {
  let depth = 0
  let values = 0
  let members = 0
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (character === '"') index = endOfString(text, index)
    else if (character === ',') values++
    else if (character === ':') members++
    else if (CLOSING.has(character)) depth--
    else if (OPENING.has(character)) {
      depth++
      values++
    }
    if (depth > DEEPEST || values > MOST_VALUES || members > MOST_MEMBERS) return true
  }
  return false
}

function endOfString(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let before = end
    while (text[before - 1] === '\\') before--
    if ((end - before) % 2 === 0) return end
  }
  return text.length
}
