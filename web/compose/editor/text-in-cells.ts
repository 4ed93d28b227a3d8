import type { ResolvedPos } from '@tiptap/pm/model'
import { SelectionRange, TextSelection } from '@tiptap/pm/state'
import { cellAround, tableEditingKey } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Text that is selected in several cells, as with the handles of a phone, or from a cell to the text below. Each line is
 * a range of its own. Otherwise, ProseMirror would join the lines when the text is deleted or replaced. The rest of the
 * row would move to other columns, and the text below into the table.
 */
class TextInCells extends TextSelection {
  override readonly ranges: readonly SelectionRange[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos) {
    super($anchor, $head)
    const { doc } = $anchor
    const [$from, $to] = [$anchor.min($head), $anchor.max($head)]
    const ranges: SelectionRange[] = []
    doc.nodesBetween($from.pos, $to.pos, ({ isTextblock, content }, position) => {
      const [start, end] = [position + 1, position + 1 + content.size]
      if (!isTextblock) return
      ranges.push(
        new SelectionRange(start < $from.pos ? $from : doc.resolve(start), end > $to.pos ? $to : doc.resolve(end)),
      )
    })
    this.ranges = ranges
  }

  override get $to(): ResolvedPos {
    return this.ranges.at(-1)!.$to
  }
}

/** Creates the selection for one that was made in the page. With a mouse, people select whole cells. */
export function selectTextInCells(view: EditorView, $anchor: ResolvedPos, $head: ResolvedPos): TextSelection | null {
  const isSelectingCells = typeof tableEditingKey.getState(view.state) === 'number'
  if (isSelectingCells || !$anchor.parent.isTextblock || !$head.parent.isTextblock) return null
  const cell = cellAround($anchor.min($head))
  return cell && cell.pos !== cellAround($anchor.max($head))?.pos ? new TextInCells($anchor, $head) : null
}
