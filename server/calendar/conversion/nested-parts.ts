/** No program writes so many parts of a calendar file in each other. */
const DEEPEST = 20
const LONGEST_PATH = 1000
const ENCODED = /[=,]Q(?:UOTED-PRINTABLE)?[:;,]/i

/**
 * Whether a file could end the main peer, and with it everybody's mail: it breaks down over some thousand parts in each
 * other. It takes for the beginning of one what others don't, and overlooks an end behind a line that goes on.
 */
export function isTooNested(text: string): boolean {
  let depth = 0
  let goesOn = false
  for (const line of text.replace(/\n[ \t]/g, '').split('\n')) {
    const plain = line.replace(/["\\\s\p{Cc}]/gu, '')
    if (/^\uFEFF?BEGIN[:;,=]/i.test(plain)) depth++
    else if (!goesOn && /^[ \t\r]*END:/i.test(line)) depth = Math.max(0, depth - 1)
    if (depth > DEEPEST || leadsTooDeep(plain)) return true
    goesOn = line.trimEnd().endsWith('\\') || (plain.endsWith('=') && (goesOn || ENCODED.test(plain)))
  }
  return false
}

/** What has no place in a calendar file is told with its path in the entry, and one such line can build on another. */
function leadsTooDeep(line: string): boolean {
  return /^JSPROP/i.test(line) && line.split('/', LONGEST_PATH).length === LONGEST_PATH
}
