import { Extension } from '@tiptap/core'
import { Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import { cellAround, tableEditing } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

const table = tableEditing()

/**
 * Arrow Up and Arrow Down keep the caret at the same distance from the edge of the column. The table would put it at the
 * start of the next cell, where people who correct one mark after the other would insert their digits.
 */
export const ColumnKeys = Extension.create({
  name: 'columnKeys',
  // Before the table.
  priority: 200,
  addProseMirrorPlugins: () => [new Plugin({ props: { handleKeyDown: moveInColumn } })],
})

function moveInColumn(view: EditorView, event: KeyboardEvent): boolean {
  const { selection } = view.state
  const isUp = event.key === 'ArrowUp'
  const isMove = (isUp || event.key === 'ArrowDown') && !event.shiftKey && selection instanceof TextSelection
  const start = isMove && cellAround(selection.$head)
  if (!start) return false
  const { left } = view.coordsAtPos(selection.head)
  if (!table.props.handleKeyDown?.call(table, view, event)) return false
  const { doc, selection: next, tr } = view.state
  const cell = cellAround(next.$head)
  // Above a table at the beginning is no line yet. From the start of its first cell, the next key adds one.
  if (cell?.pos === start.pos) return true
  const $line =
    isUp && cell ? Selection.near(doc.resolve(cell.pos + cell.nodeAfter!.nodeSize - 1), -1).$head : next.$head
  const { top, bottom } = view.coordsAtPos($line.pos)
  const target = view.posAtCoords({ left, top: (top + bottom) / 2 })
  const $target = doc.resolve(target?.pos ?? 0)
  if ($target.parent.isTextblock && $target.sameParent($line))
    view.dispatch(tr.setSelection(new TextSelection($target)))
  return true
}
