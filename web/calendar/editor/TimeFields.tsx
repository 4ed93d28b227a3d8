/*
 * Renders the all-day box, the start and end inputs and, for timed events only, the time zone
 * select. The form state owns the values, and edits reach it as partial changes, with the
 * dependent times worked out by withAllDay and withStart. Two refs keep earlier times across
 * renders without causing a render themselves.
 */
import { useRef } from 'react'
import { addDays, type CalendarSlot, dateOf, midnight } from '../../lib/calendar-dates.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { TimeInput } from '../entry/TimeInput.tsx'
import { TimeZoneSelect } from '../TimeZoneSelect.tsx'
import type { EventForm } from './event-form.ts'
import { withAllDay, withStart } from './event-times.ts'

interface TimeFieldsProps {
  form: FormState<EventForm>
  /**
   * The displayed time zone. An event that becomes timed without remembered times gets it, while
   * the event's own zone is in the form values.
   */
  zone: string
}

export function TimeFields({ form: { values, change }, zone }: TimeFieldsProps) {
  const { start, end, allDay, timeZone } = values
  // While the user types a date, the field passes through other dates. So the new end is computed from the times before
  // the field was focused.
  const timesOnFocus = useRef({ start, end })
  // Undefined until the box is checked here, so an event that opened as all-day falls back to the
  // morning times of withAllDay.
  const timesOfDay = useRef<CalendarSlot>(undefined)
  const handleFocus = () => {
    timesOnFocus.current = { start, end }
  }
  return (
    <>
      <CheckField
        label="All day"
        checked={allDay}
        onChange={({ target }) => {
          // Here start and end are still the timed values, such as 14:00 to 15:30, which the
          // change replaces by midnights. Clearing the box must not overwrite them, since
          // withAllDay restores the times of day from them.
          if (target.checked) timesOfDay.current = { start, end }
          change(withAllDay(values, target.checked, zone, timesOfDay.current))
        }}
      />
      <div className="field-pair">
        <Field label="Starts">
          <TimeInput
            label="Event starts"
            allDay={allDay}
            value={start}
            onFocus={handleFocus}
            onChange={(time) => change(withStart(timesOnFocus.current, time))}
          />
        </Field>
        <Field label={allDay ? 'Through' : 'Ends'}>
          <TimeInput
            label="Event ends"
            allDay={allDay}
            earliest={start}
            // All-day events end at midnight after their last day.
            value={allDay ? midnight(addDays(dateOf(end), -1)) : end}
            onChange={(time) => change({ end: allDay ? midnight(addDays(dateOf(time), 1)) : time })}
          />
        </Field>
      </div>
      {!allDay && (
        <Field label="Time zone">
          <TimeZoneSelect
            label="Event time zone"
            value={timeZone}
            displayZone={zone}
            onChange={(next) => change({ timeZone: next })}
          />
        </Field>
      )}
    </>
  )
}
