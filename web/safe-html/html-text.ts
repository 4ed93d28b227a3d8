import { webAddress } from './web-address.ts'

const LINE_ENDS = 'p, div, br, li, ul, ol, dl, dt, dd, caption, tr, blockquote, pre, h1, h2, h3, h4, h5, h6, hr'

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
  const text = htmlText(fragment, {
    address: (href, shown) => webAddress(href) && href !== shown && href,
    ends: { 'td, th': '\t', [LINE_ENDS]: '\n' },
  })
  return withoutGaps(text)
}

/** At most one empty line between two others, and none around the text. */
export function withoutGaps(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim()
}
