interface NumberInputProps {
  label: string
  min?: number
  max: number
  /** NaN if the field is empty. */
  value: number
  onChange(value: number): void
}

export function NumberInput({ label, min = 0, max, value, onChange }: NumberInputProps) {
  return (
    <input
      type="number"
      aria-label={label}
      required
      min={min}
      max={max}
      value={Number.isNaN(value) ? '' : value}
      onChange={({ target }) => onChange(target.valueAsNumber)}
      // Browsers change the number of a focused field instead of scrolling.
      onWheel={({ currentTarget }) => currentTarget.blur()}
    />
  )
}
