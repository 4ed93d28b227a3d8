import { isDeepStrictEqual } from 'node:util'
import { type OverridePatch, overridesOf, rootOf } from '../../../shared/calendar-overrides.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/json.ts'
import { participantAddress } from './guest-address.ts'

type Place = [id: string, guest: JsonObject]

function placesOf({ participants }: JsonObject): Place[] {
  return object(participants) ? Object.entries(participants).filter((place): place is Place => object(place[1])) : []
}

const byAddress = (places: Place[]) => new Map(places.map((place) => [participantAddress(place[1]), place]))

export function isHost({ roles }: JsonObject): boolean {
  return trueKeys(roles).some((role) => role === 'owner' || role === 'chair')
}

/**
 * The guests of a date for which somebody has answered alone: the main peer then keeps nobody for it but this guest and
 * the organizer, under other keys.
 */
export function answeredGuests(series: JsonObject, exception: OverridePatch): JsonObject {
  const answers = byAddress(placesOf(exception))
  const guests = placesOf(series).map(([id, guest]) => {
    const status = answers.get(participantAddress(guest))?.[1].participationStatus
    return [id, status === undefined ? guest : { ...guest, participationStatus: status }]
  })
  return Object.fromEntries(guests)
}

/** An exception after a change of the guests of its series: whoever came or left did so on every date. */
export function withGuestsOf(exception: OverridePatch, before: JsonObject, after: JsonObject): OverridePatch {
  const guests = object(after.participants) ? after.participants : {}
  const isGone = (pointer: string) =>
    pointer.startsWith('participants/') && !Object.hasOwn(guests, rootOf(pointer.slice('participants/'.length)))
  const rest = Object.fromEntries(Object.entries(exception).filter(([pointer]) => !isGone(pointer)))
  if (!object(exception.participants)) return rest

  const [old, now] = [byAddress(placesOf(before)), byAddress(placesOf(after))]
  const own = placesOf(exception).flatMap(([id, guest]): Place[] => {
    const who = participantAddress(guest)
    const [known, kept] = [old.get(who), now.get(who)]
    if (!known) return [[id, guest]]
    return kept ? [isDeepStrictEqual(guest, known[1]) ? kept : [id, guest]] : []
  })
  const named = byAddress(own)
  const added = [...now].filter(([who]) => !old.has(who) && !named.has(who)).map(([, place]) => place)
  return { ...rest, participants: Object.fromEntries([...own, ...added]) }
}

/** Whether the mail server keeps a guest in the dark: other programs expect no reply once somebody has answered. */
export function isSilenced(guest: JsonObject): boolean {
  return guest.expectReply === false && !isHost(guest)
}

/** A change of whole members of one's own event, after which the mail server tells all of its guests what happens. */
export function reachingAll(event: JsonObject, patch: JsonObject): JsonObject {
  if (event.isOrigin !== true) return patch
  const after = { ...event, ...patch }
  const overrides = overridesOf(after)
  const heard = Object.entries(overrides).map(([date, exception]) => [
    date,
    { ...exception, ...heardGuests(exception) },
  ])
  const recurrenceOverrides = Object.fromEntries(heard)
  return {
    ...patch,
    ...heardGuests(after),
    ...(!isDeepStrictEqual(recurrenceOverrides, overrides) && { recurrenceOverrides }),
  }
}

function heardGuests(event: JsonObject): { participants?: JsonObject } {
  const places = placesOf(event)
  if (!places.some(([, guest]) => isSilenced(guest))) return {}
  const heard = places.map(([id, guest]) => [id, isSilenced(guest) ? { ...guest, expectReply: true } : guest])
  return { participants: Object.fromEntries(heard) }
}
