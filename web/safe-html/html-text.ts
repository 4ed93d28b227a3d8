import { markCrossedOutText } from './crossed-out-text.ts'
import { listLabel } from './list-labels.ts'
import { cellsByColumn } from './merged-cells.ts'
import { markOversizedTables } from './oversized-tables.ts'
import { replaceRaisedDigits } from './raised-digits.ts'
import { parseWebUrl } from './web-url.ts'

const BLOCK_TAGS = new Set(
  (
    'p div table dl dt dd caption tr blockquote pre h1 h2 h3 h4 h5 h6 hr ' +
    'address center section article aside header footer main nav figure figcaption'
  ).split(' '),
)
/**
 * Signatures write the lines of an address like this. The URL of a link has to stay on its line, and images, which have
 * no text, would divide the rows of a table.
 */
const BLOCK_STYLE = ':is([style*="display: block" i], [style*="display:block" i]):not(a, img)'
const PREFORMATTED = 'pre, [style*="white-space: pre" i], [style*="white-space:pre" i]'
/** The `type` of an `ol` element with the same numbers as a `list-style-type`. */
const NUMBERINGS: Record<string, string> = {
  'lower-alpha': 'a',
  'lower-latin': 'a',
  'upper-alpha': 'A',
  'upper-latin': 'A',
  'lower-roman': 'i',
  'upper-roman': 'I',
}
/** Quotations as Thunderbird, Apple Mail and Gmail write them. */
const QUOTATION = 'blockquote[type="cite" i], blockquote.gmail_quote'
const MAX_INDENT = 40
/** Deeper quotations aren't indented further, because the text could become many times longer. */
const MAX_QUOTATION_INDENT = 16
const LINE_END = 'br, :is(div, p) + :is(div, p)'
/** Longer texts, such as those of newsletters, keep their lines. */
const MAX_CELL_LENGTH = 200
/** Doesn't include non-breaking spaces. */
const SPACES = /[ \t\r\n\f]+/

/**
 * Converts sanitized HTML to text: blocks on lines of their own, cells separated by tabs, lists with markers, quoted
 * lines after ">", and links followed by their URL. Changes the fragment.
 */
export function fragmentToText(fragment: DocumentFragment): string {
  replaceRaisedDigits(fragment)
  markCrossedOutText(fragment)
  divideMergedCells(fragment)
  const writer = new TextWriter(findSingleLineCells(fragment))
  writer.writeAll(fragment)
  const lines = writer.text.split('\n')
  return collapseBlankLines(lines.map((line) => line.trimEnd()).join('\n'))
}

/** Adds empty cells where a merged one continues. */
function divideMergedCells(fragment: DocumentFragment): void {
  markOversizedTables(fragment)
  const tables = 'table:has([colspan], [rowspan]):not([data-tavro-endless])'
  for (const table of fragment.querySelectorAll<HTMLTableElement>(tables)) {
    const rows = [...table.rows]
    const cells = rows.map((row) => [...row.cells])
    // A rowspan of 0 means all following rows.
    const grid = cellsByColumn(cells, (cell) => ({ columns: cell.colSpan, rows: cell.rowSpan || rows.length }))
    for (const [index, row] of rows.entries())
      row.replaceChildren(...grid[index]!.map((cell) => cell ?? table.ownerDocument.createElement('td')))
  }
}

/**
 * Returns the cells of timetables and the like, if some have several lines. These are joined. Otherwise, the next cells
 * would follow on another line, below the wrong columns.
 */
function findSingleLineCells(fragment: DocumentFragment): Set<Element> {
  const found = new Set<Element>()
  for (const table of fragment.querySelectorAll<HTMLTableElement>('table:not(:has(table, ul, ol))')) {
    const texts = [...table.rows].map((row) => [...row.cells].filter((cell) => cell.textContent.trim()))
    const rows = texts.filter((cells) => cells.length > 1)
    const isDivided = rows.some((cells) => cells.slice(0, -1).some((cell) => cell.querySelector(LINE_END)))
    const isLayout = rows.length < 2 || rows.flat().some((cell) => cell.textContent.length > MAX_CELL_LENGTH)
    if (isDivided && !isLayout) for (const cell of rows.flat()) found.add(cell)
  }
  return found
}

/** Removes empty lines at the start and the end, and keeps at most one in between. */
export function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim()
}

/** Returns what follows the text of a link: its address in parentheses, unless that is the text. */
export function linkAddress(text: string, href: string): string {
  const address = href.replace(/^mailto:/i, '')
  const isText = address.replace(/\/$/, '') === text.trim().replace(/\/$/, '')
  return isText ? '' : ` (${address})`
}

/** Line breaks and spaces are only written once the next word follows. */
class TextWriter {
  text = ''
  #newlines = 1
  /** The pending space, or the pending tabs between cells. */
  #space = ''
  /** The pending marker of a list item that has no text yet. */
  #marker = ''
  /** What all lines of a list item or quotation start with. */
  #indent = ''
  /** The indent of the last line. */
  #lastIndent = ''
  /** The number of the next list item. NaN in bulleted lists. */
  #nextNumber = Number.NaN
  /** The `type` of the current numbered list. */
  #numbering: string | null = null
  readonly #singleLineCells: ReadonlySet<Element>
  #isSingleLine = false

