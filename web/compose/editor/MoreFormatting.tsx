/*
 * Renders the panel with size, font, alignment, colors, code block and tables. `textState` turns
 * the editor's attributes into values that the controls can show, and each choice goes back
 * through `run` as a command chain. An empty menu value or a null color means that the formatting
 * is removed instead of set. The table controls depend on whether the caret is in a table.
 */
import { type ChainedCommands, type Editor, isActive } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { CodeXml } from 'lucide-react'
import type { MouseEvent } from 'react'
import { richColor } from '../../../shared/lib/rich-text.ts'
import { FormatMenu } from './FormatMenu.tsx'
import type { MessageEditor } from './message-editor.ts'
import { stateOfLines } from './split-lines.ts'
import { TableActions, TableInsert } from './TableControls.tsx'
import { ToolButton } from './ToolButton.tsx'

interface PanelProps {
  editor: MessageEditor
  disabled: boolean
}

/**
 * The values include the unit because `textState` compares them as strings with the size in the
 * text: 14 becomes "14px", shown as "14 px".
 */
const SIZES = [10, 12, 14, 16, 18, 20, 24, 32, 40, 48].map((size) => ({ value: `${size}px`, label: `${size} px` }))
const FONTS = [
  { value: 'arial', label: 'Arial' },
  { value: 'georgia', label: 'Georgia' },
  { value: 'monospace', label: 'Monospace' },
]
/**
 * Has no default entry, since `textState` reports "left" when none of these is set.
 */
const ALIGNMENTS = [
  { value: 'left', label: 'Left' },
  { value: 'center', label: 'Center' },
  { value: 'right', label: 'Right' },
  { value: 'justify', label: 'Justify' },
]
/**
 * The empty value is falsy, so choosing it unsets the size or font. It is also what the menu shows
 * for a size or font that isn't in its list.
 */
const DEFAULT = { value: '', label: 'Default' }

type Command = (chain: ChainedCommands) => ChainedCommands

/** Formatting that is needed less often. */
export function MoreFormatting({ id, editor, disabled }: PanelProps & { id: string }) {
  const { framework } = editor
  const state = useEditorState({ editor: framework, selector: textState })
  // This chain doesn't focus the text, unlike the one in the toolbar, so someone using the
  // keyboard can stay on a control and press it again.
  const run = (command: Command) => command(framework.chain()).run()

  return (
    <div id={id} className="rich-text-panel" role="group" aria-label="Additional formatting">
      <FormatMenu
        editor={editor}
        text="Size"
        label="Text size"
        value={state.fontSize}
        options={[DEFAULT, ...SIZES]}
        disabled={disabled}
        onChoose={(size) => run((chain) => (size ? chain.setFontSize(size) : chain.unsetFontSize()))}
      />
      <FormatMenu
        editor={editor}
        text="Font"
        label="Text font"
        value={state.fontFamily}
        options={[DEFAULT, ...FONTS]}
        disabled={disabled}
        onChoose={(font) => run((chain) => (font ? chain.setFontFamily(font) : chain.unsetFontFamily()))}
      />
      <FormatMenu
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

/**
 * The text attributes come from the editor itself, while alignment and code block are looked up in
 * the result of `stateOfLines`, like the buttons of the toolbar.
 */
function textState({ editor }: { editor: Editor }) {
  const { fontSize, fontFamily, color, backgroundColor } = editor.getAttributes('textStyle')
  const lines = stateOfLines(editor)
  // Text from another program can have a size such as "15px". It matches no option, so the result
  // is an empty string and the menu shows "Default". A missing value is treated the same way.
  const withCurrent = (options: { value: string }[], value?: string) =>
    options.some((option) => option.value === value) ? value! : ''
  return {
    fontSize: withCurrent(SIZES, fontSize),
    fontFamily: withCurrent(FONTS, fontFamily),
    alignment: ALIGNMENTS.find(({ value }) => isActive(lines, null, { textAlign: value }))?.value ?? 'left',
    color: color as string | undefined,
    backgroundColor: backgroundColor as string | undefined,
    codeBlock: isActive(lines, 'codeBlock'),
    table: editor.isActive('table'),
  }
}

interface ColorChoiceProps {
  editor: MessageEditor
  text: string
  /**
   * The accessible names of the color field and its two buttons. They are needed because "Apply"
   * and "Reset" appear once for the text color and again for the highlight.
   */
  names: [picker: string, apply: string, reset: string]
  color?: string
  defaultColor: string
  disabled: boolean
  /**
   * Null removes the color.
   */
  onChoose(color: string | null): void
}

/**
 * Choosing a color applies it at once. "Apply" sets the color that is already shown, for which the
 * browser's color picker would report no change.
 */
function ColorChoice({ editor, text, names, color, defaultColor, disabled, onChoose }: ColorChoiceProps) {
  const [picker, apply, reset] = names
  // Only decides what the field shows and what "Apply" sets. "Reset" depends on `color` itself, so
  // it stays disabled while the default is merely displayed.
  const selected = richColor(color) ?? defaultColor
  // The browser reports a click count of 1 or more for a mouse, but 0 if a button was pressed with
  // the keyboard. So a mouse click on "Apply" returns to the text, while Enter leaves the focus on
  // the button, where the user can go on with Tab.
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
            // React calls a ref that returns a cleanup function without ever passing null, which
            // is why the assertion holds. As the function is new in each render, the listener is
            // removed and added again each time, and always uses the current editor.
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
