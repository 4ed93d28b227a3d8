import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { foundObject } from '../../jmap/answers.ts'
import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { dateOfSeries } from '../recurrence/series-dates.ts'
import { ownAddresses, ownParticipants } from '../scheduling/own-participants.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'

const PROPERTIES = ['id', 'uid', 'participants', 'recurrenceOverrides']

/** Invitations whose guests are too many to be read. Strangers write them, and every look at the calendar would wait. */
const crowdedOf = perSignIn(() => new ShortMemory<true>({ lifetime: 10 * 60_000, most: 16 }))

/**
 * Which of the listed events and dates the user has declined. Lists read no guests, who can weigh more than all the rest:
 * those of what others organize are read here, of each series once. Where that fails the list stands all the same.
 */
export async function declinedAmong(calendars: CalendarsJmap, listed: JsonObject[]): Promise<Set<JsonObject>> {
  const isOpen = ({ '@type': type, isOrigin, status }: JsonObject) =>
    type !== 'Task' && isOrigin === false && status !== 'cancelled'
  const invitations = listed.filter(isOpen)
  if (invitations.length === 0) return new Set()
  const actions = new CalendarActions(calendars.connection, calendars.accountId, { looking: true })
  const ids = [...new Set(invitations.map(sourceId))]
  const crowded = crowdedOf(calendars.connection.session)
  const key = JSON.stringify([calendars.accountId, ids])
  if (crowded.get(key)) return new Set()
  try {
    const reading = calendars.call('CalendarEvent/get', { ids, properties: PROPERTIES, timeZone: 'UTC' })
    const [identities, read] = await Promise.all([actions.identities(), reading])
    const own = ownAddresses(identities)
    const isDeclined = (event: JsonObject) => {
      const source = foundObject(read, sourceId(event))
      if (!source || source.uid !== event.uid) return false
      const answers = ownParticipants(dateOf(source, event, calendars.isMainPeer), own)
      return answers.length > 0 && answers.every(({ status }) => status === 'declined')
    }
    return new Set(invitations.filter(isDeclined))
  } catch (error) {
    if (!(error instanceof Failure) || error.status === 401) throw error
    if (error.code === 'RESPONSE_TOO_LARGE') crowded.set(key, true)
    return new Set()
  }
}

const sourceId = ({ id, baseEventId }: JsonObject) => String(baseEventId ?? id)

function dateOf(source: JsonObject, { recurrenceId }: JsonObject, standsAlone: boolean): JsonObject {
  if (!recurrenceId) return source
  return dateOfSeries(source, String(recurrenceId), overrideAt(source, recurrenceId), standsAlone)
}
