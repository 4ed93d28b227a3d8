import { INLINE, STRUCTURE } from './pasted-lines.ts'

const TEXT_STYLES = ['color', 'background-color', 'font-family', 'font-size']
const CELLS = 'td, th'
const WITHOUT_TEXT = 'br, col, colgroup, hr, img'

/**
 * Moves colors and fonts from paragraphs, items and cells to their text, because the editor keeps them only there.
 * Cells keep their background.
 */
export function moveStylesToText(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('*')) {
    if (element.matches(`span, ${WITHOUT_TEXT}`)) continue
    const style = takeTextStyles(element)
    if (!style) continue
    for (const child of Array.from(element.childNodes)) {
      const isElement = child instanceof HTMLElement
      if (isElement && child.matches(WITHOUT_TEXT)) continue
      if (isElement && !child.matches(INLINE)) child.style.cssText = `${style}; ${child.style.cssText}`
      else if (!element.matches(STRUCTURE)) wrapInSpan(child, style)
    }
  }
}

function takeTextStyles(element: HTMLElement): string {
  const names = TEXT_STYLES.filter((name) => !(name === 'background-color' && element.matches(CELLS)))
  const declarations = names.flatMap((name) => {
    const value = element.style.getPropertyValue(name)
    element.style.removeProperty(name)
    return value ? `${name}: ${value}` : []
  })
  return declarations.join('; ')
}

function wrapInSpan(node: ChildNode, style: string): void {
  const span = node.ownerDocument!.createElement('span')
  span.style.cssText = style
  // Links don't inherit the color of the text around them.
  if (node instanceof HTMLAnchorElement) span.style.color = ''
  node.replaceWith(span)
  span.append(node)
}
