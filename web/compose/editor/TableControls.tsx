/*
 * Offers the table tools of the message editor: a menu that changes the table at the selection,
 * and a small form that inserts a new one. Both send their change as one command chain that passes
 * through `asUndoStep`, so a single undo takes back just that change. The menu also runs its
 * commands as a trial to find out which options can be chosen. The form keeps its sizes as text
 * and unlocks its button only while both are valid.
 */
import type { ChainedCommands } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { useEditorState } from '@tiptap/react'
import { type KeyboardEvent, useState } from 'react'
import { ensureLineBelow } from './empty-lines.ts'
import { FormatMenu } from './FormatMenu.tsx'
import { leaveImage } from './image-lines.ts'
import type { MessageEditor } from './message-editor.ts'
import { continueInTable } from './tables.ts'

interface TableControlsProps {
  editor: MessageEditor
  disabled: boolean
}

const MAX_TABLE_SIZE = 10

type Command = (chain: ChainedCommands) => ChainedCommands

/**
 * A label is also the value of its menu option, so two actions must not share one. The order
 * matters only within the menu, where `enabled` is matched by index.
 */
const TABLE_ACTIONS: [string, Command][] = [
  ['Row above', (chain) => chain.addRowBefore().command(continueInTable)],
  ['Row below', (chain) => chain.addRowAfter().command(continueInTable)],
  ['Column before', (chain) => chain.addColumnBefore().command(continueInTable)],
  ['Column after', (chain) => chain.addColumnAfter().command(continueInTable)],
  ['Remove row', (chain) => chain.deleteRow().command(continueInTable)],
  ['Remove column', (chain) => chain.deleteColumn().command(continueInTable)],
  ['Merge cells', (chain) => chain.mergeCells()],
  ['Split cell', (chain) => chain.splitCell()],
  ['Toggle header row', (chain) => chain.toggleHeaderRow()],
  ['Toggle header column', (chain) => chain.toggleHeaderColumn()],
  ['Remove table', (chain) => chain.deleteTable()],
]

export function TableActions({ editor, disabled }: TableControlsProps) {
  const { framework } = editor
  // `can().chain()` tries a command without changing the document. Merging, for example, is only
  // possible while several cells are selected.
  const enabled = useEditorState({
    editor: framework,
    selector: ({ editor }) => TABLE_ACTIONS.map(([, command]) => command(editor.can().chain()).run()),
  })
  const options = TABLE_ACTIONS.map(([label], index) => ({ value: label, label, disabled: !enabled[index] }))
  return (
    <FormatMenu
      editor={editor}
      text="Table"
      label="Table action"
      value=""
      options={[{ value: '', label: 'Choose action' }, ...options]}
      disabled={disabled}
      onChoose={(name) => {
        const command = TABLE_ACTIONS.find(([label]) => label === name)?.[1]
        // The placeholder has the value '' and matches no label, so choosing it does nothing.
        if (command) command(asUndoStep(framework.chain())).run()
      }}
      onKeyDown={openMenu}
    />
  )
}

/** While a menu is closed, each arrow key and letter chooses an option, and would add another row. So they open it. */
function openMenu(event: KeyboardEvent<HTMLSelectElement>): void {
  const { key, ctrlKey, altKey, metaKey, currentTarget: menu } = event
  // Letters and digits have a `key` of length 1, while names such as "Tab" are longer and keep
  // their usual effect. The space bar is left out because it opens a menu by itself.
  const choosesOption = key === 'ArrowDown' || key === 'ArrowUp' || (key.length === 1 && key !== ' ')
  // On Macs, the keys open it anyway, and Safari doesn't know `showPicker`.
  if (!choosesOption || ctrlKey || altKey || metaKey || !('showPicker' in menu)) return
  // Without this, the key would still choose an option in addition to opening the list.
  event.preventDefault()
  menu.showPicker()
}

export function TableInsert({ editor: { framework }, disabled }: TableControlsProps) {
  // Kept as text so that a field can be empty while someone types another number.
  const [rows, setRows] = useState('3')
  const [columns, setColumns] = useState('3')
  const [headerRow, setHeaderRow] = useState(true)
  const insert = () => {
    // Has to come before the chain, which builds on the state at its creation. `selection.to`
    // below is read from that state too.
    leaveImage(framework.view)
    asUndoStep(framework.chain().focus())
      // Otherwise, the table would replace selected text.
      .setTextSelection(framework.state.selection.to)
      .command(({ tr }) => ensureLineBelow(tr, tr.selection.to))
      .insertTable({ rows: Number(rows), cols: Number(columns), withHeaderRow: headerRow })
      .run()
  }

  return (
    <span className="rich-text-table" role="group" aria-label="Insert a table">
      <SizeField text="Rows" label="Table rows" value={rows} disabled={disabled} onChange={setRows} />
      <SizeField text="Columns" label="Table columns" value={columns} disabled={disabled} onChange={setColumns} />
      <label>
        <input
          type="checkbox"
          aria-label="Table header row"
          checked={headerRow}
          disabled={disabled}
          onChange={(event) => setHeaderRow(event.target.checked)}
        />
        <span>Header row</span>
      </label>
      <button type="button" disabled={disabled || !isTableSize(rows) || !isTableSize(columns)} onClick={insert}>
        Insert table
      </button>
    </span>
  )
}

interface SizeFieldProps {
  text: string
  label: string
  value: string
  disabled: boolean
  onChange(value: string): void
}

/**
 * `min` and `max` don't stop anyone from typing 50, so the button checks the size itself. The
 * field gives up the focus when the wheel turns, because browsers may otherwise change the number.
 */
function SizeField({ text, label, value, disabled, onChange }: SizeFieldProps) {
  return (
    <label>
      <span>{text}</span>
      <input
        type="number"
        aria-label={label}
        min={1}
        max={MAX_TABLE_SIZE}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
        onWheel={({ currentTarget }) => currentTarget.blur()}
      />
    </label>
  )
}

/**
 * An empty field counts as 0 and is refused, as are 2.5 and 11, while 1 and 10 are accepted.
 */
function isTableSize(value: string): boolean {
  const count = Number(value)
  return Number.isInteger(count) && count >= 1 && count <= MAX_TABLE_SIZE
}

/** Starts a new undo step. */
function asUndoStep(chain: ChainedCommands): ChainedCommands {
  // Without the mark, the history could join the change with words typed just before. It has to be
  // on the transaction that carries the change. Returning true lets `run` report success.
  return chain.command(({ tr }) => {
    closeHistory(tr)
    return true
  })
}
