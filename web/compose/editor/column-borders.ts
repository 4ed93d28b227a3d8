import { Extension } from '@tiptap/core'
import { Plugin, Selection } from '@tiptap/pm/state'
import { CellSelection, columnResizingPluginKey } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { isUnsteadyClick } from '../../ui/page/unsteady-clicks.ts'

/** Dragging a border no further than this is a click. */
const CLICK_PX = 3

/**
 * A click near the border of a column puts the caret there, and only dragging it changes the width. The table would
 * ignore the click, and the next words would appear where the caret was before. Numbers are often right at the border.
 */
export const ColumnBorders = Extension.create({
  name: 'columnBorders',
  // Before the table.
  priority: 200,
  addProseMirrorPlugins() {
    let press: MouseEvent | undefined
    const mousedown = (view: EditorView, event: MouseEvent) => {
      press = event
      const isAtBorder = (columnResizingPluginKey.getState(view.state)?.activeHandle ?? -1) >= 0
      if (isAtBorder) placeCaret(view, event)
    }
    const mouseup = (view: EditorView, event: MouseEvent) => {
      keepWidth(view, event)
      const isTripleClick = event.detail > 2
      const selectsCells = view.state.selection instanceof CellSelection && !isTripleClick && !event.shiftKey
      // A shaking hand reaches the next cell during the click, and the next letter would replace the text of both.
      if (press && selectsCells && isUnsteadyClick(press, event)) placeCaret(view, press)
    }
    return [new Plugin({ props: { handleDOMEvents: { mousedown, mouseup } } })]
  },
})

function placeCaret(view: EditorView, { button, clientX, clientY }: MouseEvent): void {
  const target = button === 0 && view.posAtCoords({ left: clientX, top: clientY })
  if (!target) return
  // Below the text of a cell, the position can be the one after the cell.
  const bias = target.pos > target.inside + 1 ? -1 : 1
  view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(target.pos), bias)))
  view.focus()
}

function keepWidth(view: EditorView, { clientX }: MouseEvent): void {
  const { dragging } = columnResizingPluginKey.getState(view.state) ?? {}
  if (dragging && Math.abs(clientX - dragging.startX) <= CLICK_PX)
    view.dispatch(view.state.tr.setMeta(columnResizingPluginKey, { setDragging: null }))
}
