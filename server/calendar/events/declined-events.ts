import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { objectIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { groupAddresses } from '../reading/group-meetings.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { ownAddresses, ownParticipants } from '../scheduling/own-participants.ts'
import { CalendarIdentities } from '../writing/calendar-identities.ts'

const PROPERTIES = ['id', 'uid', 'participants', 'recurrenceOverrides']

/**
 * Lists of invitations with more guests than can be read. Outsiders can send these, and the calendar would wait for
 * them each time.
 */
const oversizedListsOf = perSignIn(() => new ExpiringCache<true>({ lifetimeMs: 10 * 60_000, maxSize: 16 }))

/**
 * Finds the listed events and occurrences that the user has declined, or the owner of a shared calendar. Lists are read
 * without guests, since these can be larger than everything else. Here, the guests of invitations are read, once for
 * each series. If that fails, no event counts as declined.
 */
export async function findDeclinedEvents(calendars: CalendarsJmap, listed: JsonObject[]): Promise<Set<JsonObject>> {
  const isInvitation = ({ '@type': type, isOrigin, status }: JsonObject) =>
    type !== 'Task' && isOrigin === false && status !== 'cancelled'
  const invitations = listed.filter(isInvitation)
  if (invitations.length === 0) return new Set()
  const ids = [...new Set(invitations.map(seriesIdOf))]
  const oversized = oversizedListsOf(calendars.connection.session)
  const key = JSON.stringify([calendars.accountId, ids])
  if (oversized.get(key)) return new Set()
  try {
    const request = calendars.call('CalendarEvent/get', { ids, properties: PROPERTIES, timeZone: 'UTC' })
    const [owners, response, groups] = await Promise.all([
      new CalendarIdentities(calendars).organizers(),
      request,
      groupAddresses(calendars),
    ])
    const addresses = ownAddresses(owners)
    const isDeclined = (event: JsonObject) => {
      const source = objectIn(response, seriesIdOf(event))
      if (!source || source.uid !== event.uid) return false
      const ownEntries = ownParticipants(occurrenceOf(source, event, calendars.isStalwart), addresses, groups)
      return ownEntries.length > 0 && ownEntries.every(({ status }) => status === 'declined')
    }
    return new Set(invitations.filter(isDeclined))
  } catch (error) {
    if (!(error instanceof Failure) || error.status === 401) throw error
    if (error.code === 'RESPONSE_TOO_LARGE') oversized.set(key, true)
    return new Set()
  }
}

const seriesIdOf = ({ id, baseEventId }: JsonObject) => String(baseEventId ?? id)

function occurrenceOf(source: JsonObject, { recurrenceId }: JsonObject, isStalwart: boolean): JsonObject {
  if (!recurrenceId) return source
  return occurrenceAt(source, String(recurrenceId), overrideAt(source, recurrenceId), isStalwart)
}
