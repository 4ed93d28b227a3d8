import { DOMSerializer, type Node as DocumentNode, Fragment } from '@tiptap/pm/model'
import { DIRECTED_TAGS } from '../../../shared/lib/rich-text.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { composerFragment, markupOf, sanitizeComposerHtml } from '../composer-html.ts'

export interface Content {
  html: string
  text: string
}

/** Images that are written here never load. */
const inert = document.implementation.createHTMLDocument()

const LINES = 'p, h2, h3'
const FROM_THE_RIGHT = /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u

/** A message as the editor reads it. */
export function readableHtml(html: string, images: readonly ComposerAttachment[]): string {
  const fragment = composerFragment(html, images)
  for (const { lastChild } of fragment.querySelectorAll(LINES)) if (lastChild?.nodeName === 'BR') lastChild.remove()
  // Images stand between lines here. One that was a line of its own would leave that behind, empty.
  for (const line of fragment.querySelectorAll('p:has(img)'))
    if (!line.textContent.trim()) line.replaceWith(...line.querySelectorAll('img'))
  return markupOf(fragment)
}

/** Writes documents as messages. Blocks that stayed the same are remembered: a keystroke costs one of them, not all. */
export class ContentWriter {
  readonly #images: readonly ComposerAttachment[]
  readonly #written = new WeakMap<DocumentNode, Content>()

  /** Of the images, only those of these attachments are written. */
  constructor(images: readonly ComposerAttachment[]) {
    this.#images = images
  }

  write(document: DocumentNode): Content {
    const blocks = withoutTrailer(document.children).map((block) => this.#block(block))
    return { html: blocks.map(({ html }) => html).join(''), text: blocks.map(({ text }) => text).join('\n\n') }
  }

  #block(block: DocumentNode): Content {
    const known = this.#written.get(block)
    if (known) return known
    const fragment = DOMSerializer.fromSchema(block.type.schema).serializeFragment(Fragment.from(block), {
      document: inert,
    }) as DocumentFragment
    keepSpaces(fragment)
    holdOpen(fragment)
    tellDirections(fragment)
    const html = sanitizeComposerHtml(markupOf(fragment), this.#images)
    const content = { html, text: html && textOf(block) }
    this.#written.set(block, content)
    return content
  }
}

/** The editor ends every list, table or image with an empty paragraph to go on in. It is not part of the message. */
function withoutTrailer(blocks: readonly DocumentNode[]): readonly DocumentNode[] {
  const [before, last] = blocks.slice(-2)
  const isTrailer = last?.type.name === 'paragraph' && last.childCount === 0 && before?.type !== last.type
  return isTrailer ? blocks.slice(0, -1) : blocks
}

/** Of several spaces in a row HTML shows one, as it does for a tab, and none where a line begins or ends. */
function keepSpaces(fragment: DocumentFragment): void {
  for (const block of fragment.querySelectorAll(LINES)) {
    const pieces = textsAndBreaks(block)
    const written = pieces.map((piece) => piece.nodeValue?.replaceAll('\t', '    ') ?? '\n')
    const kept = written.join('').replace(/^ | (?= )| $/gm, '\u00a0')
    let end = 0
    for (const [index, piece] of pieces.entries()) {
      const start = end
      end += written[index]!.length
      if (piece.nodeValue) piece.nodeValue = kept.slice(start, end)
    }
  }
}

function textsAndBreaks(node: Node): Node[] {
  return node.nodeValue || node.nodeName === 'BR' ? [node] : Array.from(node.childNodes).flatMap(textsAndBreaks)
}

/** Mail programs show no empty line without a break in it, nor the one after a break that ends a paragraph. */
function holdOpen(fragment: DocumentFragment): void {
  for (const block of fragment.querySelectorAll(LINES)) {
    const last = edgeOf(block, 'lastChild')
    if (last === block || last.nodeName === 'BR') block.append(inert.createElement('br'))
  }
}

/** Each says so only where it runs the other way than what is around it. */
function tellDirections(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll(DIRECTED_TAGS.join())) {
    const [first] = /\p{L}/u.exec(element.textContent) ?? []
    if (!first) continue
    const direction = FROM_THE_RIGHT.test(first) ? 'rtl' : 'ltr'
    const around = element.parentElement?.closest('[dir]')?.getAttribute('dir') ?? 'ltr'
    if (direction !== around) element.setAttribute('dir', direction)
  }
}

/** The text or break at one end of a line; the line itself when it is empty. */
function edgeOf(line: Node, side: 'firstChild' | 'lastChild'): Node {
  const child = line[side]
  return child ? edgeOf(child, side) : line
}

function textOf(node: DocumentNode): string {
  if (node.type.name === 'inlineImage') return node.attrs.alt ? `[Image: ${node.attrs.alt}]` : '[Image]'
  if (node.isTextblock) return plainSpaces(node.textBetween(0, node.content.size, '', '\n'))
  if (node.type.name === 'table') return node.children.map(rowText).join('\n')
  if (node.firstChild?.type.name === 'listItem') return listText(node)
  return node.children.map(textOf).join('\n\n')
}

/** Takes back what `keepSpaces` did to a text that was opened again: nobody wants that in code or addresses. */
function plainSpaces(text: string): string {
  return text.replace(/\u00a0+(?= )|^\u00a0+|\u00a0+$/gm, (run) => ' '.repeat(run.length))
}

/** Whoever reads or answers the text alone needs the numbers, too. */
function listText(list: DocumentNode): string {
  const items = list.children.map((item, index) => {
    const sign = list.type.name === 'orderedList' ? `${list.attrs.start + index}. ` : '- '
    const text = item.children.map(textOf).join('\n')
    return sign + text.replaceAll('\n', `\n${' '.repeat(sign.length)}`)
  })
  return items.join('\n')
}

function rowText(row: DocumentNode): string {
  return row.children.map((cell) => textOf(cell).replace(/\n+/g, ' ')).join('\t')
}
