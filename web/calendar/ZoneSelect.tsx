import { useMemo } from 'react'

interface ZoneSelectProps {
  label: string
  /** Null chooses none. */
  value: string | null
  /** What choosing none means; null where a zone must be chosen. */
  none?: string | null
  /** The zone that the calendar is shown in. */
  zone?: string
  disabled?: boolean
  onChange(value: string | null): void
}

export function ZoneSelect(props: ZoneSelectProps) {
  const { label, value, none = 'Floating local time', zone, disabled, onChange } = props
  // There are hundreds, in forms that are drawn again with every key that is pressed.
  const zones = useMemo(() => {
    const known = [zone, value, 'UTC', ...Intl.supportedValuesOf('timeZone')].filter((name) => typeof name === 'string')
    return [...new Set(known)].sort().map((name) => (
      <option key={name} value={name}>
        {name.replaceAll('_', ' ')}
      </option>
    ))
  }, [zone, value])
  return (
    <select
      aria-label={label}
      value={value ?? ''}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value || null)}
    >
      {none && <option value="">{none}</option>}
      {zones}
    </select>
  )
}
