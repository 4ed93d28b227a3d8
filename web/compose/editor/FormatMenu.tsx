/*
 * Shows a captioned menu whose choices are passed to `onChoose` by way of `useFormatMenu`, which
 * is given the editor as well.
 */
import type { KeyboardEvent } from 'react'
import type { MessageEditor } from './message-editor.ts'
import { useFormatMenu } from './use-format-menu.ts'

interface FormatMenuProps {
  editor: MessageEditor
  text: string
  label: string
  /**
   * Should equal the value of one of the options, so that the menu can show it.
   */
  value: string
  options: { value: string; label: string; disabled?: boolean }[]
  disabled: boolean
  onChoose(value: string): void
  onKeyDown?(event: KeyboardEvent<HTMLSelectElement>): void
}

export function FormatMenu({ editor, text, label, value, options, disabled, onChoose, onKeyDown }: FormatMenuProps) {
  // These properties are spread before the others, so the `onKeyDown` of the parent replaces one
  // of the same name, even if it is undefined.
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
