import { useMemo } from 'react'
import { timeZoneName } from '../lib/local-date-time.ts'

interface TimeZoneSelectProps {
  label: string
  /** Null if no time zone is selected. */
  value: string | null
  /** The label of the option for no time zone. Null if a time zone is required. */
  emptyLabel?: string | null
  /** The time zone that the calendar is displayed in. It is always offered. */
  displayZone?: string
  disabled?: boolean
  onChange(value: string | null): void
}

export function TimeZoneSelect(props: TimeZoneSelectProps) {
  const { label, value, emptyLabel = 'Floating local time', displayZone, disabled, onChange } = props
  // There are hundreds of options, in forms that render with every keystroke.
  const options = useMemo(() => {
    const names = [displayZone, value, 'UTC', ...Intl.supportedValuesOf('timeZone')].filter(
      (name) => typeof name === 'string',
    )
    return [...new Set(names)].sort().map((name) => (
      <option key={name} value={name}>
        {timeZoneName(name).replaceAll('_', ' ')}
      </option>
    ))
  }, [displayZone, value])
  return (
    <select
      aria-label={label}
      value={value ?? ''}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value || null)}
    >
      {emptyLabel && <option value="">{emptyLabel}</option>}
      {options}
    </select>
  )
}
