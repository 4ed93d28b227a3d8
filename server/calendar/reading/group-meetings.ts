import type { PublicAccount } from '../../../shared/accounts/session.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { senderAddresses } from '../../jmap/sender-addresses.ts'
import { address } from '../entries/guest-address.ts'
import type { CalendarsJmap } from './calendars.ts'

/** The calendar accounts of the groups to which the user belongs. */
export function groupAccounts(connection: JmapConnection): PublicAccount[] {
  return connection.session.calendarAccounts.filter(({ id }) => isGroupMember(connection, id))
}

/** The addresses of these groups. Stalwart treats them like further addresses of the user. */
export async function groupAddresses({ connection, isStalwart }: CalendarsJmap): Promise<string[]> {
  const groups = isStalwart ? groupAccounts(connection) : []
  return (await Promise.all(groups.map((group) => addressesOfGroup(connection, group)))).flat()
}

export async function addressesOfGroup(connection: JmapConnection, { id, name }: PublicAccount): Promise<string[]> {
  return [address(name), ...(await senderAddresses(connection, id))]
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
export async function isFromGroup(calendars: CalendarsJmap, event: JsonObject): Promise<boolean> {
  return (await organizingGroups(calendars)).includes(address(event.organizerCalendarAddress))
}

export async function withOrigins(calendars: CalendarsJmap, events: JsonObject[]): Promise<JsonObject[]> {
  const groups = await organizingGroups(calendars)
  if (groups.length === 0) return events
  return events.map((event) =>
    groups.includes(address(event.organizerCalendarAddress)) ? { ...event, isOrigin: false } : event,
  )
}

/** The addresses of groups whose meetings are only copies in this account. */
async function organizingGroups(calendars: CalendarsJmap): Promise<string[]> {
  const isOwnAccount = calendars.accountId === calendars.connection.session.primaryCalendarAccountId
  return isOwnAccount ? groupAddresses(calendars) : []
}
