/*
 * A controlled group of checkboxes for assigning an entry to calendars. Each change builds a new
 * array from `selected` and hands it to the parent, which must feed it back for the tick to
 * appear.
 */
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import { isCalendarWritable } from '../../events/calendar-rights.ts'
import './calendar-picker.css'

interface CalendarPickerProps {
  legend: string
  calendars: CalendarItem[]
  selected: string[]
  disabled?: boolean
  /**
   * Receives the whole selection, not the toggled id. Unticking the last calendar passes an empty
   * array, so the caller has to deal with an entry that has no calendar.
   */
  onChange(selected: string[]): void
}

/**
 * Selects the calendars of an event or a task. Read-only calendars are listed only if the entry already belongs to
 * them.
 */
export function CalendarPicker({ legend, calendars, selected, disabled, onChange }: CalendarPickerProps) {
  // Keeps the order of `calendars`, whatever the order of `selected`. A read-only calendar that
  // passes through here still gets a disabled checkbox below, so its membership is visible but
  // fixed.
  const options = calendars.filter((calendar) => isCalendarWritable(calendar) || selected.includes(calendar.id))
  return (
    <fieldset className="calendar-picker" disabled={disabled}>
      <legend>{legend}</legend>
      {options.map((calendar) => (
        <label key={calendar.id} className="check-field">
          <input
            type="checkbox"
            checked={selected.includes(calendar.id)}
            disabled={!isCalendarWritable(calendar)}
            onChange={({ target }) =>
              onChange(target.checked ? [...selected, calendar.id] : selected.filter((id) => id !== calendar.id))
            }
          />
          <i style={{ background: calendar.color ?? '#8ec1e9' }} />
          {calendar.name}
        </label>
      ))}
    </fieldset>
  )
}
