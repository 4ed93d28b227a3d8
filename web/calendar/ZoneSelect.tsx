interface ZoneSelectProps {
  label: string
  /** Null is the same time on every clock. */
  value: string | null
  /** The zone that the calendar is shown in. */
  zone: string
  onChange(value: string | null): void
}

export function ZoneSelect({ label, value, zone, onChange }: ZoneSelectProps) {
  const zones = new Set([zone, ...(value ? [value] : []), 'UTC', ...Intl.supportedValuesOf('timeZone')])
  return (
    <select aria-label={label} value={value ?? ''} onChange={(event) => onChange(event.target.value || null)}>
      <option value="">Floating local time</option>
      {[...zones].sort().map((name) => (
        <option key={name} value={name}>
          {name.replaceAll('_', ' ')}
        </option>
      ))}
    </select>
  )
}
