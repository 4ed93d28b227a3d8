import { Extension } from '@tiptap/core'
import { Plugin, Selection } from '@tiptap/pm/state'
import { CellSelection, cellAround } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Shift with an arrow key selects nothing beyond the last cell of a table in this direction. Browsers would continue in
 * another row, and the name that people type over the selected one would end up there.
 */
export const RowEnds = Extension.create({
  name: 'rowEnds',
  // The table selects the next cell first, if there is one.
  priority: 50,
  addProseMirrorPlugins: () => [new Plugin({ props: { handleKeyDown: stopAtEnd } })],
})

function stopAtEnd(view: EditorView, { key, shiftKey }: KeyboardEvent): boolean {
  const { selection } = view.state
  if (!shiftKey || !key.startsWith('Arrow')) return false
  if (selection instanceof CellSelection) return true
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return false
  const isLeft = key === 'ArrowLeft'
  return view.endOfTextblock(isLeft ? 'left' : 'right') && isAtCellEdge(selection, isLeft)
}

/** Whether all of the selected text is in one cell, and ends at the edge of that cell. */
function isAtCellEdge({ $anchor, $head }: Selection, isLeft: boolean): boolean {
  const cell = cellAround($head)
  if (!cell || cellAround($anchor)?.pos !== cell.pos) return false
  const { parentOffset, parent } = $head
  // In Arabic and Hebrew, a text starts at the right.
  const isStart = parentOffset === 0 && (isLeft || parent.content.size > 0)
  const edge = cell.pos + (isStart ? 1 : cell.nodeAfter!.nodeSize - 1)
  return Selection.near(cell.doc.resolve(edge), isStart ? 1 : -1).head === $head.pos
}
