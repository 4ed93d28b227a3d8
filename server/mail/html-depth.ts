import { Failure } from '../jmap/failure.ts'

const DEEPEST = 500
const TAG = /<(\/?)([a-z][a-z0-9]*)/gi
/** Without content, or closed by the next of their kind. */
const UNNESTED = new Set(['br', 'hr', 'img', 'col', 'input', 'wbr', 'p', 'li', 'td', 'th', 'tr', 'dt', 'dd', 'option'])

/**
 * Refuses elements that lie in one another deeper than any editor writes them.
 * HTML parsers need time that grows with the square of the depth, and all users share this server's one thread.
 */
export function refuseDeepHtml(html: string, code: string): void {
  const open = new Map<string, number>()
  let depth = 0
  for (const [, slash, name = ''] of html.matchAll(TAG)) {
    const tag = name.toLowerCase()
    const count = open.get(tag) ?? 0
    if (UNNESTED.has(tag) || (slash && count === 0)) continue
    const step = slash ? -1 : 1
    open.set(tag, count + step)
    depth += step
    if (depth > DEEPEST)
      throw new Failure(400, code, 'This formatting is nested too deeply. Simplify it and try again.')
  }
}
