import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { address } from '../entries/guest-address.ts'
import type { CalendarsJmap } from './calendars.ts'

/**
 * Whether a group to which the user belongs organizes an event in their own calendar. Stalwart takes them for the
 * organizer, since they may also use the group's address: if they deleted the event, it would cancel the meeting for
 * everyone.
 */
export function isFromGroup(calendars: CalendarsJmap, { organizerCalendarAddress }: JsonObject): boolean {
  const { accountId, connection, isStalwart } = calendars
  const { calendarAccounts, primaryCalendarAccountId } = connection.session
  if (!isStalwart || accountId !== primaryCalendarAccountId || calendarAccounts.length === 1) return false
  const organizer = address(organizerCalendarAddress)
  const group = calendarAccounts.find(({ id, name }) => id !== accountId && name.toLowerCase() === organizer)
  return group !== undefined && isGroupMember(connection, group.id)
}

/** Whether the account belongs to a group of the user, and isn't only shared with them. */
export function isGroupMember({ session }: JmapConnection, accountId: string): boolean {
  // Only members may create calendars, not those with whom somebody shares one.
  const capability = objectOf(session.accountCapabilities[accountId]?.[CALENDARS])
  return accountId !== session.primaryCalendarAccountId && capability.mayCreateCalendar === true
}

export function withOrigin(calendars: CalendarsJmap, event: JsonObject): JsonObject {
  return isFromGroup(calendars, event) ? { ...event, isOrigin: false } : event
}
