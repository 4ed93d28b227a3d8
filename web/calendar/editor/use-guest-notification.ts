import { useState } from 'react'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { changedFields, type FormState } from '../../ui/use-form.ts'
import type { EventForm } from './event-form.ts'

export interface GuestNotification {
  /** Whether mail can be sent to guests. */
  isAvailable: boolean
  isEnabled: boolean
  setEnabled(enabled: boolean): void
  /** Whether saving or deleting the event concerns any guests. */
  isRelevant: boolean
  /** Whether guests are notified if the event is saved with the form's current values, and if it is deleted. */
  notifiesOnSave: boolean
  notifiesOnDelete: boolean
}

/** Guests don't see these fields. */
const PRIVATE_FIELDS: (keyof EventForm)[] = ['calendarIds', 'freeBusyStatus', 'reminder', 'clearOverrides']

function hasGuests({ attendees }: Pick<EventForm, 'attendees'>): boolean {
  return attendees.some(({ organizer }) => !organizer)
}

/** Guests aren't notified about past events. */
function isUpcoming({ end, timeZone }: Pick<EventForm, 'end' | 'timeZone'>): boolean {
  return Temporal.PlainDateTime.from(end).toZonedDateTime(timeZone || localTimeZone()).epochMilliseconds > Date.now()
}

const isCanceled = ({ status }: Pick<EventForm, 'status'>) => status === 'cancelled'

/**
 * By default, guests are notified of changes if mail can be sent. Changes to a canceled event would only cancel it for
 * them again.
 */
export function useGuestNotification(
  { values, initialValues }: Pick<FormState<EventForm>, 'values' | 'initialValues'>,
  view: EventEditorView | undefined,
  isAvailable: boolean,
): GuestNotification {
  const [isSelected, setIsSelected] = useState<boolean>()
  const isEnabled = (isSelected ?? !(isCanceled(initialValues) && isCanceled(values))) && isAvailable
  const isSeries = (view?.scope === 'series' && view.recurring) || 'interval' in values.repeat
  const matters = (form: EventForm) => isSeries || isUpcoming(form)
  const canNotifyOnDelete = view !== undefined && hasGuests(initialValues) && matters(initialValues)
  const canNotifyOnSave = (hasGuests(initialValues) || hasGuests(values)) && matters(values)
  const hasVisibleChange =
    !view || changedFields(initialValues, values).some((field) => !PRIVATE_FIELDS.includes(field))
  return {
    isAvailable,
    isEnabled,
    setEnabled: setIsSelected,
    isRelevant: canNotifyOnSave || canNotifyOnDelete,
    notifiesOnSave: isEnabled && canNotifyOnSave && hasVisibleChange,
    notifiesOnDelete: isEnabled && canNotifyOnDelete,
  }
}
