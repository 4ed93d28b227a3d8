import { listLabel } from '../../safe-html/list-labels.ts'

const LINES = 'p[style*="mso-list"]'
/** Has the style "mso-list:Ignore", which Word sometimes divides into two lines. */
const MARKER = 'span[style*="mso-list"]'
/** "1." or "b)". Bullets can be single letters, in a font that shows them as symbols. */
const NUMBER = /^(?:(\d+)[.)]?|([a-z]+)[.)])$/i
/** Such as "3.1" or "(a)". */
const LABEL = /^(?=.*[\p{L}\p{N}])..+$/u
/** Longer lists with letters or Roman numerals are unusual. */
const MAX_NUMBER = 100

interface Numbering {
  /** The `type` of the `ol` element. */
  type: string
  number: number
}

/**
 * Microsoft Word copies list items as paragraphs that begin with their marker. Converts them to lists that show the
 * same numbers. Labels that HTML lists can't show stay in the text, because people refer to them.
 */
export function makeWordLists(fragment: DocumentFragment): void {
  // The lists that the next paragraph can continue, the outermost first.
  let openLists: { list: Element; level: number }[] = []
  for (const line of fragment.querySelectorAll<HTMLElement>(LINES)) {
    const level = Number(/mso-list:[^;]*level(\d)/i.exec(line.getAttribute('style')!)?.[1])
    const marker = line.querySelector(MARKER)
    if (!level || !marker) continue
    if (line.previousElementSibling !== openLists[0]?.list) openLists = []
    // Levels can be missing, since the items of some have labels and become paragraphs.
    const outerLists = openLists.filter((outer) => outer.level < level)
    const parentItem = outerLists.at(-1)?.list.lastElementChild
    let list = openLists.find((open) => open.level === level)?.list
    const label = marker.textContent.trim()
    const numbering = numberingOf(label, list)
    marker.remove()
    if (!numbering && LABEL.test(label)) {
      line.prepend(`${label} `)
      parentItem?.append(line)
      openLists = outerLists
      continue
    }
    if (!list || !isContinuedBy(list, numbering)) {
      list = newList(line, numbering)
      if (parentItem) parentItem.append(list)
      else line.before(list)
    }
    const item = line.ownerDocument.createElement('li')
    item.append(line)
    list.append(item)
    openLists = [...outerLists, { list, level }]
  }
}

/** Reads a marker such as "3." or "c)". Whether "i." is a letter depends on the list before it. */
function numberingOf(marker: string, list?: Element): Numbering | undefined {
  const [, digits, letters] = NUMBER.exec(marker) ?? []
  if (digits) return { type: '1', number: Number(digits) }
  if (!letters) return undefined
  const types = letters.length > 1 || /i/i.test(letters) ? ['i', 'I', 'a', 'A'] : ['a', 'A']
  const numberings = types.map((type) => ({ type, number: numberOf(letters, type) })).filter(({ number }) => number)
  return numberings.find((numbering) => list && isContinuedBy(list, numbering)) ?? numberings[0]
}

function numberOf(letters: string, type: string): number {
  return Array.from({ length: MAX_NUMBER }, (_, index) => listLabel(index + 1, type)).indexOf(letters) + 1
}

function isContinuedBy(list: Element, numbering: Numbering | undefined): boolean {
  if (!(list instanceof HTMLOListElement)) return !numbering
  return (list.type || '1') === numbering?.type && list.start + list.childElementCount === numbering.number
}

function newList({ ownerDocument }: Element, numbering: Numbering | undefined): Element {
  if (!numbering) return ownerDocument.createElement('ul')
  const list = ownerDocument.createElement('ol')
  if (numbering.type !== '1') list.type = numbering.type
  if (numbering.number !== 1) list.start = numbering.number
  return list
}
