import type { Command } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { type Node as DocumentNode, NodeRange } from '@tiptap/pm/model'
import {
  AllSelection,
  type EditorState,
  NodeSelection,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { findWrapping, liftTarget } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'

/** ProseMirror's types leave these out. */
type ViewWithSelection = EditorView & { domSel: { suppressChanges(): void } }
type ViewWithInput = EditorView & { input: { lastIOSEnter: number } }

/** Splits the selected lines of a paragraph into paragraphs, so that each becomes a list item. */
export const splitLines: Command = ({ tr, editor }) => {
  if (!editor.isActive('listItem')) splitSelectedLines(tr)
  return true
}

/** Makes the selected lines of a paragraph one of their own, so that the other lines keep their formatting. */
export const separateLines: Command = ({ tr, editor }) => {
  if (!editor.isActive('listItem')) splitSelectedLines(tr, true)
  return true
}

/** `keepTogether` only splits the selected lines from the others. */
export function splitSelectedLines(tr: Transaction, keepTogether = false): void {
  const { $from, $to, from, to } = tr.selection
  // A selected image has no line around it, and the lines above and below it aren't selected.
  const start = $from.parent.isTextblock ? $from.start() : from
  const end = $to.parent.isTextblock ? $to.end() : to
  const breaks: number[] = []
  tr.doc.nodesBetween(start, end, (node, position, parent) => {
    if (node.type.name === 'hardBreak' && parent?.type.name === 'paragraph') breaks.push(position)
  })
  const before = breaks.findLast((position) => position < from) ?? 0
  const after = breaks.find((position) => position >= to) ?? to
  const selected = breaks.filter((position) => position >= before && position <= after)
  const edges = selected.filter((position) => position === before || position === after)
  // In reverse order, so that the selection stays on its lines.
  for (const position of (keepTogether ? edges : selected).reverse())
    tr.split(position + 1).delete(position, position + 1)
}

/** Leaves out the empty line that the editor adds at the end, and adds again. Ctrl+A also selects it. */
export const skipLastLine: Command = ({ tr }) => {
  const { selection, doc } = tr
  const { from, to } = selection
  const end = doc.content.size - doc.lastChild!.nodeSize
  if (!isEmptyLine(doc.lastChild) || from >= end || to <= end) return true
  tr.delete(end, doc.content.size)
  if (selection instanceof TextSelection)
    tr.setSelection(TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(end)))
  return true
}

/** Puts the selected lines into a quote, or takes them out of it. Tiptap does nothing in a list, so quote all of it. */
export const toggleQuote: Command = ({ tr, editor }) => {
  const { blockquote } = editor.schema.nodes
  const { doc, selection } = tr
  // After Ctrl+A, a quote that is the whole text is only selected from outside.
  const isSingleBlock = selection instanceof AllSelection && doc.childCount === 1
  const $from = isSingleBlock ? doc.resolve(1) : selection.$from
  const $to = isSingleBlock ? doc.resolve(doc.content.size - 1) : selection.$to
  const quoted = $from.blockRange($to, ({ type }) => type === blockquote)
  if (quoted) {
    tr.lift(quoted, liftTarget(quoted)!)
    return true
  }
  for (let { depth } = $from.blockRange($to)!; depth >= 0; depth--) {
    const lines = new NodeRange($from, $to, depth)
    const wrapping = findWrapping(lines, blockquote!)
    // Rows of a table would be put into a new table.
    if (wrapping?.length !== 1) continue
    tr.wrap(lines, wrapping)
    return true
  }
  return false
}

/** Makes an empty line below other content of a list item the next item. Tiptap would end the list. */
export const startNextItem: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const isBelowContent = $from.node(-1)?.type.name === 'listItem' && $from.index(-1) > 0
  if (!empty || !isBelowContent || $from.parent.childCount > 0) return false
  tr.split($from.before()).scrollIntoView()
  return true
}

/** Puts the caret at the start of the first line, or at the end of the last one if `direction` is -1. */
export function moveToEdge(direction: 1 | -1): Command {
  return ({ tr }) => {
    const edge = tr.doc.resolve(direction === 1 ? 0 : tr.doc.content.size)
    tr.setSelection(Selection.findFrom(edge, direction, true)!).scrollIntoView()
    return true
  }
}

/** Ends a quote above an empty line, to answer between its lines. Tiptap would first only divide it above the line. */
export const answerQuote: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const { parent, parentOffset, pos } = $from
  const isInQuote = $from.node(-1)?.type.name === 'blockquote'
  if (!empty || !isInQuote || parentOffset > 0 || !startsWithEmptyLine(parent)) return false
  // Pasted lines are a single paragraph with line breaks. The rest of them stays in the quote.
  if (parent.childCount > 0)
    tr.delete(pos, pos + 1)
      .split(pos)
      .setSelection(TextSelection.create(tr.doc, pos))
  const line = tr.selection.$from.blockRange()!
  tr.lift(line, liftTarget(line)!).scrollIntoView()
  return true
}

