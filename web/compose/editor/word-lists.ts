const LINES = 'p[style*="mso-list"]'
const SIGN = '[style*="mso-list:ignore" i]'
/** "1." or "b)". Points can be letters, too, of a font that draws them as signs. */
const NUMBER = /^\s*\w+[.)]/

/** Word copies the lines of a list as paragraphs that begin with their sign. Makes lists of them. */
export function makeWordLists(fragment: DocumentFragment): void {
  // The lists that the next line can go on with, the outermost first.
  let open: Element[] = []
  for (const line of fragment.querySelectorAll<HTMLElement>(LINES)) {
    const level = Number(/mso-list:[^;]*level(\d)/i.exec(line.getAttribute('style')!)?.[1])
    const sign = line.querySelector(SIGN)
    if (!level || !sign) continue
    if (line.previousElementSibling !== open[0]) open = []
    const depth = Math.min(level - 1, open.length)
    const tag = NUMBER.test(sign.textContent) ? 'ol' : 'ul'
    sign.remove()
    let list = open[depth]
    if (list?.localName !== tag) {
      list = line.ownerDocument.createElement(tag)
      if (depth > 0) open[depth - 1]!.lastElementChild!.append(list)
      else line.before(list)
    }
    const item = line.ownerDocument.createElement('li')
    item.append(line)
    list.append(item)
    open = [...open.slice(0, depth), list]
  }
}
