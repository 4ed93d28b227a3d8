import { findTextLinks } from './text-links.ts'

const INLINE = 'b, em, font, i, span, strong, u'

/** Makes links of the URLs and email addresses that are only text, because many programs leave that to the recipient. */
export function linkTexts(fragment: DocumentFragment): void {
  const walker = fragment.ownerDocument.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) {
    const text = walker.currentNode as Text
    if (/:\/\/|@/.test(text.data) && !text.parentElement?.closest('a')) texts.push(text)
  }
  for (const text of texts) {
    const { data, ownerDocument } = text
    const links = findTextLinks(data).filter(({ end }) => end < data.length || !isContinued(text))
    // In reverse order, so that the positions stay correct.
    for (const { start, end, href } of links.reverse()) {
      const address = text.splitText(start)
      address.splitText(end - start)
      const link = ownerDocument.createElement('a')
      link.setAttribute('href', href)
      address.replaceWith(link)
      link.append(address)
    }
  }
}

/** Whether the last word goes on in the next element. A link to only its beginning would open another page. */
function isContinued({ nextSibling }: Text): boolean {
  if (!(nextSibling instanceof Element)) return false
  return nextSibling.matches('wbr') || (nextSibling.matches(INLINE) && /^\S/.test(nextSibling.textContent))
}
