import type { PublicAccount } from '../../../shared/accounts/session.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { address } from '../entries/guest-address.ts'
import type { CalendarsJmap } from './calendars.ts'

/** The calendar accounts of the groups to which the user belongs. */
export function groupAccounts(connection: JmapConnection): PublicAccount[] {
  return connection.session.calendarAccounts.filter(({ id }) => isGroupMember(connection, id))
}

/** The addresses of these groups. Stalwart treats them like further addresses of the user. */
export function groupAddresses({ connection, isStalwart }: CalendarsJmap): string[] {
  return isStalwart ? groupAccounts(connection).map(({ name }) => address(name)) : []
}

/** Whether the account belongs to a group of the user, and isn't only shared with them. */
export function isGroupMember({ session }: JmapConnection, accountId: string): boolean {
  // Only members may create calendars, not those with whom somebody shares one.
  const capability = objectOf(session.accountCapabilities[accountId]?.[CALENDARS])
  return accountId !== session.primaryCalendarAccountId && capability.mayCreateCalendar === true
}

/**
 * Whether a group of the user organizes an event in their own calendar. If they deleted it, Stalwart would cancel the
 * meeting for everyone.
 */
export function isFromGroup(calendars: CalendarsJmap, { organizerCalendarAddress }: JsonObject): boolean {
  const isOwnAccount = calendars.accountId === calendars.connection.session.primaryCalendarAccountId
  return isOwnAccount && groupAddresses(calendars).includes(address(organizerCalendarAddress))
}

export function withOrigin(calendars: CalendarsJmap, event: JsonObject): JsonObject {
  return isFromGroup(calendars, event) ? { ...event, isOrigin: false } : event
}
