import type { CalendarItem, CalendarRights, EventPage, EventSummary } from '../../shared/calendar/calendar.ts'
import type { FeedEvent, FeedSubscription } from '../../shared/calendar/calendar-feeds.ts'
import type { TaskPage } from '../../shared/calendar/tasks.ts'
import type { BirthdayOccurrence } from '../../shared/contacts/birthdays.ts'
import { randomUuid } from '../lib/random-id.ts'

/** One date of an event in a subscribed calendar, as the views show it. */
export interface SubscribedEvent extends EventSummary {
  subscription: {
    id: string
    name: string
    /** The event's. */
    description: string
    /** In milliseconds; 0 for never. */
    lastSuccessAt: number
    /** The last attempt to read the calendar failed. */
    stale: boolean
  }
}

/** The birthday of a contact, as the views show it. */
export interface BirthdayEvent extends EventSummary {
  /** With the account that has the contact. */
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

/** What all of these calendars have in common: the mail server knows nothing of them. */
const ADDED = { timeZone: null, isDefault: false, isSubscribed: true, myRights: READ_ONLY }

/** The same of their events. */
const ADDED_EVENT = { status: 'confirmed', privacy: 'private', baseEventId: null, isDraft: false, isOrigin: false }

export const BIRTHDAYS_CALENDAR: CalendarItem = {
  ...ADDED,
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

/** Nothing can be written into it. */
export function isAddedCalendarId(id: string): boolean {
  return id === BIRTHDAYS_CALENDAR_ID || isFeedCalendarId(id)
}

export function feedCalendarRecord({ id, name, color, visible: isVisible }: FeedSubscription): CalendarItem {
  const calendar = { id: FEED_CALENDAR_PREFIX + id, name, color, isVisible }
  return { ...ADDED, ...calendar, description: 'Subscribed calendar', sortOrder: 90_000 }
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
    ...ADDED_EVENT,
    id: `feed:${JSON.stringify([accountId, feedId, event.id])}`,
    calendarIds: [FEED_CALENDAR_PREFIX + feedId],
    subscription: { id: feedId, name, description: event.description, lastSuccessAt, stale },
  }
}

export function birthdayEvent(accountId: string, occurrence: BirthdayOccurrence): BirthdayEvent {
  return {
    ...ADDED_EVENT,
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

/** What the mail server would answer for a calendar that it does not have. */
export function emptyPage(): EventPage & TaskPage {
  return { items: [], tasks: [], scanned: 0, queryState: '', total: null, nextPosition: null }
}
