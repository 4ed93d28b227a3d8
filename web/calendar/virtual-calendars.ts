import type { CalendarItem, CalendarRights, EventPage, EventSummary } from '../../shared/calendar/calendar.ts'
import type { FeedEvent, FeedSubscription } from '../../shared/calendar/calendar-feeds.ts'
import type { TaskPage } from '../../shared/calendar/tasks.ts'
import type { BirthdayOccurrence } from '../../shared/contacts/birthdays.ts'
import { randomUuid } from '../lib/random-id.ts'

/** An occurrence of an event in a subscribed calendar, as the views display it. */
export interface SubscribedEvent extends EventSummary {
  subscription: {
    id: string
    name: string
    /** The description of the event. */
    description: string
    /** In milliseconds since the epoch. 0 if the calendar has never loaded. */
    lastSuccessAt: number
    /** Whether the last refresh failed. */
    stale: boolean
  }
}

/** The birthday of a contact, as the views display it. */
export interface BirthdayEvent extends EventSummary {
  /** `accountId` is the account of the contact. */
  birthday: BirthdayOccurrence & { accountId: string }
}

export const FEED_CALENDAR_PREFIX = 'tavro:feed:'
export const BIRTHDAYS_CALENDAR_ID = 'tavro:contact-birthdays'
const MINT = '#83d9b0'

const READ_ONLY: CalendarRights = {
  mayReadFreeBusy: false,
  mayReadItems: true,
  mayWriteAll: false,
  mayWriteOwn: false,
  mayUpdatePrivate: false,
  mayRSVP: false,
  mayShare: false,
  mayDelete: false,
}

/** Properties of all virtual calendars. Tavro displays them like calendars, but the mail server doesn't have them. */
const VIRTUAL_CALENDAR = { timeZone: null, isDefault: false, isSubscribed: true, myRights: READ_ONLY }

/** Properties of all events in virtual calendars. */
const VIRTUAL_EVENT = { status: 'confirmed', privacy: 'private', baseEventId: null, isDraft: false, isOrigin: false }

export const BIRTHDAYS_CALENDAR: CalendarItem = {
  ...VIRTUAL_CALENDAR,
  id: BIRTHDAYS_CALENDAR_ID,
  name: 'Contact birthdays',
  description: 'Dates from subscribed contacts',
  color: MINT,
  isVisible: true,
  sortOrder: 100_000,
}

export function isFeedCalendarId(id: string | undefined): boolean {
  return id?.startsWith(FEED_CALENDAR_PREFIX) ?? false
}

/** Whether the calendar is a virtual one, which is read-only. */
export function isVirtualCalendarId(id: string): boolean {
  return id === BIRTHDAYS_CALENDAR_ID || isFeedCalendarId(id)
}

export function feedCalendarRecord({ id, name, color, visible: isVisible }: FeedSubscription): CalendarItem {
  const calendar = { id: FEED_CALENDAR_PREFIX + id, name, color, isVisible }
  return { ...VIRTUAL_CALENDAR, ...calendar, description: 'Subscribed calendar', sortOrder: 90_000 }
}

export function newFeedRecord(): FeedSubscription {
  return { id: randomUuid(), revision: '', name: '', url: '', color: MINT, visible: true, refreshMinutes: 60 }
}

export function subscribedEvent(
  accountId: string,
  { id: feedId, name }: FeedSubscription,
  event: FeedEvent,
  { lastSuccessAt, stale }: Pick<SubscribedEvent['subscription'], 'lastSuccessAt' | 'stale'>,
): SubscribedEvent {
  return {
    ...event,
    ...VIRTUAL_EVENT,
    id: `feed:${JSON.stringify([accountId, feedId, event.id])}`,
    calendarIds: [FEED_CALENDAR_PREFIX + feedId],
    subscription: { id: feedId, name, description: event.description, lastSuccessAt, stale },
  }
}

export function birthdayEvent(accountId: string, occurrence: BirthdayOccurrence): BirthdayEvent {
  return {
    ...VIRTUAL_EVENT,
    id: `birthday:${JSON.stringify([accountId, occurrence.id])}`,
    uid: occurrence.uid,
    calendarIds: [BIRTHDAYS_CALENDAR_ID],
    title: `${occurrence.name}'s birthday`,
    location: '',
    start: `${occurrence.date}T00:00:00`,
    duration: 'P1D',
    timeZone: null,
    showWithoutTime: true,
    recurrenceId: null,
    recurring: true,
    birthday: { ...occurrence, accountId },
  }
}

export function isSubscribedEvent(event: EventSummary): event is SubscribedEvent {
  return 'subscription' in event
}

export function isBirthdayEvent(event: EventSummary): event is BirthdayEvent {
  return 'birthday' in event
}

/** The empty response for a calendar that the mail server doesn't have. */
export function emptyPage(): EventPage & TaskPage {
  return { items: [], tasks: [], scanned: 0, queryState: '', total: null, nextPosition: null }
}
