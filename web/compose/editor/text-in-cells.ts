import { type Editor, Extension } from '@tiptap/core'
import type { Node as DocumentNode, ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, Selection, SelectionRange, TextSelection, type Transaction } from '@tiptap/pm/state'
import { cellAround, tableEditingKey } from '@tiptap/pm/tables'
import type { Mappable } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Text that is selected in several cells, as with the handles of a phone, or from a cell to the text above or below. Each
 * cell is a range of its own. Otherwise, ProseMirror would join the lines when the text is deleted or replaced. The rest
 * of the row would move to other columns, and the text below into the table. A table that is selected as a whole,
 * together with the text above or below it, is a single range.
 */
class CellTextSelection extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    const { doc } = $anchor
    const [$start, $end] = [$anchor.min($head), $anchor.max($head)]
    const [from, to] = [edgeOf($start, $end), edgeOf($end, $start)]
    const parts: { cell: number | undefined; start: number; end: number }[] = []
    doc.nodesBetween(from, to, ({ type, isTextblock, isLeaf, isInline, nodeSize }, position) => {
      if (type.name === 'table' && position >= from && position + nodeSize <= to) {
        parts.push({ cell: position, start: position, end: position + nodeSize })
        return false
      }
      if (isInline || !(isTextblock || isLeaf)) return true
      const border = isTextblock ? 1 : 0
      const start = Math.max(position + border, from)
      const end = Math.min(position + nodeSize - border, to)
      // The selection often ends at the start of the next cell or line, as after a triple click.
      if (parts.length > 0 && start === end) return true
      const cell = cellOf(doc.resolve(position))
      const part = parts.at(-1)
      if (part && part.cell === cell) part.end = end
      else parts.push({ cell, start, end })
      return true
    })
    this.ranges = parts.map(({ start, end }) => new SelectionRange(doc.resolve(start), doc.resolve(end)))
  }

  override get $to(): ResolvedPos {
    return this.ranges.at(-1)!.$to
  }

  /** Leaves the caret above a table that is deleted, instead of moving it to the text below. */
  override map(doc: DocumentNode, mapping: Mappable): Selection {
    const isTableDeleted = this.anchor < this.head && mapping.mapResult(this.head).deletedAcross
    return isTableDeleted ? Selection.near(doc.resolve(mapping.map(this.anchor))) : super.map(doc, mapping)
  }
}

export const TextInCells = Extension.create({
  name: 'textInCells',
  // Before the table, which would select the whole first line if the selection ends at the start of another one.
  priority: 200,
  addKeyboardShortcuts: () => ({ Enter: deleteWholeTable, 'Shift-Enter': deleteWholeTable }),
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction: selectCells,
      props: { handleTripleClick: selectLine, handleDOMEvents: { keydown: isBrowserKey } },
    }),
  ],
})

/** Deletes a table that is selected together with other text, because Tiptap can't replace it by a line break. */
function deleteWholeTable({ editor }: { editor: Editor }): boolean {
  const { selection } = editor.state
  const { $from, $to } = selection
  const isInText = $from.parent.inlineContent && $to.parent.inlineContent
  if (selection instanceof TextSelection && !isInText) editor.commands.deleteSelection()
  // The line break is still to be added.
  return false
}

/**
 * Selects the text of a line, also in a cell. The table would select the cell, from which no key leads to its end, and
 * ProseMirror the whole paragraph. Below an answer to a quoted line, that is the rest of the quote.
 */
function selectLine({ state: { doc, tr }, dispatch }: EditorView, position: number): boolean {
  const { parent, parentOffset } = doc.resolve(position)
  if (!parent.isTextblock) return false
  const text = parent.textBetween(0, parent.content.size, null, '\n')
  const before = text.slice(0, parentOffset).split('\n').at(-1)!
  const [after] = text.slice(parentOffset).split('\n')
  dispatch(tr.setSelection(TextSelection.create(doc, position - before.length, position + after!.length)))
  return true
}

/**
 * Leaves some keys to the browser. The table would only select its own cells if the selection begins outside of it, and
 * Arrow Right would lead from selected text to the next cell instead of its end.
 */
function isBrowserKey({ state: { selection } }: EditorView, { key, shiftKey }: KeyboardEvent): boolean {
  if (!(selection instanceof TextSelection) || !key.startsWith('Arrow')) return false
  const cell = cellOf(selection.$head)
  return shiftKey ? cellOf(selection.$anchor) !== cell : cell !== undefined && !selection.empty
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

/** Returns an end of a selection, or the edge of the table there if no text of it is left out. */
function edgeOf($end: ResolvedPos, $otherEnd: ResolvedPos): number {
  const isStart = $end.pos < $otherEnd.pos
  for (let depth = $end.depth; depth > 0; depth--) {
    const table = $end.node(depth)
    if (table.type.name !== 'table') continue
    const [before, after] = [$end.before(depth), $end.after(depth)]
    const isOtherOutside = isStart ? $otherEnd.pos > after : $otherEnd.pos < before
    // Empty rows may be a form, but the last cells of a list are often empty.
    const isInOuterRow = $end.index(depth) === (isStart ? 0 : table.childCount - 1)
    const [from, to] = isStart ? [before, $end.pos] : [$end.pos, after]
    const isComplete = !$end.doc.textBetween(from, to, '', '-').trim()
    if (isOtherOutside && isInOuterRow && isComplete) return isStart ? before : after
  }
  return $end.pos
}

function cellOf($position: ResolvedPos): number | undefined {
  return cellAround($position)?.pos
}
