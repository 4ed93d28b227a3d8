import { Field } from './Field.tsx'

interface AccountSelectProps {
  label?: string
  accounts: readonly { id: string; name: string }[]
  value: string
  disabled?: boolean
  onChange(id: string): void
}

/** Asks which account is meant, where there is a choice. */
export function AccountSelect({ label = 'Account', accounts, value, disabled, onChange }: AccountSelectProps) {
  if (accounts.length < 2) return null
  return (
    <Field label={label}>
      <select value={value} disabled={disabled} onChange={(event) => onChange(event.target.value)}>
        {accounts.map((account) => (
          <option key={account.id} value={account.id}>
            {account.name}
          </option>
        ))}
      </select>
    </Field>
  )
}
