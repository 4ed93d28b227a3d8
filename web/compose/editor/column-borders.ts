import { Extension } from '@tiptap/core'
import { Plugin, Selection } from '@tiptap/pm/state'
import { columnResizingPluginKey } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

/** A shaking hand moves the mouse this far during a click. */
const CLICK_PX = 3

/**
 * A click near the border of a column puts the caret there, and only dragging it changes the width. The table would
 * ignore the click, and the next words would appear where the caret was before. Numbers are often right at the border.
 */
export const ColumnBorders = Extension.create({
  name: 'columnBorders',
  // Before the table.
  priority: 200,
  addProseMirrorPlugins: () => [
    new Plugin({ props: { handleDOMEvents: { mousedown: placeCaret, mouseup: keepWidth } } }),
  ],
})

function placeCaret(view: EditorView, { button, clientX, clientY }: MouseEvent): boolean {
  const isAtBorder = (columnResizingPluginKey.getState(view.state)?.activeHandle ?? -1) >= 0
  const target = isAtBorder && button === 0 && view.posAtCoords({ left: clientX, top: clientY })
  if (!target) return false
  view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(target.pos))))
  view.focus()
  return false
}

function keepWidth(view: EditorView, { clientX }: MouseEvent): boolean {
  const { dragging } = columnResizingPluginKey.getState(view.state) ?? {}
  if (dragging && Math.abs(clientX - dragging.startX) <= CLICK_PX)
    view.dispatch(view.state.tr.setMeta(columnResizingPluginKey, { setDragging: null }))
  return false
}
