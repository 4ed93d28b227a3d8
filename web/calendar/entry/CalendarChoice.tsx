/*
 * Renders one checkbox per offered calendar and reports every toggle as a complete new list of
 * ids. The component keeps no state: ticks come from `chosen`, so a click shows only once the
 * parent passes the new list back.
 */
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import { isCalendarWritable } from '../../events/calendar-rights.ts'
import './calendar-choice.css'

interface CalendarChoiceProps {
  legend: string
  calendars: CalendarItem[]
  chosen: string[]
  disabled?: boolean
  onChange(chosen: string[]): void
}

/** The calendars that an event or a task lies in. Those that take no changes are shown only where it already lies. */
export function CalendarChoice({ legend, calendars, chosen, disabled, onChange }: CalendarChoiceProps) {
  // Toggling touches one id, so chosen ids without a matching calendar get no checkbox but stay in
  // the list: with ["a", "x"] and no calendar "x", ticking "b" reports ["a", "x", "b"].
  const offered = calendars.filter((calendar) => isCalendarWritable(calendar) || chosen.includes(calendar.id))
  return (
    <fieldset className="calendar-choice" disabled={disabled}>
      <legend>{legend}</legend>
      {offered.map((calendar) => (
        <label key={calendar.id} className="check-field">
          <input
            type="checkbox"
            checked={chosen.includes(calendar.id)}
            disabled={!isCalendarWritable(calendar)}
            onChange={({ target }) =>
              onChange(target.checked ? [...chosen, calendar.id] : chosen.filter((id) => id !== calendar.id))
            }
          />
          <i style={{ background: calendar.color ?? '#8ec1e9' }} />
          {calendar.name}
        </label>
      ))}
    </fieldset>
  )
}