  constructor(singleLineCells: ReadonlySet<Element>) {
    this.#singleLineCells = singleLineCells
  }

  writeAll(node: Node, isPreformatted = false): void {
    for (const child of node.childNodes) {
      if (child instanceof Element) this.#writeElement(child, isPreformatted || child.matches(PREFORMATTED))
      else if (!(child instanceof Text)) continue
      else if (isPreformatted) this.#write(child.data)
      else this.#writeWords(child.data)
    }
  }

  #writeElement(element: Element, isPreformatted: boolean): void {
    const tag = element.localName
    if (tag === 'br') this.#endLine()
    else if (tag === 'ul' || tag === 'ol') this.#writeList(element, isPreformatted)
    else if (tag === 'li') this.#writeItem(element, isPreformatted)
    else if (tag === 'td' || tag === 'th') this.#writeCell(element, isPreformatted)
    else if (element.matches(QUOTATION)) this.#writeQuotation(element, isPreformatted)
    else if (BLOCK_TAGS.has(tag) || element.matches(BLOCK_STYLE)) this.#writeBlock(element, isPreformatted)
    else this.writeAll(element, isPreformatted)
    if (tag === 'a') this.#writeLinkUrl(element)
  }

  #writeBlock(block: Element, isPreformatted: boolean): void {
    this.#startLine()
    this.writeAll(block, isPreformatted)
    this.#endLine()
  }

  #writeQuotation(quotation: Element, isPreformatted: boolean): void {
    this.#startLine()
    const [marker, indent] = [this.#marker, this.#indent]
    if (indent.length < MAX_QUOTATION_INDENT) {
      this.#indent += '> '
      if (marker) this.#marker += '> '
    }
    this.writeAll(quotation, isPreformatted)
    this.#indent = indent
    if (this.#marker) this.#marker = marker
    this.#endLine()
  }

  /** The numbers are kept, because replies often refer to them. */
  #writeList(list: Element, isPreformatted: boolean): void {
    const [number, numbering] = [this.#nextNumber, this.#numbering]
    this.#nextNumber = list instanceof HTMLOListElement ? list.start : Number.NaN
    this.#numbering = numberingOf(list)
    this.#writeBlock(list, isPreformatted)
    this.#nextNumber = number
    this.#numbering = numbering
  }

  #writeItem(item: Element, isPreformatted: boolean): void {
    this.#startLine()
    const [marker, indent] = [this.#marker, this.#indent]
    if (!Number.isNaN(this.#nextNumber)) this.#nextNumber = (item as HTMLLIElement).value || this.#nextNumber
    // Google Docs sets the style of each item instead of the list.
    const numbering = numberingOf(item) ?? this.#numbering
    this.#marker = Number.isNaN(this.#nextNumber) ? '- ' : `${listLabel(this.#nextNumber++, numbering)}. `
    // Limited, because the indentation of deeply nested lists could be longer than the text.
    if (this.#indent.length < MAX_INDENT) this.#indent += ' '.repeat(this.#marker.length)
    this.writeAll(item, isPreformatted)
    this.#indent = indent
    if (this.#marker) this.#marker = marker
    else this.#newlines = 1
  }

  /** Line breaks at the end of a cell are ignored. */
  #writeCell(cell: Element, isPreformatted: boolean): void {
    const [lengthBefore, newlines, space] = [this.text.length, this.#newlines, this.#space]
    this.#isSingleLine = this.#singleLineCells.has(cell)
    this.writeAll(cell, isPreformatted)
    this.#isSingleLine = false
    const isEmpty = this.text.length === lengthBefore
    this.#newlines = isEmpty ? newlines : 0
    this.#space = isEmpty ? `${space}\t` : '\t'
  }

  #writeLinkUrl(link: Element): void {
    const url = link.getAttribute('href') ?? ''
    if (parseWebUrl(url)) this.#writeWords(linkAddress(link.textContent, url))
  }

  #startLine(): void {
    const isAtStart = this.#newlines || this.#marker || this.#space.startsWith('\t')
    if (!isAtStart) this.#endLine()
  }

  #endLine(): void {
    if (this.#marker) return
    if (this.#isSingleLine) {
      if (!this.#newlines) this.#space ||= ' '
      return
    }
    this.#newlines++
    this.#space = ''
  }

  #writeWords(text: string): void {
    for (const [index, word] of text.split(SPACES).entries()) {
      if (index && !this.#newlines && !this.#marker) this.#space ||= ' '
      if (word) this.#write(word)
    }
  }

  #write(text: string): void {
    if (this.#newlines > 1) this.text += `\n${commonStart(this.#lastIndent, this.#indent)}`
    if (this.#newlines) this.text += `\n${this.#indent.slice(0, -this.#marker.length || undefined)}${this.#marker}`
    this.text += this.#space + (this.#indent ? text.replaceAll('\n', `\n${this.#indent}`) : text)
    this.#lastIndent = this.#indent
    this.#newlines = 0
    this.#space = ''
    this.#marker = ''
  }
}

function numberingOf(element: Element): string | null {
  return NUMBERINGS[(element as HTMLElement).style.listStyleType] ?? element.getAttribute('type')
}

function commonStart(one: string, other: string): string {
  let length = 0
  while (length < one.length && one[length] === other[length]) length++
  return one.slice(0, length)
}
