import { useState } from 'react'
import type { EventEditorView } from '../../../shared/calendar/calendar.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { changedFields, type FormState } from '../../ui/use-form.ts'
import type { EventForm } from './event-form.ts'

export interface GuestNoticeChoice {
  /** Mail can be sent. */
  available: boolean
  tells: boolean
  choose(tells: boolean): void
  /** There are guests whom it concerns. */
  isOpen: boolean
  /** Whether mail goes out when the event is saved as it stands in the form, and when it is deleted. */
  ofChange: boolean
  ofEnd: boolean
}

/** What guests do not see of an event. */
const OWN_FIELDS: (keyof EventForm)[] = ['calendarIds', 'freeBusyStatus', 'reminder', 'clearOverrides']

function hasGuests({ attendees }: Pick<EventForm, 'attendees'>): boolean {
  return attendees.some(({ organizer }) => !organizer)
}

/** Of what is over nobody is told. */
function isAhead({ end, timeZone }: Pick<EventForm, 'end' | 'timeZone'>): boolean {
  return Temporal.PlainDateTime.from(end).toZonedDateTime(timeZone || localTimeZone()).epochMilliseconds > Date.now()
}

/** Guests hear of what becomes of an event wherever mail can be sent, unless the user decides otherwise. */
export function useGuestNotice(
  { values, initialValues }: Pick<FormState<EventForm>, 'values' | 'initialValues'>,
  view: EventEditorView | undefined,
  available: boolean,
): GuestNoticeChoice {
  const [wanted, setWanted] = useState(true)
  const tells = wanted && available
  const isSeries = (view?.scope === 'series' && view.recurring) || 'interval' in values.repeat
  const concerns = (form: EventForm) => isSeries || isAhead(form)
  const ofEnd = view !== undefined && hasGuests(initialValues) && concerns(initialValues)
  const ofChange = (hasGuests(initialValues) || hasGuests(values)) && concerns(values)
  const isSeen = !view || changedFields(initialValues, values).some((field) => !OWN_FIELDS.includes(field))
  return {
    available,
    tells,
    choose: setWanted,
    isOpen: ofChange || ofEnd,
    ofChange: tells && ofChange && isSeen,
    ofEnd: tells && ofEnd,
  }
}
