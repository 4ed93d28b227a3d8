import { useState } from 'react'
import type { EventEditorView, GuestEntry } from '../../../shared/calendar.ts'
import { changedFields, type FormState } from '../../ui/use-form.ts'
import type { EventForm } from './event-form.ts'

export interface GuestNoticeChoice {
  /** Mail can be sent. */
  available: boolean
  tells: boolean
  choose(tells: boolean): void
  hasGuests: boolean
  /** Whether mail goes out when the event is saved as it stands in the form, and when it is deleted. */
  ofChange: boolean
  ofEnd: boolean
}

/** What guests do not see of an event. */
const OWN_FIELDS: (keyof EventForm)[] = ['calendarIds', 'freeBusyStatus', 'reminder', 'clearOverrides']

const isInvited = (guests: GuestEntry[] = []) => guests.some(({ organizer }) => !organizer)

/** Guests hear of what becomes of an event wherever mail can be sent, unless the user decides otherwise. */
export function useGuestNotice(
  { values, shown }: Pick<FormState<EventForm>, 'values' | 'shown'>,
  view: EventEditorView | undefined,
  available: boolean,
): GuestNoticeChoice {
  const [wanted, choose] = useState(true)
  const tells = wanted && available
  const hadGuests = isInvited(view?.fields.attendees)
  const hasGuests = hadGuests || isInvited(values.attendees)
  const isSeen = !view || changedFields(shown, values).some((field) => !OWN_FIELDS.includes(field))
  return { available, tells, choose, hasGuests, ofChange: tells && hasGuests && isSeen, ofEnd: tells && hadGuests }
}
