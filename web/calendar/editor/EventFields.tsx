/*
 * Lays out the fields of the event form for new events, single occurrences and whole series. The
 * sections read their values from the shared form state and report edits back to it as partial
 * changes. The scope of the loaded view and the rights on the account decide which sections appear
 * and which are locked. Two kinds of keys remount sections whose local state would no longer fit
 * the form.
 */
import type { ReactNode } from 'react'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { canEditReminders, hasOwnReminders } from '../../events/calendar-rights.ts'
import { isFormatted } from '../../safe-html/description-text.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { CalendarPicker } from '../entry/CalendarPicker.tsx'
import { RepeatFields, type RepeatLabels } from '../entry/RepeatFields.tsx'
import { AvailabilityPanel } from './AvailabilityPanel.tsx'
import type { EditorProps } from './editor-props.ts'
import { type EventForm, guestAddresses } from './event-form.ts'
import { Guests } from './Guests.tsx'
import { Locations } from './Locations.tsx'
import { ReminderPicker } from './ReminderPicker.tsx'
import { TimeFields } from './TimeFields.tsx'

const REPEAT_LABELS: RepeatLabels = {
  label: 'Repeat',
  ariaLabel: 'Event repeat',
  keep: 'Keep existing pattern',
  // The unit is inserted as it comes, so "weeks" gives "Every (weeks)".
  every: (unit) => `Every (${unit})`,
  interval: { ariaLabel: 'Repeat interval', max: 365 },
  ends: { label: 'Repeat ends', ariaLabel: 'Repeat ends', never: 'Never', after: 'After a number of events' },
  count: { ariaLabel: 'Repeat occurrences', max: 1000 },
}

interface EventFieldsProps extends Pick<EditorProps, 'source' | 'account' | 'calendars' | 'zone'> {
  form: FormState<EventForm>
  /** Undefined for a new event. */
  view?: EventEditorView
  /** The attachments. */
  children: ReactNode
}

/**
 * `TimeFields` and `Reminder` use `form.resetCount` as their key. When the count changes, they
 * mount again and lose any local state, so they start from the values now in the form. Keep the
 * key on any section that holds its own copy of a value.
 */
export function EventFields({ form, view, source, account, calendars, zone, children }: EventFieldsProps) {
  const { values, change } = form
  // False for a new event, which has no view. For an occurrence, the repeat pattern, the calendars
  // and the visibility are locked, and the option to clear exceptions is hidden, because these
  // belong to the whole series.
  const isOccurrence = view?.scope === 'occurrence'
  const isOwnAccount = account === source.primaryAccountId
  const owner = isOwnAccount ? undefined : source.accounts.find(({ id }) => id === account)?.name
  // The availability panel needs at least one guest and an account that the source lists as
  // supporting the check. Its key holds the time and the guests, so changing either mounts a new
  // panel without results. Moving the start from 14:00 to 15:00 thus removes a "Free for this
  // time" that was meant for 14:00, while editing the title keeps it.
  return (
    <>
      {view?.recurring && (
        <p className="note">
          {isOccurrence
            ? 'Changes apply only to the selected occurrence.'
            : 'Changes apply to the entire repeating series.'}
        </p>
      )}
      <Field label="Title">
        <input
          data-autofocus
          type="text"
          dir="auto"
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
            labels={REPEAT_LABELS}
            value={values.repeat}
            canKeep={view?.recurring === true}
            disabled={isOccurrence}
            onChange={(repeat) => change({ repeat })}
          />
          {view?.fields.hasOverrides && !isOccurrence && (
            <CheckField
              label="Clear existing exceptions if changing the series timing or repeat pattern"
              {...form.checkbox('clearOverrides')}
            />
          )}
          <Locations
            locations={values.locations}
            sharesAllNames={source.legacyCalendarAlerts}
            onChange={(locations) => change({ locations })}
          />
          {(isOwnAccount || owner?.includes('@') || values.attendees.length > 0) && (
            <Guests
              guests={values.attendees}
              isOccurrence={isOccurrence}
              owner={owner}
              onChange={(attendees) => change({ attendees })}
            />
          )}
          {values.attendees.length > 0 && source.availabilityAccounts.includes(account) && (
            <AvailabilityPanel key={availabilityKey(account, values)} {...{ source, account, zone }} fields={values} />
          )}
        </div>
        <div className="form">
          <CalendarPicker
            legend={isOccurrence ? 'Calendars · for the entire series' : 'Calendars'}
            calendars={calendars}
            selected={values.calendarIds}
            disabled={isOccurrence}
            onChange={(calendarIds) => change({ calendarIds })}
          />
          <Reminder key={form.resetCount} form={form} view={view} source={source} account={account} />
          <StatusFields form={form} isOccurrence={isOccurrence} />
          {source.legacyCalendarAlerts && values.privacy !== 'public' && (
            <p className="note">This mail server shows private events in full to everyone who shares the calendar.</p>
          )}
          <Field label="Description">
            <textarea
              dir="auto"
              aria-label="Event description"
              rows={5}
              maxLength={50_000}
              {...form.text('description')}
            />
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

/** The results apply only to this time and these guests. */
function availabilityKey(account: string, form: EventForm): string {
  const { start, end, timeZone, allDay } = form
  // JSON keeps the parts apart, which plain joining would not: the guests "ab" and "c" give
  // another key than "a" and "bc". A new field that affects the checked time must be added here,
  // or old results stay visible.
  return JSON.stringify([account, start, end, timeZone, allDay, guestAddresses(form)])
}

interface SectionProps {
  form: FormState<EventForm>
}

function Reminder({
  form,
  view,
  source,
  account,
}: SectionProps & Pick<EventFieldsProps, 'view' | 'source' | 'account'>) {
  const current = view?.fields.reminderSummary
  // An occurrence that still follows the default reminders can't be customized on its own. The
  // whole fieldset is then disabled, with a note that points to the series.
  const usesSeriesDefaults = view?.scope === 'occurrence' && current?.mode === 'default'
  const isOwn = hasOwnReminders(source, account)
  // Reminders can be chosen for any new event. The right to edit them matters only for a stored
  // one.
  const canChange = !view || canEditReminders(source, account)
  // Disabling the fieldset also disables the native controls inside it, so the picker needs no
  // flag of its own. For a stored event, the view says whether defaults are available. For a new
  // one, this depends on whether the account has its own reminders.
  return (
    <fieldset className="form" disabled={usesSeriesDefaults || !canChange}>
      {usesSeriesDefaults && <p className="note">Change the series reminders before customizing this occurrence.</p>}
      {!canChange && <p className="note">This calendar does not allow changing your reminders.</p>}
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

/**
 * Only the visibility is locked for an occurrence. Its status and whether it shows as busy can
 * differ from the series, so a single date can be cancelled or marked as free.
 */
function StatusFields({ form, isOccurrence }: SectionProps & { isOccurrence: boolean }) {
  return (
    <div className="entry-choices">
      <Field label="Show as">
        <select aria-label="Event availability" {...form.text('freeBusyStatus')}>
          <option value="busy">Busy</option>
          <option value="free">Free</option>
        </select>
      </Field>
      <Field label="Visibility">
        <select aria-label="Event visibility" disabled={isOccurrence} {...form.text('privacy')}>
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
