import type { CalendarItem, CalendarRights, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'

/** Somebody may put new events and tasks into this calendar. */
export function isCalendarWritable({ myRights: { mayReadItems, mayWriteAll, mayWriteOwn } }: CalendarItem): boolean {
  return mayReadItems && (mayWriteAll || mayWriteOwn)
}

/** Whether the overview shows what is in this calendar. */
export function isCalendarVisible({ isSubscribed, isVisible }: CalendarItem): boolean {
  return isSubscribed && isVisible
}

/** The calendar that new events and tasks go into: the one that is shown, if it takes them. */
export function defaultCalendarId(calendars: CalendarItem[], shown: string): string | undefined {
  const writable = calendars.filter(isCalendarWritable)
  const found = writable.find(({ id }) => id === shown) ?? writable.find(({ isDefault }) => isDefault) ?? writable[0]
  return found?.id
}

export function canWriteAccount(source: CalendarSource | undefined, accountId: string): boolean {
  if (!source?.writable) return false
  return source.accounts.some(({ id, readOnly }) => id === accountId && !readOnly)
}

/** Whether the user's reminders are the user's own: Stalwart has one set for all who share a calendar. */
export function hasOwnReminders({ legacyCalendarAlerts, primaryAccountId }: CalendarSource, account: string): boolean {
  return !legacyCalendarAlerts || account === primaryAccountId
}

/** The event lies in calendars that are all known here, each with these rights. */
export function allowsEvent(
  { calendarIds }: EventSummary,
  calendars: CalendarItem[],
  allows: (rights: CalendarRights) => boolean,
): boolean {
  const its = calendarIds.map((id) => calendars.find((calendar) => calendar.id === id))
  return its.length > 0 && its.every((calendar) => calendar?.myRights.mayReadItems && allows(calendar.myRights))
}
