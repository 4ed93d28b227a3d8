import { useRef } from 'react'
import { addDays } from '../../lib/calendar-dates.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { ZoneSelect } from '../ZoneSelect.tsx'
import { dayOf, type EventForm, midnight, withAllDay, withStart } from './event-form.ts'

interface TimeFieldsProps {
  form: FormState<EventForm>
  zone: string
}

const FIRST_DAY = '0001-01-01'
const LAST_DAY = '9998-12-31'

export function TimeFields({ form: { values, change }, zone }: TimeFieldsProps) {
  const { start, end, allDay, timeZone } = values
  // A date that is typed passes through others: what the end makes of it is told from where it stood before.
  const before = useRef({ start, end })
  const remember = () => {
    before.current = { start, end }
  }
  const startChanged = (time: string) => time && change(withStart(before.current, time))
  return (
    <>
      <CheckField
        label="All day"
        checked={allDay}
        onChange={({ target }) => change(withAllDay(values, target.checked))}
      />
      <div className="field-pair">
        <Field label="Starts">
          {allDay ? (
            <input
              type="date"
              aria-label="Event starts"
              required
              min={FIRST_DAY}
              max={LAST_DAY}
              value={dayOf(start)}
              onFocus={remember}
              onChange={({ target: { value } }) => startChanged(value && midnight(value))}
            />
          ) : (
            <input
              type="datetime-local"
              aria-label="Event starts"
              required
              step={stepOf(start)}
              min={midnight(FIRST_DAY)}
              max={`${LAST_DAY}T23:59:59`}
              value={start}
              onFocus={remember}
              onChange={({ target: { value } }) => startChanged(toSecond(value))}
            />
          )}
        </Field>
        <Field label={allDay ? 'Through' : 'Ends'}>
          {allDay ? (
            <input
              type="date"
              aria-label="Event ends"
              required
              min={dayOf(start)}
              max="9998-12-30"
              value={addDays(dayOf(end), -1)}
              onChange={({ target: { value } }) => value && change({ end: midnight(addDays(value, 1)) })}
            />
          ) : (
            <input
              type="datetime-local"
              aria-label="Event ends"
              required
              step={stepOf(start, end)}
              min={start}
              max={`${LAST_DAY}T23:59:59`}
              value={end}
              onChange={({ target: { value } }) => value && change({ end: toSecond(value) })}
            />
          )}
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

/** Seconds are shown only where there are any. */
const stepOf = (...times: string[]) => (times.every((time) => time.endsWith(':00')) ? 60 : 1)
const toSecond = (value: string) => (value.length === 16 ? `${value}:00` : value)
