import { Field } from './Field.tsx'
import { NamedOptions } from './NamedOptions.tsx'

interface AccountSelectProps {
  label?: string
  /** For screen readers, if the label alone isn't clear enough. */
  ariaLabel?: string
  accounts: readonly { id: string; name: string }[]
  value: string
  disabled?: boolean
  onChange(id: string): void
}

/** Lets the user select an account. Renders nothing if there is only one. */
export function AccountSelect(props: AccountSelectProps) {
  const { label = 'Account', ariaLabel, accounts, value, disabled, onChange } = props
  if (accounts.length < 2) return null
  return (
    <Field label={label}>
      <select
        aria-label={ariaLabel}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
      >
        <NamedOptions items={accounts} />
      </select>
    </Field>
  )
}
