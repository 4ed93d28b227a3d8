/*
 * Lays out single settings as a text with an optional note and a control beside it. The general
 * row takes any control, while the other two bring their own checkbox or select. They are
 * controlled: a change goes to `onChange`, and the display follows once the caller passes the new
 * value. `RowLabel` renders the text for all of them and, given an id, derives the ids that tie it
 * to the control.
 */
import { type ReactNode, useId } from 'react'
import './settings-row.css'

interface RowText {
  label: ReactNode
  note?: ReactNode
}

interface SettingsRowProps extends RowText {
  className?: string
  /** The control of the row. */
  children?: ReactNode
}

/**
 * Passes no id to `RowLabel` and isn't a `label` element, so the control needs an accessible name
 * of its own.
 */
export function SettingsRow({ label, note, className = '', children }: SettingsRowProps) {
  return (
    <div className={`settings-row ${className}`.trimEnd()}>
      <RowLabel label={label} note={note} />
      {children && <div className="settings-control">{children}</div>}
    </div>
  )
}

interface SettingsSwitchRowProps extends RowText {
  checked: boolean
  disabled?: boolean
  onChange(checked: boolean): void
}

/**
 * The row is a `label`, so a click on its text toggles the checkbox too. The explicit ARIA
 * references make the note a description instead of a part of the name.
 */
export function SettingsSwitchRow({ label, note, checked, disabled, onChange }: SettingsSwitchRowProps) {
  const id = useId()
  return (
    <label className="settings-row settings-switch-row">
      <RowLabel id={id} label={label} note={note} />
      <input
        type="checkbox"
        className="settings-switch"
        aria-labelledby={`${id}-label`}
        aria-describedby={note ? `${id}-note` : undefined}
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
    </label>
  )
}

interface SettingsSelectRowProps extends RowText {
  value: string | number
  options: readonly { value: string | number; label: string }[]
  disabled?: boolean
  onChange(value: string): void
}

/**
 * The DOM reports the value of a select as a string: a numeric option 30 arrives in `onChange` as
 * "30", and the caller has to convert it.
 */
export function SettingsSelectRow({ label, note, value, options, disabled, onChange }: SettingsSelectRowProps) {
  const id = useId()
  return (
    <label className="settings-row">
      <RowLabel id={id} label={label} note={note} />
      <span className="settings-select">
        <select
          aria-labelledby={`${id}-label`}
          aria-describedby={note ? `${id}-note` : undefined}
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(event.target.value)}
        >
          {options.map((option) => (
            <option key={option.value} value={option.value}>
              {option.label}
            </option>
          ))}
        </select>
      </span>
    </label>
  )
}

/**
 * With the id "a", the elements get "a-label" and "a-note"; without one, they have no id. The note
 * is left out if it is empty, and the rows above then omit their reference to it.
 */
function RowLabel({ id, label, note }: RowText & { id?: string }) {
  return (
    <span className="settings-label">
      <strong id={id && `${id}-label`}>{label}</strong>
      {note && <small id={id && `${id}-note`}>{note}</small>}
    </span>
  )
}
