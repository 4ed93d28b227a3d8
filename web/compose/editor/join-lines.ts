import { SEPARATE } from './pasted-lines.ts'
import { renamed } from './pasted-styles.ts'

/** Blocks that contain others, except in cells and items, which have no gaps. */
const GROUPS = `div:not([style], td *, th *, li *):has(${SEPARATE})`

/** Outlook has margins of 0.0001pt. */
const INVISIBLE = 0.01

/**
 * Many programs write each line as a block without a margin, Outlook even as a paragraph. Here, each paragraph is
 * followed by a gap. So only blocks with a margin become `p` elements. The others become `div` elements, which
 * `joinLines` joins.
 */
export function markLines(fragment: DocumentFragment): void {
  for (const block of fragment.querySelectorAll<HTMLElement>('p, div')) {
    const { marginTop, marginBottom, cssText } = block.style
    const defaultMargin = block.matches('p') ? '1em' : '0'
    const hasMargin = [marginTop, marginBottom].some((margin) => Number.parseFloat(margin || defaultMargin) > INVISIBLE)
    const tag = hasMargin ? 'p' : 'div'
    if (block.matches(tag) || block.querySelector('img')) continue
    const replacement = renamed(block, tag)
    replacement.setAttribute('style', cssText)
    block.replaceWith(replacement)
  }
}

/** Joins lines to paragraphs. An empty line becomes the gap between two of them, as in pasted plain text. */
export function joinLines(fragment: DocumentFragment): void {
  if (!fragment.querySelector('div')) return
  wrapTexts(fragment)
  for (const group of fragment.querySelectorAll(GROUPS)) {
    wrapTexts(group)
    group.replaceWith(...group.childNodes)
  }
  let paragraph: Element | undefined
  let gap: Element | undefined
  for (const block of Array.from(fragment.children)) {
    if (isEmptyLine(block)) {
      gap ??= paragraph && block
      continue
    }
    const isLine = block.matches('div')
    if (isLine && !gap && paragraph?.getAttribute('style') === block.getAttribute('style')) {
      if (paragraph.lastChild?.nodeName !== 'BR') paragraph.append(fragment.ownerDocument.createElement('br'))
      paragraph.append(...block.childNodes)
      block.remove()
      continue
    }
    if (isLine) gap?.remove()
    paragraph = isLine ? block : undefined
    gap = undefined
  }
}

function isEmptyLine(block: Element): boolean {
  return block.matches('p, div') && !block.textContent.trim() && !block.querySelector('img')
}

/** Makes a line of each text that is beside blocks. */
function wrapTexts(parent: Element | DocumentFragment): void {
  let line: Element | undefined
  for (const node of Array.from(parent.childNodes)) {
    const isSeparate = node instanceof Element && (node.matches(SEPARATE) || node.querySelector(SEPARATE) !== null)
    if (isSeparate || (!line && !node.textContent?.trim())) {
      line = undefined
      continue
    }
    if (!line) {
      line = parent.ownerDocument!.createElement('div')
      node.before(line)
    }
    line.append(node)
  }
}
