import type { Command, Extensions } from '@tiptap/core'
import { Table, TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import { type Node as DocumentNode, Fragment, Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { CellSelection, handlePaste, selectedRect } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { richColor } from '../../../shared/lib/rich-text.ts'
import { isLight } from './text-style.ts'

/** Mail programs have no style sheet for tables, so the style is set on each cell. */
export const LAYOUT_CELL_STYLE = 'padding: 8px; vertical-align: top'
export const CELL_STYLE = `border: 1px solid #78909c; ${LAYOUT_CELL_STYLE}`
const TABLE_STYLE = 'border-collapse: collapse'
/** The style of tables that were made here. Tiptap sets their width to that of their columns. */
const OWN_STYLE = /^border-collapse: collapse; (min-)?width: \d+px$/

/** Cells of signatures keep their style. New ones get lines. */
const cellAttributes = {
  style: {
    default: CELL_STYLE,
    parseHTML: styleOf,
    // The text color of the editor is light. The attribute isn't part of the message.
    renderHTML: ({ style }: { style: string }) => ({ style, 'data-light': hasLightBackground(style) ? '' : null }),
  },
}

/** Tables, with their rows and cells. */
export const tableExtensions: Extensions = [
  Table.extend({
    // Otherwise, Backspace at the beginning of the text below would select all cells, and the next letter replace them.
    selectable: false,
    addAttributes: () => ({
      // In Hebrew and Arabic tables, the first column is on the right.
      dir: { default: null, parseHTML: ({ dir }: HTMLElement) => (dir === 'rtl' ? dir : null) },
      style: {
        default: null,
        parseHTML: (table: HTMLElement) => (OWN_STYLE.test(styleOf(table)) ? null : styleOf(table) || null),
      },
    }),
  }).configure({ resizable: true, cellMinWidth: 40, HTMLAttributes: { style: TABLE_STYLE } }),
  TableRow,
  TableCell.extend({
    addAttributes() {
      return { ...this.parent?.(), ...cellAttributes }
    },
  }),
  TableHeader.extend({
    addAttributes() {
      return { ...this.parent?.(), ...cellAttributes }
    },
  }),
]

/**
 * Makes a table of cells that were copied without the rest of theirs. A single one is copied for its text, also if it is
 * dragged. Other tables are complete, also if only the text in their cells was selected, so that nothing else gets into
 * them.
 */
export function completeCells(slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  const { firstChild: row, lastChild, childCount } = content
  if (row?.type.name !== 'tableRow') {
    const isTextOfCell = childCount === 1 && row?.childCount === 1 && row.firstChild?.childCount === 1
    const isTable = (block: DocumentNode | null) => !isTextOfCell && block?.type.name === 'table'
    return new Slice(content, isTable(row) ? 0 : openStart, isTable(lastChild) ? 0 : openEnd)
  }
  if (childCount === 1 && row.childCount === 1) return Slice.maxOpen(row.child(0).content)
  return new Slice(Fragment.from(row.type.schema.nodes.table!.create(null, slice.content)), 0, 0)
}

/**
 * Pastes cells over those of a table, or text into the selected ones, and continues in the last one. ProseMirror selects
 * them instead, so the next keystroke would replace them all.
 */
export function pasteCells(view: EditorView, event: ClipboardEvent, slice: Slice): boolean {
  const isTable = slice.content.lastChild?.type.name === 'table'
  if (isTable && view.state.selection instanceof CellSelection && pasteOverSelection(view, slice)) return true
  if (!handlePaste(view, event, slice)) return false
  const { doc, selection, tr } = view.state
  view.dispatch(tr.setSelection(Selection.near(doc.resolve(selection.to), -1)))
  return true
}

/**
 * Replaces the table if all of it is selected. Otherwise, the cells are to be pasted from the first selected one on.
 * ProseMirror would leave out rows that don't fit into the selection, or repeat the first ones to fill it.
 */
function pasteOverSelection(view: EditorView, slice: Slice): boolean {
  const { doc, tr } = view.state
  const { table, tableStart, map, top, left, bottom, right } = selectedRect(view.state)
  const isWhole = bottom - top === map.height && right - left === map.width
  if (isWhole) {
    const start = tableStart - 1
    tr.replaceWith(start, start + table.nodeSize, slice.content)
    tr.setSelection(Selection.near(tr.doc.resolve(start + slice.content.size), -1))
  } else tr.setSelection(Selection.near(doc.resolve(tableStart + map.map[top * map.width + left]! + 1)))
  view.dispatch(tr.scrollIntoView())
  return isWhole
}

/**
 * Puts the caret into the first cell of a row or column that was just added, or beside one that was removed. Otherwise,
 * a name that people type next would be added to the one beside it, or replace all cells that are selected then.
 */
export const continueInTable: Command = ({ tr }) => {
  let added: number | undefined
  for (const [index, map] of tr.mapping.maps.entries())
    map.forEach((oldStart, oldEnd, start) => {
      if (oldStart === oldEnd) added ??= tr.mapping.slice(index + 1).map(start)
    })
  tr.setSelection(Selection.near(tr.doc.resolve(added ?? tr.selection.from)))
  return true
}

function styleOf(element: HTMLElement): string {
  return element.getAttribute('style') ?? ''
}

function hasLightBackground(style: string): boolean {
  const background = richColor(/background-color: ([^;]+)/.exec(style)?.[1])
  return background !== undefined && isLight(background)
}
