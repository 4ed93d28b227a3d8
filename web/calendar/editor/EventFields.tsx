import type { ReactNode } from 'react'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { hasOwnReminders } from '../../events/calendar-rights.ts'
import { isFormatted } from '../../safe-html/description-text.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { CalendarChoice } from '../entry/CalendarChoice.tsx'
import { RepeatFields, type RepeatWords } from '../entry/RepeatFields.tsx'
import { AvailabilityPanel } from './AvailabilityPanel.tsx'
import type { EditingPlace } from './editing-place.ts'
import type { EventForm } from './event-form.ts'
import { Guests } from './Guests.tsx'
import { Locations } from './Locations.tsx'
import { ReminderPicker } from './ReminderPicker.tsx'
import { TimeFields } from './TimeFields.tsx'

const REPEAT_WORDS: RepeatWords = {
  label: 'Repeat',
  name: 'Event repeat',
  keep: 'Keep existing pattern',
  every: (unit) => `Every (${unit})`,
  interval: { name: 'Repeat interval', most: 365 },
  ends: { label: 'Repeat ends', name: 'Repeat ends', never: 'Never', after: 'After a number of events' },
  count: { name: 'Repeat occurrences', most: 1000 },
}

interface EventFieldsProps extends Pick<EditingPlace, 'source' | 'account' | 'calendars' | 'zone'> {
  form: FormState<EventForm>
  /** Absent for a new event. */
  view?: EventEditorView
  /** Its files. */
  children: ReactNode
}

export function EventFields({ form, view, source, account, calendars, zone, children }: EventFieldsProps) {
  const { values, change } = form
  const ofDate = view?.scope === 'occurrence'
  const isOwn = account === source.primaryAccountId
  const owner = isOwn ? undefined : source.accounts.find(({ id }) => id === account)?.name
  return (
    <>
      {view?.recurring && (
        <p className="note">
          {ofDate ? 'Changes apply only to the selected occurrence.' : 'Changes apply to the entire repeating series.'}
        </p>
      )}
      <Field label="Title">
        <input
          data-autofocus
          type="text"
          aria-label="Event title"
          className="entry-title"
          required
          maxLength={1000}
          {...form.text('title')}
        />
      </Field>
      <div className="entry-columns">
        <div className="form">
          <TimeFields key={form.resetCount} form={form} zone={zone} />
          <RepeatFields
            words={REPEAT_WORDS}
            value={values.repeat}
            canKeep={view?.recurring === true}
            disabled={ofDate}
            onChange={(repeat) => change({ repeat })}
          />
          {view?.fields.hasOverrides && !ofDate && (
            <CheckField
              label="Clear existing exceptions if changing the series timing or repeat pattern"
              {...form.checkbox('clearOverrides')}
            />
          )}
          <Locations locations={values.locations} onChange={(locations) => change({ locations })} />
          {(isOwn || owner?.includes('@') || values.attendees.length > 0) && (
            <Guests
              guests={values.attendees}
              ofSeries={ofDate}
              owner={owner}
              onChange={(attendees) => change({ attendees })}
            />
          )}
          {values.attendees.length > 0 && source.availabilityAccounts.includes(account) && (
            <AvailabilityPanel key={availabilityKey(account, values)} {...{ source, account, zone }} fields={values} />
          )}
        </div>
        <div className="form">
          <CalendarChoice
            legend={ofDate ? 'Calendars · entire-series setting' : 'Calendars'}
            calendars={calendars}
            chosen={values.calendarIds}
            disabled={ofDate}
            onChange={(calendarIds) => change({ calendarIds })}
          />
          <Reminder key={form.resetCount} {...{ form, view, source, account }} />
          <Choices form={form} ofDate={ofDate} />
          {source.legacyCalendarAlerts && values.privacy !== 'public' && (
            <p className="note">
              This mail server hides nothing from people who share the calendar: they see this event in full.
            </p>
          )}
          <Field label="Description">
            <textarea aria-label="Event description" rows={5} maxLength={50_000} {...form.text('description')} />
          </Field>
          {view && isFormatted(view.fields.description, view.fields.descriptionContentType) && (
            <p className="note">
              Existing formatting is preserved unless you edit the description. Edited descriptions are saved as plain
              text.
            </p>
          )}
          {children}
        </div>
      </div>
    </>
  )
}

/** What was found out is about this time and these people only. */
function availabilityKey(account: string, { start, end, timeZone, allDay, attendees }: EventForm): string {
  return JSON.stringify([account, start, end, timeZone, allDay, attendees.map(({ email }) => email)])
}

interface PartProps {
  form: FormState<EventForm>
}

function Reminder({ form, view, source, account }: PartProps & Pick<EventFieldsProps, 'view' | 'source' | 'account'>) {
  const current = view?.fields.reminderSummary
  const isBound = view?.scope === 'occurrence' && current?.mode === 'default'
  const isOwn = hasOwnReminders(source, account)
  return (
    <fieldset className="form" disabled={isBound || !isOwn}>
      {isBound && <p className="note">Change the series reminders before customizing this occurrence.</p>}
      {!isOwn && <p className="note">This calendar does not allow changing your reminders.</p>}
      <ReminderPicker
        {...{ source, account }}
        value={form.values.reminder}
        current={current}
        defaultsAvailable={view ? view.fields.reminderDefaultsAvailable : isOwn}
        onChange={(reminder) => form.change({ reminder })}
      />
    </fieldset>
  )
}

function Choices({ form, ofDate }: PartProps & { ofDate: boolean }) {
  return (
    <div className="entry-choices">
      <Field label="Show as">
        <select aria-label="Event availability" {...form.text('freeBusyStatus')}>
          <option value="busy">Busy</option>
          <option value="free">Free</option>
        </select>
      </Field>
      <Field label="Visibility">
        <select aria-label="Event visibility" disabled={ofDate} {...form.text('privacy')}>
          <option value="public">Public</option>
          <option value="private">Private</option>
          <option value="secret">Secret</option>
        </select>
      </Field>
      <Field label="Status">
        <select aria-label="Event status" {...form.text('status')}>
          <option value="confirmed">Confirmed</option>
          <option value="tentative">Tentative</option>
          <option value="cancelled">Cancelled</option>
        </select>
      </Field>
    </div>
  )
}
