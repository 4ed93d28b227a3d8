import { Fragment, type ResolvedPos, Slice } from '@tiptap/pm/model'

/**
 * Blocks that messages do not have. The framework makes paragraphs of them; without their tags the lines of a page would
 * run together.
 */
export const BLOCKS =
  'address article aside center dd div dl dt figcaption figure footer form header main nav section h1 h4 h5 h6'.split(
    ' ',
  )
const LINES = ['p', ...BLOCKS].join()
const OTHER_BLOCKS = 'ul, ol, table, blockquote, pre, hr, h2, h3'
const HOLDERS = 'td, th, li, blockquote, pre, h2, h3'
/** They hold nothing but their own rows and items. */
export const STRUCTURE = 'table, thead, tbody, tfoot, tr, ul, ol'
const INLINE = 'a, b, code, em, i, s, span, strong, u'

/** Plain text as it was: what empty lines part becomes paragraphs, as in a message that gets its formatting later. */
export function pastedText(text: string, $context: ResolvedPos): Slice {
  const { schema } = $context.doc.type
  const { paragraph, hardBreak } = schema.nodes
  const contentOf = (line: string) => (line ? [schema.text(line, $context.marks())] : [])
  const paragraphs = text
    .replace(/\r\n?/g, '\n')
    .split('\n\n')
    .map((part) => part.split('\n').flatMap((line, i) => [...(i ? [hardBreak!.create()] : []), ...contentOf(line)]))
  return new Slice(Fragment.from(paragraphs.map((content) => paragraph!.create(null, content))), 1, 1)
}

/**
 * Some pages show the line ends and spaces of a text as they are. Programs for code say so where they copy it, browsers
 * don't always: then what was copied as plain text beside it tells.
 */
export function keepLines(fragment: DocumentFragment, plain: string): void {
  const walker = fragment.ownerDocument.createTreeWalker(fragment, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const texts: Text[] = []
  let whole = ''
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (node instanceof Text && !node.parentElement?.closest('pre')) {
      texts.push(node)
      whole += node.data
      // Many programs end the line of their source there, too.
    } else if (node instanceof HTMLBRElement) whole += '\n'
  }
  const sample = texts.find(({ data }) => data.trim().includes('\n'))?.data ?? whole
  const lines = plainly(sample).trim()
  const isAsShown = lines.includes('\n') && plainly(plain).includes(lines)
  for (const text of texts) if (saysItsSpaces(text) || (isAsShown && !isIndent(text))) breakLines(text)
}

/** Programs write an empty line in many ways; here it is an empty paragraph. */
export function makeEmptyLines(fragment: DocumentFragment): void {
  for (const lineBreak of fragment.querySelectorAll('br')) {
    const block = lineBreak.parentElement?.closest(`${LINES}, ${HOLDERS}`) ?? fragment
    let line: Element = lineBreak
    while (!line.matches(LINES) && line.parentElement && !line.parentElement.matches(HOLDERS) && isAlone(line))
      line = line.parentElement
    const [before, after] = [neighbour(line, 'previousSibling'), neighbour(line, 'nextSibling')]
    if (line.matches('p')) line.replaceChildren()
    else if (line.matches(LINES) || (isBlock(before) && after) || (!before && isBlock(after)))
      line.replaceWith(fragment.ownerDocument.createElement('p'))
    // It only ended the line that the block ends anyway.
    else if (isBlock(after)) line.remove()
    // The framework knows that by itself, but only where no end of a source line follows.
    else if (before && !after) block.append(lineBreak)
  }
}

/** The plain text of a quotation is indented. */
function plainly(text: string): string {
  return text.replaceAll('\r', '').replaceAll('\u00a0', ' ').replace(/\n +/g, '\n')
}

function saysItsSpaces(text: Text): boolean {
  const holder = text.parentElement?.closest<HTMLElement>('[style*="white-space"]')
  return holder?.style.whiteSpace.startsWith('pre') === true && !/^\s*\n\s*$/.test(text.data)
}

/** What stands between blocks, rows or items only makes a source easier to read. */
function isIndent(text: Text): boolean {
  if (text.data.trim()) return false
  const [before, after] = [neighbour(text, 'previousSibling'), neighbour(text, 'nextSibling')]
  return !before || !after || isBlock(before) || isBlock(after) || text.parentElement?.matches(STRUCTURE) === true
}

function breakLines(text: Text): void {
  const lines = text.data
    .replaceAll('\t', '    ')
    .replace(/(?<=\n) | (?= )/g, '\u00a0')
    .split('\n')
  for (const [index, line] of lines.entries())
    text.before(...(index ? [text.ownerDocument.createElement('br')] : []), line)
  text.remove()
}

function isAlone(element: Element): boolean {
  return !beside(element, 'previousSibling') && !beside(element, 'nextSibling')
}

type Side = 'previousSibling' | 'nextSibling'

/** The next node on one side that shows. */
function beside(node: Node, side: Side): Node | null {
  let other = node[side]
  while (other && other.nodeType === Node.TEXT_NODE && !other.nodeValue!.trim()) other = other[side]
  return other
}

/** The same, wherever the formatting of a text ends. */
function neighbour(node: Node, side: Side): Node | null {
  const parent = node.parentElement
  return beside(node, side) ?? (parent?.matches(INLINE) ? neighbour(parent, side) : null)
}

function isBlock(node: Node | null): boolean {
  return node instanceof Element && node.matches(`${LINES}, ${OTHER_BLOCKS}`)
}
