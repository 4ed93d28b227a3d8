import { isDeepStrictEqual } from 'node:util'
import { type OverridePatch, overrideAt, overridesOf, rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/lib/json.ts'
import { address, participantAddress } from './guest-address.ts'

type Place = [id: string, guest: JsonObject]

function placesOf({ participants }: JsonObject): Place[] {
  return object(participants) ? Object.entries(participants).filter((place): place is Place => object(place[1])) : []
}

const byAddress = (places: Place[]) => new Map(places.map((place) => [participantAddress(place[1]), place]))

export function isHost({ roles }: JsonObject): boolean {
  return trueKeys(roles).some((role) => role === 'owner' || role === 'chair')
}

/** Whether anybody takes part but the organizer, whom other programs also name where there is nobody to invite. */
export function hasGuests(event: JsonObject): boolean {
  return placesOf(event).some(([, place]) => !isHost(place))
}

/**
 * The guests of a date for which somebody has answered alone: the main peer then keeps nobody for it but this guest and
 * the organizer, under other keys.
 */
export function answeredGuests({ participants }: JsonObject, exception: OverridePatch): JsonObject {
  if (!object(participants)) return {}
  const invited = invitedOf(participants)
  const answers = placesOf(exception).flatMap(([, guest]) => {
    const [id, place] = invited.get(participantAddress(guest)) ?? []
    const { participationStatus } = guest
    return id === undefined || participationStatus === undefined ? [] : [[id, { ...place, participationStatus }]]
  })
  return { ...participants, ...Object.fromEntries(answers) }
}

/** An exception with a place for everybody. Those who have not answered it alone have no answer there but that to all. */
export function withPlaces(exception: OverridePatch, series: JsonObject): OverridePatch {
  const named = byAddress(placesOf(exception))
  const others = placesOf(series)
    .filter(([, guest]) => !named.has(participantAddress(guest)))
    .map(([id, { participationStatus: _, ...guest }]) => [id, guest])
  if (others.length === 0) return exception
  return { ...exception, participants: { ...(exception.participants as JsonObject), ...Object.fromEntries(others) } }
}

/** A series can have thousands of guests, and as many dates that are looked at. */
const invitations = new WeakMap<JsonObject, Map<string, Place>>()

function invitedOf(participants: JsonObject): Map<string, Place> {
  const invited = invitations.get(participants) ?? byAddress(placesOf({ participants }))
  invitations.set(participants, invited)
  return invited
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

/**
 * An event without what guests answer, be it to all of its dates or to one, of which the main peer then makes an exception
 * that says nothing else.
 */
export function withoutAnswers({ updated: _, ...event }: JsonObject): JsonObject {
  const unanswered = ({ participants, ...members }: JsonObject): JsonObject => {
    if (!object(participants)) return { ...members, ...(participants !== undefined && { participants }) }
    const guests = Object.entries(participants).map(([id, guest]) => {
      const { participationStatus: __, expectReply: ___, ...place } = object(guest) ? guest : {}
      // Telling a guest of a change puts the address into small letters.
      return [id, { ...place, calendarAddress: address(place.calendarAddress) }]
    })
    return { ...members, participants: Object.fromEntries(guests) }
  }
  const dates = Object.entries(overridesOf(event)).flatMap(([date, patch]) => {
    const { updated: __, ...exception } = patch
    const isAnswer = object(patch.participants) && Object.keys(exception).every((name) => OF_ANSWERS.includes(name))
    return isAnswer ? [] : [[date, unanswered(exception)]]
  })
  return { ...unanswered(event), recurrenceOverrides: Object.fromEntries(dates) }
}
const OF_ANSWERS = ['participants', 'organizerCalendarAddress', 'sequence']

/** A guest as the organizer's mail server tells of a change whom it would pass over. */
type Told = (guest: JsonObject) => JsonObject

/**
 * Other programs expect no reply once somebody has answered, and then nothing is told. An address with capital letters gets
 * its mail, but is not found among the calendars of the server.
 */
const reached: Told = (guest) => {
  if (isHost(guest)) return guest
  const { calendarAddress, expectReply } = guest
  const isWritten = typeof calendarAddress === 'string' && calendarAddress !== calendarAddress.toLowerCase()
  return {
    ...guest,
    ...(expectReply === false && { expectReply: true }),
    ...(isWritten && { calendarAddress: calendarAddress.toLowerCase() }),
  }
}

/** Who has declined hears of nothing more until asked anew. */
const askedAnew: Told = (guest) => {
  const told = reached(guest)
  return told.participationStatus === 'declined' && !isHost(guest)
    ? { ...told, participationStatus: 'needs-action' }
    : told
}

/** Whether somebody who leaves, or whose event ends, would not hear of it. */
export function isPassedOver(guest: JsonObject): boolean {
  return !isDeepStrictEqual(askedAnew(guest), guest)
}

/** Of a meeting that came with a file only those are told who have not answered yet. */
const askedFirst: Told = (guest) => ({
  ...reached(guest),
  ...(!isHost(guest) && { participationStatus: 'needs-action' }),
})

interface Reached {
  /** Who is no guest after the change. */
  leaving?: JsonObject[]
  /** The mail server has never told anybody of the event. */
  isFirst?: boolean
}

/** A change of whole members of one's own event, after which the mail server tells all of its guests what happens. */
export function reachingAll(
  event: JsonObject,
  patch: JsonObject,
  { leaving = [], isFirst = false }: Reached = {},
): JsonObject {
  if (event.isOrigin !== true) return patch
  const after = { ...event, ...patch }
  const gone = leaving.map(participantAddress)
  const isNewTime = TIMES.some((name) => name in patch && !isDeepStrictEqual(patch[name], event[name]))
  const tell = (isAsked: boolean): Told => {
    if (isFirst) return askedFirst
    return (guest) => (isAsked || gone.includes(participantAddress(guest)) ? askedAnew(guest) : reached(guest))
  }
  const overrides = overridesOf(after)
  const told = Object.entries(overrides).map(([date, exception]) => {
    const isMoved = !isDeepStrictEqual(timesOf(event, date), timesOf(after, date))
    return [date, withGuestsTold(exception, tell(isNewTime || isMoved))]
  })
  const { participants } = withGuestsTold(after, tell(isNewTime))
  const { recurrenceOverrides, ...version } = withNewVersion({
    ...after,
    recurrenceOverrides: Object.fromEntries(told),
  })
  return {
    ...patch,
    ...version,
    ...(!isDeepStrictEqual(participants, after.participants) && { participants }),
    ...(!isDeepStrictEqual(recurrenceOverrides, overrides) && { recurrenceOverrides }),
  }
}

/**
 * The main peer tells of a single date under the next number of its version, but does not keep that number. Guests would
 * pass over whatever came later under the old one, so the series and its dates go on to the next together.
 */
export function withNewVersion(event: JsonObject): {
  sequence?: number
  recurrenceOverrides: Record<string, OverridePatch>
} {
  const overrides = overridesOf(event)
  const versions = Object.values(overrides).flatMap((exception) => ('sequence' in exception ? exception.sequence : []))
  if (versions.length === 0) return { recurrenceOverrides: overrides }
  const next = Math.max(...[event.sequence, ...versions].map((version) => Number(version ?? 0))) + 1
  const dates = Object.entries(overrides).map(([date, exception]) => [
    date,
    'sequence' in exception ? { ...exception, sequence: next } : exception,
  ])
  return { sequence: next, recurrenceOverrides: Object.fromEntries(dates) }
}

const TIMES = ['start', 'duration', 'timeZone', 'recurrenceRule']

/** The guests of an event and of its exceptions with the answers that they had given `before`. */
export function withAnswersOf(before: JsonObject, event: JsonObject): JsonObject {
  const { participants, recurrenceOverrides } = event
  const dates = Object.entries(overridesOf(event)).map(([date, exception]) => [
    date,
    { ...exception, ...withAnswersOf(overrideAt(before, date) ?? {}, exception) },
  ])
  return {
    ...(object(participants) && { participants: answeredAs(before, event) }),
    ...(object(recurrenceOverrides) && { recurrenceOverrides: Object.fromEntries(dates) }),
  }
}

function answeredAs(before: JsonObject, event: JsonObject): JsonObject {
  const known = byAddress(placesOf(before))
  const places = placesOf(event).map(([id, guest]) => {
    const { participationStatus } = known.get(participantAddress(guest))?.[1] ?? guest
    return [id, { ...guest, ...(participationStatus !== undefined && { participationStatus }) }]
  })
  return Object.fromEntries(places)
}

function timesOf(series: JsonObject, date: string): unknown[] {
  const { start = date, duration = series.duration } = overrideAt(series, date) ?? {}
  return [start, duration]
}

function withGuestsTold(event: JsonObject, tell: Told): JsonObject {
  if (!object(event.participants)) return event
  const places = Object.entries(event.participants).map(([id, guest]) => [id, object(guest) ? tell(guest) : guest])
  return { ...event, participants: Object.fromEntries(places) }
}
