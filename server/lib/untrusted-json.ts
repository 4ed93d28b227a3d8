/** Limits that no honest sender comes near. */
const MAX_DEPTH = 200
const MAX_VALUES = 200_000
const MAX_MEMBERS = 50_000

const OPENING = new Set(['[', '{'])
const CLOSING = new Set([']', '}'])

/**
 * Parses JSON from an unknown sender. A few megabytes of brackets or names would block the thread for seconds, so such
 * a text is rejected with a `SyntaxError`, like invalid JSON.
 */
export function parseUntrustedJson(text: string): unknown {
  if (exceedsLimits(text)) throw new SyntaxError('The JSON text has too many values or levels.')
  return JSON.parse(text)
}

function exceedsLimits(text: string): boolean {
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
    if (depth > MAX_DEPTH || values > MAX_VALUES || members > MAX_MEMBERS) return true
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
