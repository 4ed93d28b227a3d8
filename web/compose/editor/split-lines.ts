import { type Command, type CommandProps, createChainableState, type Editor } from '@tiptap/core'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'

/**
 * Ends the selection at the end of a line. With Shift and Arrow Down, people select a line up to the start of the next
 * one, which must keep its format.
 */
export function endAtLine({ tr }: Pick<CommandProps, 'tr'>): true {
  const { $to, anchor, head, empty, ranges } = tr.selection
  if (empty || ranges.length > 1 || !$to.parent.isTextblock) return true
  const lineAbove = $to.parentOffset === 0 && Selection.findFrom(tr.doc.resolve($to.before()), -1)
  const isBelowBreak = $to.nodeBefore?.type.name === 'hardBreak'
  const end = lineAbove instanceof TextSelection ? lineAbove.head : isBelowBreak ? $to.pos - 1 : null
  if (end !== null) tr.setSelection(TextSelection.create(tr.doc, Math.min(anchor, end), Math.min(head, end)))
  return true
}

/** Returns the state with the lines that would be formatted as its selection. The toolbar shows their formatting. */
export function stateOfLines({ state }: Editor): EditorState {
  const { tr } = state
  endAtLine({ tr })
  return createChainableState({ state, transaction: tr })
}

/** Splits the selected lines of a paragraph into paragraphs, so that each becomes a list item. */
export const splitLines: Command = (props) => {
  endAtLine(props)
  if (!props.editor.isActive('listItem')) splitSelectedLines(props.tr)
  return true
}

/** Makes the selected lines of a paragraph one of their own, so that the other lines keep their formatting. */
export const separateLines: Command = (props) => {
  endAtLine(props)
  if (!props.editor.isActive('listItem')) splitSelectedLines(props.tr, true)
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
