import { DOMSerializer, type Node as DocumentNode, Fragment } from '@tiptap/pm/model'
import { DIRECTIONAL_TAGS } from '../../../shared/lib/rich-text.ts'
import { CROSSED_OUT } from '../../safe-html/crossed-out-text.ts'
import { linkAddress } from '../../safe-html/html-text.ts'
import { listLabel } from '../../safe-html/list-labels.ts'
import { cellsByColumn } from '../../safe-html/merged-cells.ts'
import { textDirection } from '../../safe-html/text-direction.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { composerFragment, htmlOf, sanitizeComposerHtml } from '../composer-html.ts'
import { moveStylesToText } from './block-styles.ts'

export interface Content {
  html: string
  text: string
}

/** HTML is created in a document without a window, which never loads images. */
const inertDocument = document.implementation.createHTMLDocument()

const LINES = 'p, h2, h3'

/** Prepares the HTML of a message for the editor. */
export function readableHtml(html: string, images: readonly ComposerAttachment[]): string {
  const fragment = composerFragment(html, images)
  moveStylesToText(fragment)
  for (const { lastChild } of fragment.querySelectorAll(LINES)) if (lastChild?.nodeName === 'BR') lastChild.remove()
  unwrapImages(fragment)
  return htmlOf(fragment)
}

/**
 * In the editor, images are blocks between paragraphs. A paragraph with nothing but an image would remain as an empty
 * line.
 */
export function unwrapImages(fragment: DocumentFragment): void {
  for (const line of fragment.querySelectorAll('p:has(img)'))
    if (!line.textContent.trim()) line.replaceWith(...line.querySelectorAll('img'))
}

/** Converts editor documents to messages. Unchanged blocks are cached, so that each keystroke converts only one. */
export class ContentWriter {
  readonly #images: readonly ComposerAttachment[]
  readonly #cache = new WeakMap<DocumentNode, Content>()

  /** Images are written only if they belong to these attachments. */
  constructor(images: readonly ComposerAttachment[]) {
    this.#images = images
  }

