const LINES = 'p[style*="mso-list"]'
const MARKER = '[style*="mso-list:ignore" i]'
/** "1." or "b)". Bullets can be letters, too, in a font that shows them as symbols. */
const NUMBER = /^\s*\w+[.)]/

/** Microsoft Word copies list items as paragraphs that begin with their marker. Converts them to lists. */
export function makeWordLists(fragment: DocumentFragment): void {
  // The lists that the next paragraph can continue, the outermost first.
  let openLists: Element[] = []
  for (const line of fragment.querySelectorAll<HTMLElement>(LINES)) {
    const level = Number(/mso-list:[^;]*level(\d)/i.exec(line.getAttribute('style')!)?.[1])
    const marker = line.querySelector(MARKER)
    if (!level || !marker) continue
    if (line.previousElementSibling !== openLists[0]) openLists = []
    const depth = Math.min(level - 1, openLists.length)
    const tag = NUMBER.test(marker.textContent) ? 'ol' : 'ul'
    marker.remove()
    let list = openLists[depth]
    if (list?.localName !== tag) {
      list = line.ownerDocument.createElement(tag)
      if (depth > 0) openLists[depth - 1]!.lastElementChild!.append(list)
      else line.before(list)
    }
    const item = line.ownerDocument.createElement('li')
    item.append(line)
    list.append(item)
    openLists = [...openLists.slice(0, depth), list]
  }
}