/** Joins a quoted line with the one above. Tiptap would take it out of the quote, or divide the quote there. */
export const joinQuotedLine: Command = ({ tr, commands }) => {
  const { $from, empty } = tr.selection
  const isBelowOthers = $from.node(-1)?.type.name === 'blockquote' && $from.index(-1) > 0
  if (!empty || !isBelowOthers || $from.parentOffset > 0) return false
  return commands.joinTextblockBackward() || commands.joinBackward()
}

/**
 * Joins the line below with one that contains text. Tiptap would make it another item of the list above, or another line
 * of the quote.
 */
export const joinLineBelow: Command = ({ tr, commands }) =>
  tr.selection.$from.parent.childCount > 0 && commands.joinTextblockForward()

/**
 * Moves an item with an image, a list or further lines below its text into the item above. Tiptap would move all of it
 * out of the list, which people don't expect who correct an Enter.
 */
export const joinItemAbove: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  const item = $from.node(-1)
  if (!empty || item?.type.name !== 'listItem' || item.childCount < 2) return false
  const isAtStart = $from.parentOffset === 0 && $from.index(-1) === 0
  if (!isAtStart || $from.index(-2) === 0) return false
  tr.join($from.before(-1)).scrollIntoView()
  return true
}

/**
 * Inserts an empty line below what is about to be inserted at the end of a line, unless there is one. Otherwise, the
 * user would continue in the signature.
 */
export function ensureLineBelow(tr: Transaction, position: number): true {
  const $position = tr.doc.resolve(position)
  const { parent, parentOffset } = $position
  if (!parent.isTextblock || parentOffset < parent.content.size) return true
  const below = tr.doc.resolve($position.after()).nodeAfter
  if (below && !startsWithEmptyLine(below)) tr.insert($position.after(), parent.type.schema.nodes.paragraph!.create())
  return true
}

/** Puts the caret below an image or table that was just inserted. Returns the position there. */
export function continueBelow(tr: Transaction): number {
  let below = 0
  tr.mapping.maps.at(-1)?.forEach((_from, _to, _start, end) => {
    below = end
  })
  // Without a paragraph after it, an image would be selected, and replaced by the next keystroke.
  if (!tr.doc.resolve(below).nodeAfter) tr.insert(below, tr.doc.type.schema.nodes.paragraph!.create())
  tr.setSelection(Selection.near(tr.doc.resolve(below)))
  return below
}

/**
 * Continues in a line below a selected image, so that what people type or paste doesn't replace it. An arrow key or one
 * Backspace too many selects the image above the caret, which people who go on writing don't notice. If they have
 * clicked between two images, the line is there.
 */
export function leaveImage(view: EditorView): boolean {
  if (!isAtImage(view)) return false
  const { selection, tr } = view.state
  view.dispatch(continueAt(tr, selection.to))
  return true
}

/**
 * Selects the image next to the caret when Backspace or Delete is pressed at the edge of a line with text. ProseMirror
 * would delete the image, which people who want to join two lines don't expect.
 */
export function selectNextImage(view: EditorView, { key }: KeyboardEvent): boolean {
  const { doc, selection, tr } = view.state
  const { $from, empty } = selection
  const isForward = key === 'Delete'
  const isDeletion = isForward || key === 'Backspace'
  const edge = isForward ? $from.parent.content.size : 0
  if (!isDeletion || !empty || !$from.parent.childCount || $from.parentOffset !== edge || !$from.depth) return false
  const $edge = doc.resolve(isForward ? $from.after() : $from.before())
  const image = isForward ? $edge.nodeAfter : $edge.nodeBefore
  if (image?.type.name !== 'inlineImage') return false
  const start = isForward ? $edge.pos : $edge.pos - image.nodeSize
  view.dispatch(tr.setSelection(NodeSelection.create(doc, start)).scrollIntoView())
  return true
}

/** Prepares for text that phone keyboards and accents compose, which doesn't cause `handleTextInput`. */
export function startComposition(view: EditorView): void {
  leaveImage(view)
  const { empty, $from: $start, $to } = view.state.selection
  const isInLink = $start.marksAcross($to)?.some(({ type }) => type.name === 'link')
  // Chromium often repeats the first letter of a word that replaces text, except within a link. Firefox would lose a word
  // that replaces the whole text.
  if (!empty && !isInLink) view.dispatch(view.state.tr.deleteSelection())
  const { selection, storedMarks, tr } = view.state
  const { $from } = selection
  const isAtStart = $from.parent.isTextblock && $from.parentOffset === 0
  // ProseMirror then adds an element before the caret. Without it, Chromium often repeats the first letter below an image.
  if (isAtStart && Selection.findFrom(tr.doc.resolve($from.before()), -1) instanceof NodeSelection)
    view.dispatch(tr.setStoredMarks(storedMarks ?? $from.marks()))
}

/**
 * Keeps an image selected that was tapped while a word was being composed. Android completes the word after the tap, and
 * Chromium then moves the selection to the text below the image.
 */
export function endComposition(view: EditorView): void {
  if (isAtImage(view)) (view as ViewWithSelection).domSel.suppressChanges()
}

