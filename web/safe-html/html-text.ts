import { parseWebUrl } from './web-url.ts'

const BLOCKS = new Set('p div table dl dt dd caption tr blockquote pre h1 h2 h3 h4 h5 h6 hr'.split(' '))
const PREFORMATTED = 'pre, [style*="white-space: pre" i], [style*="white-space:pre" i]'
const WIDEST_INDENT = 40
/** Those that hold words together are not among them. */
const SPACES = /[ \t\r\n\f]+/

/**
 * The text of sanitized HTML: each block in lines of its own, cells beside one another, lists with their signs, and the
 * address after each link.
 */
export function fragmentToText(fragment: DocumentFragment): string {
  const writer = new TextWriter()
  writer.writeAll(fragment)
  const lines = writer.text.split('\n')
  return collapseBlankLines(lines.map((line) => line.trimEnd()).join('\n'))
}

/** At most one empty line between two others, and none around the text. */
export function collapseBlankLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n').trim()
}

/** What parts two words is known, and written, once the second one comes. */
class TextWriter {
  text = ''
  #lineEnds = 1
  /** One space, or the tabs between cells. */
  #space = ''
  /** That of an item which has no words yet. */
  #sign = ''
  #indent = ''
  /** Of the next item. Those with letters or dots have none. */
  #number = Number.NaN

  writeAll(node: Node, isKept = false): void {
    for (const child of node.childNodes) {
      if (child instanceof Element) this.#writeElement(child, isKept || child.matches(PREFORMATTED))
      else if (!(child instanceof Text)) continue
      else if (isKept) this.#write(child.data)
      else this.#writeWords(child.data)
    }
  }

  #writeElement(element: Element, isKept: boolean): void {
    const tag = element.localName
    if (tag === 'br') this.#endLine()
    else if (tag === 'ul' || tag === 'ol') this.#writeList(element, isKept)
    else if (tag === 'li') this.#writeItem(element, isKept)
    else if (tag === 'td' || tag === 'th') this.#writeCell(element, isKept)
    else if (BLOCKS.has(tag)) this.#writeBlock(element, isKept)
    else this.writeAll(element, isKept)
    if (tag === 'a') this.#writeAddress(element)
  }

  #writeBlock(block: Element, isKept: boolean): void {
    this.#startLine()
    this.writeAll(block, isKept)
    this.#endLine()
  }

  /** Whoever answers the second point needs the numbers, too. */
  #writeList(list: Element, isKept: boolean): void {
    const outer = this.#number
    const isNumbered = list instanceof HTMLOListElement && list.matches(':not([type]), [type="1"]')
    this.#number = isNumbered ? list.start : Number.NaN
    this.#writeBlock(list, isKept)
    this.#number = outer
  }

  #writeItem(item: Element, isKept: boolean): void {
    this.#startLine()
    const [sign, indent] = [this.#sign, this.#indent]
    this.#sign = Number.isNaN(this.#number) ? '- ' : `${this.#number++}. `
    // Where lists stand in each other a hundred times, it would be longer than all the text.
    if (this.#indent.length < WIDEST_INDENT) this.#indent += ' '.repeat(this.#sign.length)
    this.writeAll(item, isKept)
    this.#indent = indent
    if (this.#sign) this.#sign = sign
    else this.#lineEnds = 1
  }

  /** The lines in a cell end before it does. */
  #writeCell(cell: Element, isKept: boolean): void {
    const [written, lineEnds, space] = [this.text.length, this.#lineEnds, this.#space]
    this.writeAll(cell, isKept)
    const isEmpty = this.text.length === written
    this.#lineEnds = isEmpty ? lineEnds : 0
    this.#space = isEmpty ? `${space}\t` : '\t'
  }

  #writeAddress(link: Element): void {
    const address = link.getAttribute('href') ?? ''
    if (parseWebUrl(address) && address !== link.textContent.trim()) this.#writeWords(` (${address})`)
  }

  #startLine(): void {
    const isAtStart = this.#lineEnds || this.#sign || this.#space.startsWith('\t')
    if (!isAtStart) this.#endLine()
  }

  #endLine(): void {
    if (this.#sign) return
    this.#lineEnds++
    this.#space = ''
  }

  #writeWords(text: string): void {
    for (const [index, word] of text.split(SPACES).entries()) {
      if (index && !this.#lineEnds && !this.#sign) this.#space ||= ' '
      if (word) this.#write(word)
    }
  }

  #write(text: string): void {
    const indent = this.#indent.slice(this.#sign.length) + this.#sign
    this.text += '\n'.repeat(Math.min(this.#lineEnds, 2)) + (this.#lineEnds ? indent : '') + this.#space + text
    this.#lineEnds = 0
    this.#space = ''
    this.#sign = ''
  }
}
