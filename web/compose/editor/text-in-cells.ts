import { Extension } from '@tiptap/core'
import type { ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, SelectionRange, TextSelection, type Transaction } from '@tiptap/pm/state'
import { cellAround, tableEditingKey } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Text that is selected in several cells, as with the handles of a phone, or from a cell to the text above or below. Each
 * cell is a range of its own. Otherwise, ProseMirror would join the lines when the text is deleted or replaced. The rest
 * of the row would move to other columns, and the text below into the table.
 */
class CellTextSelection extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    const { doc } = $anchor
    const [from, to] = [$anchor.min($head).pos, $anchor.max($head).pos]
    const parts: { cell: number | undefined; start: number; end: number }[] = []
    doc.nodesBetween(from, to, ({ isTextblock, isLeaf, isInline, nodeSize }, position) => {
      if (isInline || !(isTextblock || isLeaf)) return
      const border = isTextblock ? 1 : 0
      const end = Math.min(position + nodeSize - border, to)
      const cell = cellOf(doc.resolve(position))
      const part = parts.at(-1)
      if (part && part.cell === cell) part.end = end
      else parts.push({ cell, start: Math.max(position + border, from), end })
    })
    // The selection often ends at the start of the next cell or line, as after a triple click.
    if (parts.length > 1 && parts.at(-1)!.start === to) parts.pop()
    this.ranges = parts.map(({ start, end }) => new SelectionRange(doc.resolve(start), doc.resolve(end)))
  }

  override get $to(): ResolvedPos {
    return this.ranges.at(-1)!.$to
  }
}

export const TextInCells = Extension.create({
  name: 'textInCells',
  // Before the table, which would select the whole first line if the selection ends at the start of another one.
  priority: 200,
  addProseMirrorPlugins: () => [
    new Plugin({ appendTransaction: selectCells, props: { handleDOMEvents: { keydown: extendSelection } } }),
  ],
})

/**
 * Leaves it to the browser to extend a selection that begins outside of the table. The table would select only its own
 * cells instead.
 */
function extendSelection({ state: { selection } }: EditorView, { key, shiftKey }: KeyboardEvent): boolean {
  const isAcrossCells = selection instanceof TextSelection && cellOf(selection.$from) !== cellOf(selection.$to)
  return isAcrossCells && shiftKey && key.startsWith('Arrow')
}

/** Replaces each such selection, also after text was formatted or a change was undone. */
function selectCells(_: readonly Transaction[], _before: EditorState, state: EditorState): Transaction | null {
  const { selection, tr } = state
  if (!(selection instanceof TextSelection) || selection instanceof CellTextSelection) return null
  // With a mouse, people select whole cells.
  const isSelectingCells = typeof tableEditingKey.getState(state) === 'number'
  if (isSelectingCells || cellOf(selection.$from) === cellOf(selection.$to)) return null
  const { $anchor, $head } = selection
  const texts = new CellTextSelection($anchor, $head)
  if (texts.ranges.length > 1) return tr.setSelection(texts)
  const [start, end] = [texts.from, texts.to]
  const isForward = $anchor.pos < $head.pos
  return tr.setSelection(TextSelection.create(state.doc, isForward ? start : end, isForward ? end : start))
}

function cellOf($position: ResolvedPos): number | undefined {
  return cellAround($position)?.pos
}
