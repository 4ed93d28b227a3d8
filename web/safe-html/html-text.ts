import { webAddress } from './web-address.ts'

const LINE_ENDS = 'p, div, br, li, ul, ol, dl, dt, dd, caption, tr, blockquote, pre, h1, h2, h3, h4, h5, h6, hr'

const PREFORMATTED = 'pre, [style*="white-space: pre" i], [style*="white-space:pre" i]'
/** No text has this character: Unicode leaves it to programs. */
const KEPT_SPACE = '\ufdd0'

interface TextRules {
  /** The address to write after a link, where it says more than the link's text. */
  address(href: string, text: string): string | false | null
  /** What ends the elements that a selector names. */
  ends: Record<string, string>
}

/** The text of sanitized HTML. The fragment is used up. */
export function htmlText(fragment: DocumentFragment, { address, ends }: TextRules): string {
  for (const link of fragment.querySelectorAll('a[href]')) {
    const shown = address(link.getAttribute('href') ?? '', link.textContent ?? '')
    if (shown) link.append(` (${shown})`)
  }
  for (const [selector, end] of Object.entries(ends))
    for (const element of fragment.querySelectorAll(selector)) element.append(end)
  return fragment.textContent ?? ''
}

/** With a line end after each block and the address after each link. */
export function readableText(fragment: DocumentFragment): string {
  foldSpaces(fragment)
  const text = htmlText(fragment, {
    address: (href, shown) => webAddress(href) && href !== shown.trim() && href,
    ends: { 'td, th': '\t', [LINE_ENDS]: '\n' },
  })
  const lines = text
    .replace(/ +/g, ' ')
    .replace(/ ?([\n\t]) ?/g, '$1')
    .split('\n')
  return withoutGaps(lines.map((line) => line.trimEnd()).join('\n')).replaceAll(KEPT_SPACE, ' ')
}

/** The lines and indents of a source are not those of its text, but where it says so. */
function foldSpaces(node: Node, kept = false): void {
  for (const child of node.childNodes) {
    if (child instanceof Element) foldSpaces(child, kept || child.matches(PREFORMATTED))
    else if (kept) child.nodeValue = child.nodeValue!.replaceAll(' ', KEPT_SPACE)
    else child.nodeValue = child.nodeValue!.replace(/[ \t\r\n]+/g, ' ')
  }
}

/** At most one empty line between two others, and none around the text. */
export function withoutGaps(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim()
}
