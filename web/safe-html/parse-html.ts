/** An element left open slows down the parser at all that follow: it may need hours for a short text. */
const LONGEST_PARSE = 1_000
const PIECE = 64
/** The parser repeats formatting left open in every paragraph that follows, unless it is three times the same. */
const FORMATTING = /<(b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u)[\s/][^>]*/gi
const MOST_FORMATTING = 500

/** A message is looked through for its text, its pictures and what is shown of it, one after the other. */
let last: { html: string; body: HTMLElement } | undefined

/**
 * Parses without a window, so that nothing runs or loads. A text made to stop the page is read for a second. Whoever
 * changes the result works on a copy.
 */
export function parseHtml(html: string): HTMLElement {
  if (last?.html === html) return last.body
  const { body, whole } = parse(html)
  if (whole) last = { html, body }
  return body
}

function parse(html: string): { body: HTMLElement; whole: boolean } {
  const source = (html.match(FORMATTING)?.length ?? 0) > MOST_FORMATTING ? html.replace(FORMATTING, '<$1') : html
  const parsed = document.implementation.createHTMLDocument()
  // An image named "write" or "body" would stand in for these.
  const write = parsed.write.bind(parsed)
  const close = parsed.close.bind(parsed)
  write('<!doctype html><body>')
  const { body } = parsed
  const end = performance.now() + LONGEST_PARSE
  let at = 0
  while (at < source.length && performance.now() < end) {
    const next = source.indexOf('<', at + PIECE)
    const piece = source.slice(at, next < 0 ? undefined : next)
    write(piece)
    at += piece.length
  }
  close()
  const whole = at >= source.length
  if (!whole) body.append(shortenedNote(parsed))
  return { body, whole }
}

/** A busy machine can run out of time too: nobody should take the beginning of a message for all of it. */
function shortenedNote(parsed: Document): HTMLElement {
  const note = parsed.createElement('p')
  note.textContent = 'This is a shortened preview of a long message.'
  return note
}
