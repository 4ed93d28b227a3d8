import { sanitizeToFragment } from './html-sanitizer.ts'
import { parseHtml } from './parse-html.ts'
import { separateColumns } from './separate-columns.ts'
import { replaceSymbolFonts } from './symbol-fonts.ts'
import { isRightToLeft } from './text-direction.ts'

const TAGS =
  'p br div span strong b em i u s strike del ins sup sub small font bdi abbr address blockquote pre code hr ' +
  'h1 h2 h3 h4 h5 h6 center section article aside header footer main nav figure figcaption ' +
  'ul ol li dl dt dd table caption colgroup thead tbody tfoot tr td th a img style'
const ATTRIBUTES =
  'colspan rowspan scope start reversed value type dir lang href src alt style width height align valign role class ' +
  'id name bgcolor color face border cellpadding nowrap'

/** The last result, because a message is converted both to plain text and to a document. */
let cached: { source: HTMLElement; fragment: DocumentFragment } | undefined

/**
 * Removes scripts, forms and other elements that a message may not contain. Styles, links and images are still the
 * sender's, so never insert the result into the page. Returns a copy, which the caller can change.
 */
export function sanitizeMessage(html: string): DocumentFragment {
  const source = parseHtml(html)
  if (cached?.source !== source) cached = { source, fragment: sanitize(source) }
  return cached.fragment.cloneNode(true) as DocumentFragment
}

function sanitize(source: HTMLElement): DocumentFragment {
  const fragment = sanitizeToFragment(source, TAGS.split(' '), ATTRIBUTES.split(' '), {
    // DOM clobbering is harmless here, because no script runs in the frame that shows the message. Links within the
    // message need the ids.
    SANITIZE_DOM: false,
  })
  replaceSymbolFonts(fragment)
  separateColumns(fragment)
  // Hebrew and Arabic mail often sets the direction on the html or body element. iPhones leave it to the text.
  const hasStyle = [source, source.parentElement].some((element) => element?.style.direction === 'rtl')
  const dir = source.closest<HTMLElement>('[dir]')?.dir
  if (hasStyle || dir === 'rtl' || (dir === 'auto' && isRightToLeft(textOf(fragment)))) {
    const page = fragment.ownerDocument.createElement('div')
    page.dir = 'rtl'
    page.append(fragment)
    fragment.append(page)
  }
  return fragment
}

function textOf({ childNodes }: DocumentFragment): string {
  return Array.from(childNodes, (node) => (node.nodeName === 'STYLE' ? '' : node.textContent)).join('')
}
