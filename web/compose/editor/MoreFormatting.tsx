import type { ChainedCommands, Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { useEditorState } from '@tiptap/react'
import { CodeXml } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import { richColor } from '../../../shared/lib/rich-text.ts'
import { ensureLineBelow } from './empty-lines.ts'
import { leaveImage } from './image-lines.ts'
import type { MessageEditor } from './message-editor.ts'
import { ToolButton } from './ToolButton.tsx'
import { continueInTable } from './tables.ts'
import { useFormatMenu } from './use-format-menu.ts'

interface PanelProps {
  editor: MessageEditor
  disabled: boolean
}

const SIZES = [10, 12, 14, 16, 18, 20, 24, 32, 40, 48].map((size) => ({ value: `${size}px`, label: `${size} px` }))
const FONTS = [
  { value: 'arial', label: 'Arial' },
  { value: 'georgia', label: 'Georgia' },
  { value: 'monospace', label: 'Monospace' },
]
const ALIGNMENTS = [
  { value: 'left', label: 'Left' },
  { value: 'center', label: 'Center' },
  { value: 'right', label: 'Right' },
  { value: 'justify', label: 'Justify' },
]
const DEFAULT = { value: '', label: 'Default' }
const MAX_TABLE_SIZE = 10

type Command = (chain: ChainedCommands) => ChainedCommands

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

/** Formatting that is needed less often. */
export function MoreFormatting({ id, editor, disabled }: PanelProps & { id: string }) {
  const { framework } = editor
  const state = useEditorState({ editor: framework, selector: textState })
  const run = (command: Command) => command(framework.chain()).run()

  return (
    <div id={id} className="rich-text-panel" role="group" aria-label="Additional formatting">
      <Choice
        editor={editor}
        text="Size"
        label="Text size"
        value={state.fontSize}
        options={[DEFAULT, ...SIZES]}
        disabled={disabled}
        onChoose={(size) => run((chain) => (size ? chain.setFontSize(size) : chain.unsetFontSize()))}
      />
      <Choice
        editor={editor}
        text="Font"
        label="Text font"
        value={state.fontFamily}
        options={[DEFAULT, ...FONTS]}
        disabled={disabled}
        onChoose={(font) => run((chain) => (font ? chain.setFontFamily(font) : chain.unsetFontFamily()))}
      />
      <Choice
        editor={editor}
        text="Align"
        label="Paragraph alignment"
        value={state.alignment}
        options={ALIGNMENTS}
        disabled={disabled}
        onChoose={(alignment) => run((chain) => chain.setTextAlign(alignment))}
      />
      <ColorChoice
        editor={editor}
        text="Text"
        names={['Text color', 'Apply text color', 'Reset text color']}
        color={state.color}
        defaultColor="#000000"
        disabled={disabled}
        onChoose={(color) => run((chain) => (color ? chain.setColor(color) : chain.unsetColor()))}
      />
      <ColorChoice
        editor={editor}
        text="Highlight"
        names={['Text highlight color', 'Apply highlight', 'Remove highlight']}
        color={state.backgroundColor}
        defaultColor="#274c66"
        disabled={disabled}
        onChoose={(color) => run((chain) => (color ? chain.setBackgroundColor(color) : chain.unsetBackgroundColor()))}
      />
      <ToolButton
        icon={CodeXml}
        label="Code block"
        aria-pressed={state.codeBlock}
        disabled={disabled}
        onClick={() => run((chain) => chain.toggleCodeBlock())}
      />
      {state.table ? (
        <TableActions editor={editor} disabled={disabled} />
      ) : (
        <TableInsert editor={editor} disabled={disabled} />
      )}
    </div>
  )
}

function textState({ editor }: { editor: Editor }) {
  const { fontSize, fontFamily, color, backgroundColor } = editor.getAttributes('textStyle')
  const withCurrent = (options: { value: string }[], value?: string) =>
    options.some((option) => option.value === value) ? value! : ''
  return {
    fontSize: withCurrent(SIZES, fontSize),
    fontFamily: withCurrent(FONTS, fontFamily),
    alignment: ALIGNMENTS.find(({ value }) => editor.isActive({ textAlign: value }))?.value ?? 'left',
    color: color as string | undefined,
    backgroundColor: backgroundColor as string | undefined,
    codeBlock: editor.isActive('codeBlock'),
    table: editor.isActive('table'),
  }
}

interface ChoiceProps {
  editor: MessageEditor
  text: string
  label: string
  value: string
  options: { value: string; label: string; disabled?: boolean }[]
  disabled: boolean
  onChoose(value: string): void
  onKeyDown?(event: KeyboardEvent<HTMLSelectElement>): void
}

function Choice({ editor, text, label, value, options, disabled, onChoose, onKeyDown }: ChoiceProps) {
  const menu = useFormatMenu(editor, onChoose)
  return (
    <label>
      <span>{text}</span>
      <select {...menu} aria-label={label} value={value} disabled={disabled} onKeyDown={onKeyDown}>
        {options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </select>
    </label>
  )
}

interface ColorChoiceProps {
  editor: MessageEditor
  text: string
  names: [picker: string, apply: string, reset: string]
  color?: string
  defaultColor: string
  disabled: boolean
  onChoose(color: string | null): void
}

function ColorChoice({ editor, text, names, color, defaultColor, disabled, onChoose }: ColorChoiceProps) {
  const [picker, apply, reset] = names
  const selected = richColor(color) ?? defaultColor
  const choose = (chosen: string | null, { detail: clickCount }: MouseEvent) => {
    onChoose(chosen)
    // The button to reset the color is now disabled, and would lose the focus.
    if (clickCount > 0 || !chosen) editor.resume()
  }
  return (
    <span className="rich-text-color">
      <label>
        <span>{text}</span>
        <input
          ref={(input) => {
            // Unlike `onChange`, this is called when the color is chosen and the browser's color picker has closed.
            const resume = () => editor.resume()
            input!.addEventListener('change', resume)
            return () => input!.removeEventListener('change', resume)
          }}
          type="color"
          aria-label={picker}
          value={selected}
          disabled={disabled}
          onChange={(event) => onChoose(event.target.value)}
        />
      </label>
      <button
        type="button"
        className="link"
        aria-label={apply}
        disabled={disabled}
        onClick={(event) => choose(selected, event)}
      >
        Apply
      </button>
      <button
        type="button"
        className="link"
        aria-label={reset}
        disabled={disabled || !color}
        onClick={(event) => choose(null, event)}
      >
        Reset
      </button>
    </span>
  )
}

function TableActions({ editor, disabled }: PanelProps) {
  const { framework } = editor
  const enabled = useEditorState({
    editor: framework,
    selector: ({ editor }) => TABLE_ACTIONS.map(([, command]) => command(editor.can().chain()).run()),
  })
  const options = TABLE_ACTIONS.map(([label], index) => ({ value: label, label, disabled: !enabled[index] }))
  return (
    <Choice
      editor={editor}
      text="Table"
      label="Table action"
      value=""
      options={[{ value: '', label: 'Choose action' }, ...options]}
      disabled={disabled}
      onChoose={(color) => {
        const command = TABLE_ACTIONS.find(([label]) => label === color)?.[1]
        if (command) command(asUndoStep(framework.chain())).run()
      }}
      onKeyDown={openMenu}
    />
  )
}

/** While a menu is closed, each arrow key and letter chooses an option, and would add another row. So they open it. */
function openMenu(event: KeyboardEvent<HTMLSelectElement>): void {
  const { key, ctrlKey, altKey, metaKey, currentTarget: menu } = event
  const choosesOption = key === 'ArrowDown' || key === 'ArrowUp' || (key.length === 1 && key !== ' ')
  // On Macs, the keys open it anyway, and Safari doesn't know `showPicker`.
  if (!choosesOption || ctrlKey || altKey || metaKey || !('showPicker' in menu)) return
  event.preventDefault()
  menu.showPicker()
}

function TableInsert({ editor: { framework }, disabled }: PanelProps) {
  const [rows, setRows] = useState('3')
  const [columns, setColumns] = useState('3')
  const [headerRow, setHeaderRow] = useState(true)
  const insert = () => {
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

function isTableSize(value: string): boolean {
  const count = Number(value)
  return Number.isInteger(count) && count >= 1 && count <= MAX_TABLE_SIZE
}

/** Starts a new undo step. */
function asUndoStep(chain: ChainedCommands): ChainedCommands {
  return chain.command(({ tr }) => {
    closeHistory(tr)
    return true
  })
}
