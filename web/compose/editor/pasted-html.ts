import { RICH_ATTRIBUTE_NAMES, RICH_TAGS } from '../../../shared/lib/rich-text.ts'
import { sanitizeToFragment } from '../../safe-html/html-sanitizer.ts'
import { isInvisible } from '../../safe-html/message-styles.ts'
import { isLayoutTable } from '../../safe-html/message-tables.ts'
import type { ComposerAttachment } from '../composer-draft.ts'
import { htmlOf, keepAllowed } from '../composer-html.ts'
import { moveStylesToText } from './block-styles.ts'
import { copiedHtml } from './copy-marker.ts'
import { unwrapImages } from './editor-content.ts'
import { isCopiedHere } from './is-copied-here.ts'
import { joinLines, markLines, replaceTag } from './join-lines.ts'
import { repairLists } from './lists.ts'
import { FORMULA_TAGS, replaceFormulas } from './pasted-formulas.ts'
import { BLOCKS, keepLines, makeEmptyLines, SEPARATE } from './pasted-lines.ts'
import { applyClasses, convertStyles, removeLinkStyles } from './pasted-styles.ts'
import { separateWords } from './separate-words.ts'
import { CELL_STYLE, LAYOUT_CELL_STYLE } from './tables.ts'
import { makeWordLists } from './word-lists.ts'

const TAGS = [...RICH_TAGS, ...BLOCKS, ...FORMULA_TAGS, 'comment', 'font', 'style', 'sub', 'sup', 'strike', 'del']
const ATTRIBUTES = [...RICH_ATTRIBUTE_NAMES, 'align', 'bgcolor', 'border', 'class', 'color', 'value']
const CELLS = 'td, th'
/** Safari leaves out the `table` element if the selection starts in the first cell and ends after the table. */
const ROWS_WITHOUT_TABLE = /^(?:\s*<meta\b[^<>]*>)*\s*<(?:tbody|thead|tr|td|th)\b/i
/** LibreOffice Calc and Word also copy the comments on cells and texts. */
const COMMENTS = 'comment, [style*="mso-element:comment" i], .MsoCommentReference, .msocomanchor'
const EMOJI = /^\p{RGI_Emoji}+$/v
/** Tiptap would join the lines of the last ones. */
const RENAMED_TAGS = { h1: 'h2', 'h4, h5, h6': 'h3', 'strike, del': 's', 'center, dt, main, nav': 'div' }

/**
 * Prepares HTML that was copied from another program for the editor. `plain` is the plain text on the clipboard. Images
 * are kept if they belong to the message. Signatures use tables for their layout, so these get no lines.
 */
export function pastedHtml(
  html: string,
  plain: string,
  images: readonly ComposerAttachment[],
  isSignature = false,
): string {
  if (isCopiedHere(html)) return copiedHtml(html, images)
  const complete = ROWS_WITHOUT_TABLE.test(html) ? `<table>${html}</table>` : html
  const fragment = sanitizeToFragment(complete, TAGS, ATTRIBUTES)
  restoreSpaces(fragment)
  applyClasses(fragment)
  removeHidden(fragment)
  separateWords(fragment, plain)
  replaceEmojiImages(fragment)
  replaceFormulas(fragment)
  replaceSingleCell(fragment)
  keepLines(fragment, plain)
  makeWordLists(fragment)
  repairLists(fragment)
  convertStyles(fragment)
  if (!isSignature) removeLinkStyles(fragment)
  const layoutCells = new Set(Array.from(fragment.querySelectorAll('table')).flatMap(cellsWithoutLines))
  const lastLines = markLines(fragment)
  // Received messages show their images in this width.
  for (const image of fragment.querySelectorAll('img'))
    if (image.style.width.endsWith('px')) image.width = Number.parseInt(image.style.width, 10)
  keepAllowed(fragment, images)
  for (const cell of fragment.querySelectorAll<HTMLElement>(CELLS)) {
    const hasLines = !isSignature && !layoutCells.has(cell)
    // The sender's padding is for a table without lines. Here, the text would touch them, or be at different heights.
    if (hasLines) cell.style.padding = ''
    cell.setAttribute('style', `${hasLines ? CELL_STYLE : LAYOUT_CELL_STYLE}; ${cell.getAttribute('style') ?? ''}`)
  }
  moveStylesToText(fragment)
  for (const table of fragment.querySelectorAll('table')) table.removeAttribute('style')
  unwrapImages(fragment)
  makeEmptyLines(fragment)
  joinLines(fragment, lastLines)
  for (const [selector, tag] of Object.entries(RENAMED_TAGS))
    for (const element of fragment.querySelectorAll<HTMLElement>(selector)) replaceTag(element, tag)
  return htmlOf(fragment)
}

/** Safari replaces ordinary spaces next to links and bold words with non-breaking ones. */
function restoreSpaces(fragment: DocumentFragment): void {
  for (const space of fragment.querySelectorAll('.Apple-converted-space'))
    if (space.textContent === '\u00a0') space.replaceWith(' ')
}

/** Comments and the hidden rows of a table aren't meant for the recipient. */
function removeHidden(fragment: DocumentFragment): void {
  for (const comment of fragment.querySelectorAll(COMMENTS)) comment.remove()
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]'))
    if (isInvisible(element.style)) element.remove()
}

/** WhatsApp, Gmail and Teams show emojis as images, which would be omitted. */
function replaceEmojiImages(fragment: DocumentFragment): void {
  for (const image of fragment.querySelectorAll('img')) if (EMOJI.test(image.alt)) image.replaceWith(image.alt)
}

/** A single cell is copied for its text. */
function replaceSingleCell(fragment: DocumentFragment): void {
  const [cell, ...others] = fragment.querySelectorAll(CELLS)
  const table = cell?.closest('table')
  if (table && !others.length && fragment.textContent.trim() === cell!.textContent.trim())
    table.replaceWith(...cell!.childNodes)
}

/**
 * Newsletters use tables to arrange their paragraphs and images. Returns the cells of such a table, unless it has borders.
 * The cells of spreadsheets contain no blocks.
 */
function cellsWithoutLines(table: HTMLTableElement): Element[] {
  const cells = Array.from(table.rows).flatMap((row) => Array.from(row.cells))
  const isLayout = cells.length === 1 || (isLayoutTable(table) && table.querySelector(SEPARATE) !== null)
  const hasBorder =
    table.matches('[border]:not([border="0"])') ||
    cells.some(({ style }) => style.borderStyle.replaceAll('none', '').trim())
  return isLayout && !hasBorder ? cells : []
}
