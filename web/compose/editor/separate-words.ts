import { BLOCKS, INLINE } from './pasted-lines.ts'

const BLOCK = [...BLOCKS, 'p, td, th, li, blockquote, pre'].join()
/** A shorter text could also occur later. */
const MIN_UNIQUE_LENGTH = 8
const MAX_MISSES = 100

/**
 * Many web pages place words next to or below each other with styles alone. The plain text on the clipboard shows where.
 * Otherwise, "12 Main Street" above "10115 Berlin" would become "12 Main Street10115 Berlin".
 */
export function separateWords(fragment: DocumentFragment, plain: string): void {
  const { characters, gaps } = gapsOf(plain)
  const walker = fragment.ownerDocument.createTreeWalker(fragment, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const joints: [Text, string][] = []
  let position = 0
  let misses = 0
  /** The block of the last word, unless white space or an image follows it. */
  let openBlock: Node | undefined
  while (misses < MAX_MISSES && walker.nextNode()) {
    const node = walker.currentNode
    if (node instanceof HTMLBRElement || node instanceof HTMLImageElement) openBlock = undefined
    if (!(node instanceof Text) || !node.data) continue
    const word = node.data.replace(/\s/g, '')
    const index = word ? characters.indexOf(word, position) : -1
    if (index < 0 || (index > position && word.length < MIN_UNIQUE_LENGTH)) {
      if (word) misses++
      openBlock = undefined
      continue
    }
    const block = node.parentElement?.closest(BLOCK) ?? fragment
    const gap = gaps.get(index)
    if (gap && block === openBlock && !/^\s/.test(node.data)) joints.push([node, gap])
    openBlock = /\s$/.test(node.data) ? undefined : block
    position = index + word.length
  }
  for (const [node, gap] of joints) separate(node, gap)
}

function separate(text: Text, gap: string): void {
  let node: Text | Element = text
  while (!node.previousSibling && node.parentElement?.matches(INLINE)) node = node.parentElement
  const { display = '', flexDirection = '' } = node.parentElement?.style ?? {}
  const isRow = display.includes('flex') && !flexDirection.startsWith('column')
  node.before(gap.includes('\n') && !isRow ? text.ownerDocument.createElement('br') : ' ')
}

/** Returns a text without its white space, and where that was. */
function gapsOf(plain: string): { characters: string; gaps: Map<number, string> } {
  const gaps = new Map<number, string>()
  let characters = ''
  for (const part of plain.split(/(\s+)/)) {
    if (part.trim()) characters += part
    else if (part) gaps.set(characters.length, part)
  }
  return { characters, gaps }
}
