import { useRef } from 'react'
import { addDays, type CalendarSlot, dateOf, midnight } from '../../lib/calendar-dates.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { TimeInput } from '../entry/TimeInput.tsx'
import { ZoneSelect } from '../ZoneSelect.tsx'
import type { EventForm } from './event-form.ts'
import { withAllDay, withStart } from './event-times.ts'

interface TimeFieldsProps {
  form: FormState<EventForm>
  zone: string
}

export function TimeFields({ form: { values, change }, zone }: TimeFieldsProps) {
  const { start, end, allDay, timeZone } = values
  // A date that is typed passes through others: what the end makes of it is told from where it stood before.
  const before = useRef({ start, end })
  const hours = useRef<CalendarSlot>(undefined)
  const remember = () => {
    before.current = { start, end }
  }
  return (
    <>
      <CheckField
        label="All day"
        checked={allDay}
        onChange={({ target }) => {
          if (target.checked) hours.current = { start, end }
          change(withAllDay(values, target.checked, hours.current))
        }}
      />
      <div className="field-pair">
        <Field label="Starts">
          <TimeInput
            label="Event starts"
            allDay={allDay}
            value={start}
            onFocus={remember}
            onChange={(time) => change(withStart(before.current, time))}
          />
        </Field>
        <Field label={allDay ? 'Through' : 'Ends'}>
          <TimeInput
            label="Event ends"
            allDay={allDay}
            earliest={start}
            // Whole days end at the midnight after the last one.
            value={allDay ? midnight(addDays(dateOf(end), -1)) : end}
            onChange={(time) => change({ end: allDay ? midnight(addDays(dateOf(time), 1)) : time })}
          />
        </Field>
      </div>
      {!allDay && (
        <Field label="Time zone">
          <ZoneSelect
            label="Event time zone"
            value={timeZone}
            zone={zone}
            onChange={(chosen) => change({ timeZone: chosen })}
          />
        </Field>
      )}
    </>
  )
}
