import type { CalendarItem, CalendarRights, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'

/** Whether new events and tasks can be added to this calendar. */
export function isCalendarWritable({ myRights: { mayReadItems, mayWriteAll, mayWriteOwn } }: CalendarItem): boolean {
  return mayReadItems && (mayWriteAll || mayWriteOwn)
}

/** Whether the entries of this calendar are shown in the overview. */
export function isCalendarVisible({ isSubscribed, isVisible }: CalendarItem): boolean {
  return isSubscribed && isVisible
}

/**
 * Returns the calendar for new events and tasks: the displayed one if it is writable, otherwise the default calendar.
 */
export function defaultCalendarId(calendars: CalendarItem[], displayedId: string): string | undefined {
  const writable = calendars.filter(isCalendarWritable)
  const calendar =
    writable.find(({ id }) => id === displayedId) ?? writable.find(({ isDefault }) => isDefault) ?? writable[0]
  return calendar?.id
}

export function canWriteAccount(source: CalendarSource | undefined, accountId: string): boolean {
  if (!source?.writable) return false
  return source.accounts.some(({ id, readOnly }) => id === accountId && !readOnly)
}

/** Whether the user has their own reminders. Stalwart has a single set for everyone who shares a calendar. */
export function hasOwnReminders({ legacyCalendarAlerts, primaryAccountId }: CalendarSource, account: string): boolean {
  return !legacyCalendarAlerts || account === primaryAccountId
}

/**
 * Whether the user may change the reminders of a saved event or task together with the rest of it. The members of a
 * group share its reminders, which nobody else could change.
 */
export function canEditReminders(source: CalendarSource, account: string): boolean {
  return hasOwnReminders(source, account) || source.groupAccounts.includes(account)
}

/** Whether all calendars of the event are known and have these rights. */
export function allowsEvent(
  { calendarIds }: EventSummary,
  calendars: CalendarItem[],
  allows: (rights: CalendarRights) => boolean,
): boolean {
  const eventCalendars = calendarIds.map((id) => calendars.find((calendar) => calendar.id === id))
  return (
    eventCalendars.length > 0 &&
    eventCalendars.every((calendar) => calendar?.myRights.mayReadItems && allows(calendar.myRights))
  )
}

/**
 * Whether the user could change the event if it weren't also in a calendar that they can't see. Its owner may have
 * selected several calendars.
 */
export function isAlsoInHiddenCalendar({ calendarIds }: EventSummary, calendars: CalendarItem[]): boolean {
  const visible = calendars.filter(({ id }) => calendarIds.includes(id))
  return visible.length < calendarIds.length && visible.some(isCalendarWritable)
}
