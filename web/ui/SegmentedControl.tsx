/*
 * Shows options as a row of buttons and marks the one that equals the current value as pressed. It
 * stores no selection: a click only reports the value, even if it is already selected, and the
 * caller passes the new one back.
 */
import './segmented-control.css'

interface SegmentedControlProps<Value> {
  label: string
  options: readonly { value: Value; label: string }[]
  value: Value
  disabled?: boolean
  onChange(value: Value): void
}

/**
 * Values must also differ as strings, because 1 and "1" would give the same key.
 */
export function SegmentedControl<Value extends string | number | boolean>(props: SegmentedControlProps<Value>) {
  const { label, options, value, disabled, onChange } = props
  return (
    <div className="settings-seg" role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={String(option.value)}
          type="button"
          aria-pressed={option.value === value}
          disabled={disabled}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  )
}
