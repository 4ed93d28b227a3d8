/*
 * Connects the calendar source to the generic manager dialog. `useManager` receives the functions
 * that read, write and convert calendars, and returns the selected item with its form state. The
 * dialog gets that whole manager, while the fields inside it get only the form and the item, so
 * both work on the same values.
 */
import type { CalendarItem, CalendarSettings } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { isCalendarWritable } from '../../events/calendar-rights.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { CheckField } from '../../ui/Field.tsx'
import { ManagerDialog } from '../../ui/manager/ManagerDialog.tsx'
import { type ManagerTexts, useManager } from '../../ui/manager/use-manager.ts'
import { CalendarFields } from './CalendarFields.tsx'
import { NEW_CALENDAR_COLOR } from './calendar-colors.ts'
import './calendar-manager.css'

interface CalendarManagerDialogProps {
  source: CalendarSource
  account: string
  onClose(): void
  /** Called after a calendar was changed or deleted. */
  onChanged(id: string, deleted: boolean): void
}

const TEXTS: ManagerTexts = {
  label: 'Calendar',
  short: 'calendar',
  create: 'Create a new calendar',
  choose: 'Choose a calendar',
  save: 'Save calendar',
  saving: 'Saving...',
  discard: 'Discard changes',
  discardQuestion: 'Discard unsaved calendar changes?',
  reload: 'Reload calendars',
  notSaved: 'Calendar settings could not be saved.',
  default: {
    defaultNote: 'Default for new events.',
    hint: 'Use this calendar for new events when no calendar filter is selected.',
    buttonLabel: 'Make default calendar',
  },
  onlyEmpty: 'Only empty calendars can be deleted. Events and tasks must be moved first.',
  delete: { question: (name) => `Delete the empty calendar "${name}"?`, confirm: 'Confirm delete calendar' },
}

/** Creates, changes and deletes the calendars of an account. */
export function CalendarManagerDialog({ source, account, onClose, onChanged }: CalendarManagerDialogProps) {
  const manager = useManager<CalendarItem, Required<CalendarSettings>>({
    texts: TEXTS,
    toForm,
    // Reading passes on an abort signal, but the write below doesn't, so a change that has been
    // sent isn't canceled through it.
    read: (signal) => source.manager(account, signal),
    write: (change) => source.manage(account, change),
    onChanged,
  })
  // `calendar` is undefined while a new one is being created. The subscription checkbox is then
  // left out, and `mayBeDefault` is false because undefined isn't strictly true.
  const { item: calendar, form } = manager
  // The subscription checkbox has to stay outside `CalendarFields`, whose fieldset is disabled for
  // unsubscribed calendars. Inside it, nobody could subscribe again.
  return (
    <ManagerDialog
      manager={manager}
      className="calendar-manager"
      area="YOUR CALENDARS"
      title="Manage calendars"
      closeLabel="Close calendar settings"
      noteOf={({ isSubscribed }) => (isSubscribed ? '' : ' (Not subscribed)')}
      mayBeDefault={calendar?.isSubscribed === true && isCalendarWritable(calendar)}
      onClose={onClose}
    >
      {calendar?.hasFixedSettings ? (
        <p>Only people who may edit this calendar can change its settings.</p>
      ) : (
        <>
          {calendar && <CheckField label="Subscribe to this calendar" {...form.checkbox('isSubscribed')} />}
          <CalendarFields form={form} calendar={calendar} />
        </>
      )}
    </ManagerDialog>
  )
}

/**
 * Without an item, this returns the starting values of a new calendar: subscribed, visible and in
 * the browser's time zone.
 */
function toForm(calendar?: CalendarItem): Required<CalendarSettings> {
  if (!calendar)
    return { name: '', color: NEW_CALENDAR_COLOR, timeZone: localTimeZone(), isSubscribed: true, isVisible: true }
  // Copies just the editable settings, so that properties such as `isDefault` stay out of the
  // form. A null color is kept, which preserves the automatic color.
  const { name, color, timeZone, isSubscribed, isVisible } = calendar
  return { name, color, timeZone, isSubscribed, isVisible }
}
