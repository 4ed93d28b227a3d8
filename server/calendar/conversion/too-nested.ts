/** No program nests components this deep. */
const MAX_DEPTH = 20
const MAX_PATH_STEPS = 1000
const QUOTED_PRINTABLE = /[=,]Q(?:UOTED-PRINTABLE)?[:;,]/i

/**
 * Whether a file could crash Stalwart, and with it everyone's mail: thousands of nested components do. Unlike other
 * parsers, it also accepts BEGIN with quotes or spaces in it, and ignores an END after a line that continues.
 */
export function isTooNested(text: string): boolean {
  let depth = 0
  let isContinued = false
  for (const line of text.replace(/\n[ \t]/g, '').split('\n')) {
    const normalized = line.replace(/["\\\s\p{Cc}]/gu, '')
    if (/^\uFEFF?BEGIN[:;,=]/i.test(normalized)) depth++
    else if (!isContinued && /^[ \t\r]*END:/i.test(line)) depth = Math.max(0, depth - 1)
    if (depth > MAX_DEPTH || hasDeepPath(normalized)) return true
    isContinued =
      line.trimEnd().endsWith('\\') || (normalized.endsWith('=') && (isContinued || QUOTED_PRINTABLE.test(normalized)))
  }
  return false
}

/** JSPROP properties contain paths into the entry. They can create nested values, too, each building on another. */
function hasDeepPath(line: string): boolean {
  return /^JSPROP/i.test(line) && line.split('/', MAX_PATH_STEPS).length === MAX_PATH_STEPS
}