/**
 * Leaves an empty line with the caret where a selected image was deleted, cut or removed. Otherwise, people would go on
 * writing in the next line, which can be their signature.
 */
export function keepLineOfImage(
  transactions: readonly Transaction[],
  { selection }: EditorState,
  { tr }: EditorState,
): Transaction | null {
  const wasSelected = selection instanceof NodeSelection && selection.node.type.name === 'inlineImage'
  const isOtherChange = transactions.some(
    (each) => each.getMeta('history$') || each.getMeta('preventUpdate') || each.getMeta('uiEvent') === 'drop',
  )
  if (!wasSelected || isOtherChange) return null
  let place = selection.from
  let isRemoved = false
  for (const { mapping } of transactions) {
    const { pos, deletedAfter } = mapping.mapResult(place)
    place = pos
    isRemoved ||= deletedAfter
  }
  return isRemoved ? continueAt(tr, place) : null
}

export function typeBelowImage(view: EditorView, text: string): boolean {
  if (!leaveImage(view)) return false
  view.dispatch(view.state.tr.insertText(text).scrollIntoView())
  return true
}

/**
 * Handles Backspace like the key, unless it deletes a single character. Android's keyboards often send no key but only
 * this event. Chromium would then delete an image without selecting it first or the last letter above a selected one,
 * lose the images of a list item that joins the one above, and change the text size of joined lines.
 */
export function deleteBackward(view: EditorView, event: InputEvent): boolean {
  const { empty, $from } = view.state.selection
  const isCharacter = empty && $from.parent.isTextblock && $from.parentOffset > 0
  if (event.inputType !== 'deleteContentBackward' || !event.cancelable || isCharacter) return false
  event.preventDefault()
  return pressKey(view, new KeyboardEvent('keydown', { key: 'Backspace' }))
}

/**
 * Pastes several lines at once, which the keyboards of phones insert from their clipboard. Chromium would put the caret
 * into the last line, one letter before its end for each line break.
 */
export function insertLines(view: EditorView, event: InputEvent): boolean {
  // A single line break is the Enter key.
  if (!isInsertion(event) || !/.\n|\n./s.test(event.data)) return false
  event.preventDefault()
  return view.pasteText(event.data)
}

/**
 * Replaces several lines with text that the keyboards of phones don't compose, such as a digit. Chromium would add cells
 * to a table, or put the text into a new table.
 */
export function replaceLines(view: EditorView, event: InputEvent): boolean {
  const { $from, $to } = view.state.selection
  const isInLine = $from.parent.isTextblock && $from.sameParent($to)
  if (!isInsertion(event) || isInLine) return false
  event.preventDefault()
  leaveImage(view)
  view.dispatch(view.state.tr.insertText(event.data).scrollIntoView())
  return true
}

function isInsertion(event: InputEvent): event is InputEvent & { data: string } {
  return event.inputType === 'insertText' && !!event.data && event.cancelable
}

/**
 * Handles Enter like on computers. ProseMirror leaves the key to Chromium on Android, which would ignore it while several
 * lines are selected, never end a quote, and move the rest of a list item below its other lines.
 */
export function pressEnter(view: EditorView, event: KeyboardEvent): boolean {
  // On iPhones, ProseMirror handles the key itself soon after.
  const isHandled = (view as ViewWithInput).input.lastIOSEnter > 0
  return event.key === 'Enter' && !isHandled && pressKey(view, event)
}

function pressKey(view: EditorView, event: KeyboardEvent): boolean {
  return view.someProp('handleKeyDown', (handle) => handle(view, event)) === true
}

/** Whether an image or a horizontal line is selected, or the caret is between two of them. */
function isAtImage({ state: { selection } }: EditorView): boolean {
  const isSelected = selection instanceof NodeSelection && selection.node.isBlock && selection.node.isLeaf
  return isSelected || selection instanceof GapCursor
}

/**
 * Puts the caret into the empty line at a position between blocks, or adds one there. It gets the font, size and color of
 * the text above.
 */
function continueAt(tr: Transaction, position: number): Transaction {
  const { nodeBefore, nodeAfter } = tr.doc.resolve(position)
  let line = position
  if (!startsWithEmptyLine(nodeAfter)) {
    if (isEmptyLine(nodeBefore)) line -= nodeBefore!.nodeSize
    else tr.insert(position, tr.doc.type.schema.nodes.paragraph!.create())
  }
  const above = Selection.findFrom(tr.doc.resolve(line), -1, true)
  const style = above?.$head.marks().filter(({ type }) => type.name === 'textStyle') ?? []
  return tr
    .setSelection(TextSelection.create(tr.doc, line + 1))
    .setStoredMarks(style)
    .scrollIntoView()
}

function isEmptyLine(node: DocumentNode | null): boolean {
  return node?.isTextblock === true && node.childCount === 0
}

/** Whether people can write here without changing a line. A quote that was divided starts with a line break. */
function startsWithEmptyLine(node: DocumentNode | null): boolean {
  return isEmptyLine(node) || (node?.isTextblock === true && node.firstChild?.type.name === 'hardBreak')
}
