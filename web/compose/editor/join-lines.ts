import { SEPARATE } from './pasted-lines.ts'
import { renamed } from './pasted-styles.ts'

/** Lists and cells have no gaps. */
const OUTSIDE_CELLS = ':not(ul, ol, td, th, ul *, ol *, td *, th *)'
const GROUPS = `div${OUTSIDE_CELLS}:has(${SEPARATE})`
const PARENTS = `:has(> div)${OUTSIDE_CELLS}`
const ALIGNED_LINES = `div[style*="text-align"]:not(:has(${SEPARATE}))`

/** Outlook has margins of 0.0001pt. */
const INVISIBLE = 0.01

/**
 * Many programs write each line as a block without a margin, Outlook even as a paragraph. Here, each paragraph is
 * followed by a gap. So only blocks with a margin become `p` elements, or `section` elements if they contain other blocks.
 * The others become `div` elements, which `joinLines` joins. Returns the paragraphs that only have a margin below them,
 * such as the last line of an address in Word.
 */
export function markLines(fragment: DocumentFragment): Set<Element> {
  const lastLines = new Set<Element>()
  for (const block of fragment.querySelectorAll<HTMLElement>('p:not(:has(img)), div')) {
    const { marginTop, marginBottom } = block.style
    const defaultMargin = block.matches('p') ? '1em' : '0'
    const isVisible = (margin: string) => Number.parseFloat(margin || defaultMargin) > INVISIBLE
    const tagWithMargin = block.querySelector(SEPARATE) ? 'section' : 'p'
    const marked = replaceTag(block, isVisible(marginTop) || isVisible(marginBottom) ? tagWithMargin : 'div')
    if (marked.matches('p') && !isVisible(marginTop)) lastLines.add(marked)
  }
  return lastLines
}

/** Joins lines to paragraphs. An empty line becomes the gap between two of them, as in pasted plain text. */
export function joinLines(fragment: DocumentFragment, lastLines: Set<Element>): void {
  if (!fragment.querySelector('div')) return
  for (const group of fragment.querySelectorAll(GROUPS)) {
    wrapTexts(group)
    group.replaceWith(...group.childNodes)
  }
  for (const parent of [fragment, ...fragment.querySelectorAll(PARENTS)]) joinChildren(parent, lastLines)
  // Tiptap ignores the alignment of `div` elements.
  for (const line of fragment.querySelectorAll<HTMLElement>(ALIGNED_LINES)) replaceTag(line, 'p')
}

function joinChildren(parent: Element | DocumentFragment, lastLines: Set<Element>): void {
  wrapTexts(parent)
  let paragraph: HTMLElement | undefined
  let gap: Element | undefined
  for (const block of Array.from(parent.children as HTMLCollectionOf<HTMLElement>)) {
    if (isEmptyLine(block)) {
      gap ??= paragraph && block
      continue
    }
    const isLine = block.matches('div')
    const isNextLine = isLine || lastLines.has(block)
    if (isNextLine && !gap && paragraph?.style.textAlign === block.style.textAlign) {
      if (paragraph.lastChild?.nodeName !== 'BR') paragraph.append(block.ownerDocument.createElement('br'))
      paragraph.append(...block.childNodes)
      block.remove()
      if (!isLine) paragraph = undefined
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
    const isBlank = node.nodeName !== 'BR' && /^[ \t\r\n]*$/.test(node.textContent ?? '')
    if (isSeparate || (!line && isBlank)) {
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

export function replaceTag(block: HTMLElement, tag: string): Element {
  if (block.matches(tag)) return block
  const replacement = renamed(block, tag)
  if (block.style.length) replacement.setAttribute('style', block.style.cssText)
  block.replaceWith(replacement)
  return replacement
}
