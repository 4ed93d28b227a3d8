import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { findTextLinks } from '../../safe-html/text-links.ts'
import { withoutControlCharacters } from '../../ui/pasted-text.ts'
import { isAllowedComposerLink } from '../composer-html.ts'

/**
 * Block elements that messages don't support. They are kept until Tiptap turns them into paragraphs: without them, the
 * lines of a page would be joined.
 */
export const BLOCKS =
  'address article aside center dd div dl dt figcaption figure footer form header main nav section h1 h4 h5 h6'.split(
    ' ',
  )
const LINES = ['p', ...BLOCKS].join()
const OTHER_BLOCKS = 'ul, ol, table, blockquote, pre, hr, h2, h3'
/** Everything that isn't part of a line. */
export const SEPARATE = `${LINES}, ${OTHER_BLOCKS}, li, img`
const CONTAINERS = 'td, th, li, blockquote, pre, h2, h3'
/** Elements that contain only rows or items. */
export const STRUCTURE = 'table, thead, tbody, tfoot, tr, ul, ol'
export const INLINE = 'a, b, code, em, i, s, span, strong, u'

/**
 * Pastes plain text with its lines. Empty lines separate paragraphs, as in a plain message that is converted to HTML.
 */
export function pastedText(text: string, $context: ResolvedPos): Slice {
  const { schema } = $context.doc.type
  const { paragraph, hardBreak } = schema.nodes
  const marks = $context.marks()
  // Tiptap links only what differs from the replaced text. If that ends like the URL, the link would be incomplete.
  const marksOf = (line: string) => (isUrl(line) ? schema.marks.link!.create({ href: line }).addToSet(marks) : marks)
  const contentOf = (line: string) => (line ? [schema.text(line, marksOf(line))] : [])
  const paragraphs = withoutControlCharacters(text)
    .split('\n\n')
    .map((part) =>
      part.split('\n').flatMap((line, index) => [...(index ? [hardBreak!.create()] : []), ...contentOf(line)]),
    )
  return new Slice(Fragment.from(paragraphs.map((content) => paragraph!.create(null, content))), 1, 1)
}

function isUrl(line: string): boolean {
  return isAllowedComposerLink(line) && findTextLinks(line)[0]?.end === line.length
}

/**
 * Keeps line breaks and spaces that were visible on the page. Code editors copy their `white-space` style, but browsers
 * don't always do that. Then the plain text on the clipboard shows whether they were visible.
 */
export function keepLines(fragment: DocumentFragment, plain: string): void {
  const walker = fragment.ownerDocument.createTreeWalker(fragment, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const texts: Text[] = []
  let allText = ''
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (node instanceof Text && !node.parentElement?.closest('pre')) {
      texts.push(node)
      allText += node.data
      // Many programs also add a line break to the source after a `br`.
    } else if (node instanceof HTMLBRElement) allText += '\n'
  }
  const sample = texts.find(({ data }) => data.trim().includes('\n'))?.data ?? allText
  const lines = withoutIndents(sample).trim()
  const hasVisibleBreaks = lines.includes('\n') && withoutIndents(plain).includes(lines)
  for (const text of texts)
    if (hasPreformattedStyle(text) || (hasVisibleBreaks && !isSourceWhitespace(text))) insertLineBreaks(text)
}

/** Converts the many ways to write an empty line to empty paragraphs. */
export function makeEmptyLines(fragment: DocumentFragment): void {
  for (const lineBreak of fragment.querySelectorAll('br')) {
    const block = lineBreak.parentElement?.closest(`${LINES}, ${CONTAINERS}`) ?? fragment
    let line: Element = lineBreak
    while (!line.matches(LINES) && line.parentElement && !line.parentElement.matches(CONTAINERS) && isAlone(line))
      line = line.parentElement
    const [before, after] = [neighbor(line, 'previousSibling'), neighbor(line, 'nextSibling')]
    if (line.matches('p')) line.replaceChildren()
    else if (line.matches(LINES) || (isBlock(before) && after) || (!before && isBlock(after)))
      line.replaceWith(fragment.ownerDocument.createElement('p'))
    // The `br` is redundant, because the line ends before the block anyway.
    else if (isBlock(after)) line.remove()
    // Move a final `br` to the end of the block. Tiptap ignores it there, but not if whitespace follows.
    else if (!after) block.append(lineBreak)
  }
}

/** In plain text, quotations are indented. */
function withoutIndents(text: string): string {
  return text.replaceAll('\r', '').replaceAll('\u00a0', ' ').replace(/\n +/g, '\n')
}

function hasPreformattedStyle(text: Text): boolean {
  const styled = text.parentElement?.closest<HTMLElement>('[style*="white-space"]')
  return styled?.style.whiteSpace.startsWith('pre') === true && !/^\s*\n\s*$/.test(text.data)
}

/** Whether the text is only whitespace that formats the source, between blocks, rows or items. */
function isSourceWhitespace(text: Text): boolean {
  if (text.data.trim()) return false
  const [before, after] = [neighbor(text, 'previousSibling'), neighbor(text, 'nextSibling')]
  return !before || !after || isBlock(before) || isBlock(after) || text.parentElement?.matches(STRUCTURE) === true
}

function insertLineBreaks(text: Text): void {
  const lines = text.data
    .replaceAll('\t', '    ')
    .replace(/(?<=\n) | (?= )/g, '\u00a0')
    .split('\n')
  for (const [index, line] of lines.entries())
    text.before(...(index ? [text.ownerDocument.createElement('br')] : []), line)
  text.remove()
}

function isAlone(element: Element): boolean {
  return !visibleSibling(element, 'previousSibling') && !visibleSibling(element, 'nextSibling')
}

type Side = 'previousSibling' | 'nextSibling'

/** The next visible sibling on one side. */
function visibleSibling(node: Node, side: Side): Node | null {
  let other = node[side]
  while (other && other.nodeType === Node.TEXT_NODE && !other.nodeValue!.trim()) other = other[side]
  return other
}

/** The next visible node on one side, also outside of inline formatting. */
function neighbor(node: Node, side: Side): Node | null {
  const parent = node.parentElement
  return visibleSibling(node, side) ?? (parent?.matches(INLINE) ? neighbor(parent, side) : null)
}

function isBlock(node: Node | null): boolean {
  return node instanceof Element && node.matches(`${LINES}, ${OTHER_BLOCKS}`)
}
