/** The time limit for parsing. Unclosed elements slow down the parser so much that a short text can take hours. */
const MAX_PARSE_MS = 1_000
const MIN_CHUNK_LENGTH = 64
/**
 * Matches formatting elements with attributes. The parser repeats unclosed ones in every following paragraph, but only
 * three of those that are identical. So if there are many, their attributes are removed.
 */
const FORMATTING = /<(b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u)[\s/][^>]*/gi
const MAX_FORMATTING_TAGS = 500

/** The last result, because the same message is parsed several times: for its text, its images and its document. */
let cached: { html: string; body: HTMLElement } | undefined

/**
 * Parses HTML without a window, so that no script runs and nothing loads. Stops after a second if the text was made to
 * block the page. The result is shared: clone it before changing it.
 */
export function parseHtml(html: string): HTMLElement {
  if (cached?.html === html) return cached.body
  const { body, isComplete } = parse(html)
  if (isComplete) cached = { html, body }
  return body
}

function parse(html: string): { body: HTMLElement; isComplete: boolean } {
  const source = (html.match(FORMATTING)?.length ?? 0) > MAX_FORMATTING_TAGS ? html.replace(FORMATTING, '<$1') : html
  const parsed = document.implementation.createHTMLDocument()
  // Images with the name "write" or "body" would shadow these members.
  const write = parsed.write.bind(parsed)
  const close = parsed.close.bind(parsed)
  write('<!doctype html><body>')
  const { body } = parsed
  const deadline = performance.now() + MAX_PARSE_MS
  let position = 0
  while (position < source.length && performance.now() < deadline) {
    const next = source.indexOf('<', position + MIN_CHUNK_LENGTH)
    const chunk = source.slice(position, next < 0 ? undefined : next)
    write(chunk)
    position += chunk.length
  }
  close()
  // Outside the tree, elements with a name no longer shadow members of the document, such as "createElement".
  body.parentElement?.remove()
  const isComplete = position >= source.length
  if (!isComplete) body.append(shortenedNote(parsed))
  return { body, isComplete }
}

/** A busy computer can also run out of time. Without this note the user would think that the message is complete. */
function shortenedNote(parsed: Document): HTMLElement {
  const note = parsed.createElement('p')
  note.textContent = 'This is a shortened preview of a long message.'
  return note
}
