import type { InvitationParticipant } from '../../../shared/calendar/calendar-mail.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { address } from '../entries/guest-address.ts'
import { calendarAddress } from './calendar-address.ts'

/** The normalized addresses of the user's calendar identities. */
export function ownAddresses(identities: JsonObject[]): ReadonlySet<string> {
  return new Set(identities.map((identity) => calendarAddress(identity.calendarAddress)).filter(Boolean))
}

/**
 * The entries of the user among the guests. The organizer is not a guest. An entry of one of their `groups` only counts
 * if the user isn't invited personally: otherwise, they could accept for the whole group by mistake.
 */
export function ownParticipants(
  { participants }: JsonObject,
  own: ReadonlySet<string>,
  groups: readonly string[] = [],
): InvitationParticipant[] {
  const entries = Object.entries(objectOf(participants)).flatMap(([participantId, participant]) => {
    if (!isObject(participant) || trueKeys(participant.roles).includes('owner')) return []
    if (!own.has(calendarAddress(participant.calendarAddress))) return []
    const name = typeof participant.name === 'string' ? participant.name.slice(0, 1000) : ''
    return [{ participantId, name, address: String(participant.calendarAddress), status: statusOf(participant) }]
  })
  const personal = entries.filter((entry) => !groups.includes(address(entry.address)))
  return personal.length > 0 ? personal : entries
}

export const statusOf = ({ participationStatus }: JsonObject) => String(participationStatus || 'needs-action')
