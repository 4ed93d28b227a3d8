import { useAddressInput } from './use-address-input.ts'

interface RecipientFieldProps {
  label: string
  /** What a screen reader calls it. */
  name: string
  value: string
  readOnly: boolean
  onChange(value: string): void
}

/** Addresses separated by commas. The server judges them when the draft is saved and sent. */
export function RecipientField({ label, name, value, readOnly, onChange }: RecipientFieldProps) {
  return (
    <label className="composer-field">
      <span>{label}</span>
      <input
        {...useAddressInput()}
        aria-label={name}
        value={value}
        readOnly={readOnly}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  )
}
