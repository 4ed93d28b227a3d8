import type { InvitationParticipant } from '../../../shared/calendar/calendar-mail.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/lib/json.ts'
import { calendarAddress } from './calendar-address.ts'

/** Under which addresses the user takes part. */
export function ownAddresses(identities: JsonObject[]): ReadonlySet<string> {
  return new Set(identities.map((identity) => calendarAddress(identity.calendarAddress)).filter(Boolean))
}

export function ownParticipants({ participants }: JsonObject, own: ReadonlySet<string>): InvitationParticipant[] {
  return Object.entries(object(participants) ? participants : {}).flatMap(([participantId, place]) => {
    if (!object(place) || trueKeys(place.roles).includes('owner')) return []
    if (!own.has(calendarAddress(place.calendarAddress))) return []
    const name = typeof place.name === 'string' ? place.name.slice(0, 1000) : ''
    return [{ participantId, name, address: String(place.calendarAddress), status: statusOf(place) }]
  })
}

export const statusOf = ({ participationStatus }: JsonObject) => String(participationStatus || 'needs-action')
