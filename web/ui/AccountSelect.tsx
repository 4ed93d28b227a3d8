import { Field } from './Field.tsx'
import { NamedOptions } from './NamedOptions.tsx'

interface AccountSelectProps {
  label?: string
  /** Names it where the label is too short for who hears only that. */
  ariaLabel?: string
  accounts: readonly { id: string; name: string }[]
  value: string
  disabled?: boolean
  onChange(id: string): void
}

/** Asks which account is meant, where there is a choice. */
export function AccountSelect(props: AccountSelectProps) {
  const { label = 'Account', ariaLabel: name, accounts, value, disabled, onChange } = props
  if (accounts.length < 2) return null
  return (
    <Field label={label}>
      <select aria-label={name} value={value} disabled={disabled} onChange={(event) => onChange(event.target.value)}>
        <NamedOptions items={accounts} />
      </select>
    </Field>
  )
}
