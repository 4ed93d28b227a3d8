import { dateOf, midnight } from '../../lib/calendar-dates.ts'
import { DateInput } from '../../ui/DateInput.tsx'

interface TimeInputProps {
  label: string
  /** A local time such as "2031-03-03T10:00:00". Midnight for all-day entries. */
  value: string
  allDay: boolean
  earliest?: string
  onChange(value: string): void
  onFocus?(): void
}

/** Earlier years are typing errors, such as 27 or 207 for 2027, after which nobody would find the entry. */
const EARLIEST = '1000-01-01T00:00:00'
const LATEST = '9998-12-31T23:59:59'

/** An input for a date, with a time unless `allDay` is set. Clearing it has no effect. */
export function TimeInput({ label, value, allDay, earliest = EARLIEST, onChange, onFocus }: TimeInputProps) {
  // Show seconds only if there are any.
  const isExact = [earliest, value].some((time) => !time.endsWith(':00'))
  const field = allDay
    ? { type: 'date' as const, min: dateOf(earliest), max: dateOf(LATEST), value: dateOf(value) }
    : { type: 'datetime-local' as const, step: isExact ? 1 : 60, min: earliest, max: LATEST, value }
  const change = (next: string) => onChange(allDay ? midnight(next) : next.length === 16 ? `${next}:00` : next)
  return (
    <DateInput
      {...field}
      aria-label={label}
      required
      onFocus={onFocus}
      onChange={({ target }) => change(target.value)}
    />
  )
}