  write(document: DocumentNode): Content {
    const blocks = withoutTrailingParagraph(document.children)
    const contents = blocks.map((block) => this.#block(block))
    // Other mail programs would show them directly beside each other.
    const isNextToImage = (index: number) => isImage(blocks[index - 1]) || isImage(blocks[index + 1])
    const html = contents.map(({ html }, index) =>
      html && isImage(blocks[index]) && isNextToImage(index) ? `<p>${html}</p>` : html,
    )
    return { html: html.join(''), text: contents.map(({ text }) => text).join('\n\n') }
  }

  /** Returns the plain text above a position. It includes the empty line below a list, where people often stop. */
  textBefore(position: number, document: DocumentNode): string {
    const blocks = document.cut(0, position).children
    return blocks.map((block) => this.#block(block).text).join('\n\n')
  }

  #block(block: DocumentNode): Content {
    const cached = this.#cache.get(block)
    if (cached) return cached
    const fragment = DOMSerializer.fromSchema(block.type.schema).serializeFragment(Fragment.from(block), {
      document: inertDocument,
    }) as DocumentFragment
    keepSpaces(fragment)
    setDirections(fragment)
    keepEmptyLines(fragment)
    removeGaps(fragment)
    const html = sanitizeComposerHtml(htmlOf(fragment), this.#images)
    const content = { html, text: html && textOf(block) }
    this.#cache.set(block, content)
    return content
  }
}

/**
 * The editor adds an empty paragraph after a list, table or image at the end, to continue in. It isn't part of the
 * message.
 */
function withoutTrailingParagraph(blocks: readonly DocumentNode[]): readonly DocumentNode[] {
  const [before, last] = blocks.slice(-2)
  const hasExtra = last?.type.name === 'paragraph' && last.childCount === 0 && before?.type !== last.type
  return hasExtra ? blocks.slice(0, -1) : blocks
}

function isImage(block: DocumentNode | undefined): boolean {
  return block?.type.name === 'inlineImage'
}

/** Replaces spaces that HTML would collapse or drop with non-breaking ones, and tabs with spaces. */
function keepSpaces(fragment: DocumentFragment): void {
  for (const block of fragment.querySelectorAll(LINES)) {
    const nodes = textsAndBreaks(block)
    const texts = nodes.map((node) => node.nodeValue?.replaceAll('\t', '    ') ?? '\n')
    const line = texts.join('').replace(/^ | (?= )| $/gm, '\u00a0')
    let end = 0
    for (const [index, node] of nodes.entries()) {
      const start = end
      end += texts[index]!.length
      if (node instanceof Text) node.replaceWith(...withBreaks(line.slice(start, end)))
    }
  }
}

/** Text from a code block can contain newlines, which mail programs would show as spaces. */
function withBreaks(text: string): (string | Node)[] {
  return text
    .split('\n')
    .flatMap((line, index) => (index ? [inertDocument.createElement('br'), line] : line))
    .filter(Boolean)
}

function textsAndBreaks(node: Node): Node[] {
  return node.nodeValue || node.nodeName === 'BR' ? [node] : Array.from(node.childNodes).flatMap(textsAndBreaks)
}

/** Adds the `br` without which mail programs don't show an empty line, or a line break at the end of a paragraph. */
function keepEmptyLines(fragment: DocumentFragment): void {
  for (const block of fragment.querySelectorAll(LINES)) {
    const last = edgeOf(block, 'lastChild')
    if (last === block || last.nodeName === 'BR') block.append(inertDocument.createElement('br'))
  }
}

/** Sets `dir` on elements whose text direction differs from the one around them. */
function setDirections(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>(DIRECTIONAL_TAGS.join())) {
    const direction = textDirection(element.textContent)
    if (!direction) continue
    const inherited = element.parentElement?.closest('[dir]')?.getAttribute('dir') ?? 'ltr'
    element.removeAttribute('dir')
    if (direction !== inherited) setDirection(element, direction)
    if (element.matches(LINES)) setLineDirections(element, direction)
  }
}

/** The text of a list item stays next to its bullet, such as "Excel" in an Arabic list. */
function setDirection(element: HTMLElement, direction: string): void {
  if (!element.matches('li > p')) {
    element.dir = direction
    return
  }
  const text = inertDocument.createElement('span')
  text.dir = direction
  text.append(...element.childNodes)
  element.append(text)
}

/** In the editor, each line has its own direction. Mail programs would show "052 123 4567" as "4567 123 052". */
function setLineDirections(block: Element, direction: string): void {
  const nodes = textsAndBreaks(block)
  for (const [index, node] of nodes.entries()) {
    const isLine = [nodes[index - 1], nodes[index + 1]].every((next) => !next || next.nodeName === 'BR')
    const own = textDirection(node.nodeValue ?? '')
    if (!isLine || !own || own === direction) continue
    const line = inertDocument.createElement('span')
    line.dir = own
    node.parentNode!.replaceChild(line, node)
    line.append(node)
  }
}

/**
 * The editor has a paragraph in each item and cell. Other mail programs add margins to it, and lists and tables would be
 * larger than in the editor.
 */
function removeGaps(fragment: DocumentFragment): void {
  for (const line of fragment.querySelectorAll<HTMLElement>(':is(li, td, th) > p:only-of-type')) {
    const isPlain = line.attributes.length === 0 && line.lastChild?.nodeName !== 'BR'
    // Without the paragraph, the text and the image would be on the same line.
    const isNextToImage = line.matches('img + p, :has(+ img)')
    if (isPlain && !isNextToImage) line.replaceWith(...line.childNodes)
    else line.style.margin = '0'
  }
}

/** The first or last text or `br` of a line, or the line itself if it is empty. */
function edgeOf(line: Node, side: 'firstChild' | 'lastChild'): Node {
  const child = line[side]
  return child ? edgeOf(child, side) : line
}

function textOf(node: DocumentNode): string {
  if (isImage(node)) return node.attrs.alt ? `[Image: ${node.attrs.alt}]` : '[Image]'
  if (node.isTextblock) return plainSpaces(lineText(node))
  if (node.type.name === 'table') return tableText(node)
  if (node.firstChild?.type.name === 'listItem') return listText(node)
  const text = node.children.map(textOf).join('\n\n')
  return node.type.name === 'blockquote' ? `> ${text.replaceAll('\n', '\n> ')}` : text
}

/** The text of a paragraph or heading, with the addresses of its links and marks around crossed-out words. */
function lineText({ children }: DocumentNode): string {
  let text = ''
  let linkStart = 0
  for (const [index, node] of children.entries()) {
    const url = linkUrl(node)
    const isCrossed = isCrossedOut(node)
    if (isCrossed && !isCrossedOut(children[index - 1])) text += CROSSED_OUT
    if (url !== linkUrl(children[index - 1])) linkStart = text.length
    text += node.text ?? '\n'
    // Formatting divides a link into several nodes.
    if (url && url !== linkUrl(children[index + 1])) text += linkAddress(text.slice(linkStart), url)
    if (isCrossed && !isCrossedOut(children[index + 1])) text += CROSSED_OUT
  }
  return text
}

function isCrossedOut(node: DocumentNode | undefined): boolean {
  return node?.marks.some(({ type }) => type.name === 'strike') === true
}

function linkUrl(node: DocumentNode | undefined): string | undefined {
  return node?.marks.find(({ type }) => type.name === 'link')?.attrs.href
}

/**
 * Reverts `keepSpaces` in a text that was opened again: in plain text, non-breaking spaces would break code and
 * addresses.
 */
function plainSpaces(text: string): string {
  return text.replace(/\u00a0+(?= )|^\u00a0+|\u00a0+$/gm, (run) => ' '.repeat(run.length))
}

/** Includes the bullets and numbers, which readers of the plain text need as well. */
function listText(list: DocumentNode): string {
  const items = list.children.map((item, index) => {
    const marker = list.type.name === 'orderedList' ? `${listLabel(list.attrs.start + index, list.attrs.type)}. ` : '- '
    const text = item.children.map(textOf).join('\n')
    return marker + text.replaceAll('\n', `\n${' '.repeat(marker.length)}`)
  })
  return items.join('\n')
}

function tableText(table: DocumentNode): string {
  const rows = cellsByColumn(
    table.children.map((row) => row.children),
    ({ attrs }) => ({ columns: attrs.colspan, rows: attrs.rowspan }),
  ).map((cells) => cells.map((cell) => (cell ? textOf(cell).replace(/\n+/g, '\n') : '')))
  const [first = [], ...others] = rows
  // Such as a signature with the logo beside the address.
  if (!others.length && first.some((text) => text.includes('\n'))) return first.join('\n')
  return rows.map((texts) => texts.join('\t').replaceAll('\n', ' ')).join('\n')
}
