import type { CalendarItem, CalendarRights, EventSummary } from '../../shared/calendar.ts'

export { calendarForNew, canWriteAccount, isWritable } from '../events/calendar-rights.ts'

/** The event lies in calendars that are all known here, each with these rights. */
export function allowsEvent(
  { calendarIds }: EventSummary,
  calendars: CalendarItem[],
  allows: (rights: CalendarRights) => boolean,
): boolean {
  const its = calendarIds.map((id) => calendars.find((calendar) => calendar.id === id))
  return its.length > 0 && its.every((calendar) => calendar?.myRights.mayReadItems && allows(calendar.myRights))
}
