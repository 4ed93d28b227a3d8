import { type OverridePatch, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { foundObjects, isIdList } from '../../jmap/answers.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { same } from '../../lib/revision.ts'
import { chosenAlerts, isShownAlert } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { withPlaces } from '../entries/series-guests.ts'
import { isLocalTime, isZone, stamp } from '../local-time.ts'
import { isComplete } from '../recurrence/series-dates.ts'
import { CalendarActions, EVENT_WORDS } from '../writing/calendar-actions.ts'

/** In days. */
const AHEAD = 30
/** Writing a series takes a look at each year with a changed date, and strangers could name thousands. */
const MOST_YEARS = 20
const MOST_PLACES = 1000
/** What only an organizer says of a date. */
const OF_ORGANIZER = ['title', 'duration', 'description', 'locations']
const PROPERTIES = [
  ...['id', 'isOrigin', 'timeZone', 'alerts', 'sequence', 'participants', 'recurrenceOverrides'],
  ...OF_ORGANIZER,
]

interface Memory {
  /** By account, the state up to which all meetings were looked at, and on which day: each brings other dates near. */
  looks: Map<string, { day: string; state: unknown }>
  /** The dates that have got their reminders: whoever takes them away with another program wants none. */
  reminded: Set<string>
}

const memoryOf = perSignIn((): Memory => ({ looks: new Map(), reminded: new Set() }))

/**
 * Completes what the main peer keeps of dates that others have changed. What an organizer changes comes into the calendars
 * of the guests without a reminder: dates to come get those that the user has for the whole series. In the organizer's, a
 * date that a guest has answered alone holds nobody else, and whoever answers next would be passed over.
 */
export async function completeChangedDates(connection: JmapConnection, accountId: string): Promise<void> {
  const actions = new CalendarActions(connection, accountId, { looking: true })
  const { call, isMainPeer } = actions.calendars
  if (!isMainPeer || !actions.isWritable || !actions.ownReminders) return
  const { looks, reminded } = memoryOf(connection.session)
  const day = String(Temporal.Now.plainDateISO('UTC'))
  const last = looks.get(accountId)
  const keyOf = (series: JsonObject, date: string) => `${accountId} ${series.id} ${date}`
  const ids = await meetingsToLookAt(actions, last?.day === day ? last.state : undefined)
  const read = await call('CalendarEvent/get', { ids, properties: PROPERTIES })
  const failures: unknown[] = []
  for (const series of foundObjects(read, 'The events could not load.')) {
    const dates = datesWithout(series).filter((date) => !reminded.has(keyOf(series, date)))
    const isAnswered = datesAnsweredAlone(series).length > 0
    if (dates.length === 0 && !isAnswered) continue
    try {
      if (isAnswered) await inviteToDates(actions, String(series.id))
      else await remind(actions, String(series.id), dates)
      for (const date of dates) reminded.add(keyOf(series, date))
    } catch (error) {
      // One meeting that cannot be written keeps no other from its reminders.
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
  looks.set(accountId, { day, state: read.state })
}

/** What has changed since a state, else all that is to come soon. */
async function meetingsToLookAt({ calendars: { call } }: CalendarActions, sinceState: unknown): Promise<string[]> {
  if (sinceState !== undefined) {
    const changes = await call('CalendarEvent/changes', { sinceState }).catch(() => undefined)
    const changed = [changes?.created, changes?.updated].flat()
    if (changes?.hasMoreChanges === false && isIdList(changed)) return changed
  }
  const today = Temporal.Now.plainDateTimeISO('UTC')
  const filter = { after: stamp(today.subtract({ days: 1 })), before: stamp(today.add({ days: AHEAD })) }
  const { ids } = await call('CalendarEvent/query', { filter, expandRecurrences: false })
  return isIdList(ids) ? ids : []
}

/** Writes some dates of a series anew, if they still have to be: another computer of the user may have done it. */
async function writeDates(
  actions: CalendarActions,
  id: string,
  changedIn: (series: JsonObject, known: Record<string, OverridePatch>) => [date: string, patch: OverridePatch][],
): Promise<void> {
  const snapshot = await actions.snapshot(id)
  const [series] = snapshot.list
  if (!series) return
  const known = overridesOf(await actions.onOneClock(series, snapshot.state))
  const changed = changedIn(series, known)
  if (changed.length === 0) return
  const written = actions.written(snapshot, { sendSchedulingMessages: false })
  await actions.update(written, id, { recurrenceOverrides: { ...known, ...Object.fromEntries(changed) } }, EVENT_WORDS)
}

function remind(actions: CalendarActions, id: string, dates: string[]): Promise<void> {
  return writeDates(actions, id, (series, known) => {
    const alerts = alertsOf(series)
    const left = datesWithout(series).filter((date) => dates.includes(date))
    return left.map((date) => [date, { ...known[date], alerts }])
  })
}

function inviteToDates(actions: CalendarActions, id: string): Promise<void> {
  return writeDates(actions, id, (series, known) =>
    datesAnsweredAlone(series).map((date) => [date, withPlaces(known[date]!, series)]),
  )
}

/**
 * The dates to come of the user's own meeting for which some have answered, and where others have no place. With many
 * guests these are the next ones, as the mail server keeps no more than half a megabyte of a meeting.
 */
function datesAnsweredAlone(series: JsonObject): string[] {
  if (series.isOrigin !== true || takesTooLong(series)) return []
  const now = stamp(nowAt(series))
  const toCome = Object.entries(overridesOf(series)).filter(([date]) => date > now)
  const next = toCome.sort(([a], [b]) => (a < b ? -1 : 1)).slice(0, MOST_PLACES / participantsOf(series).length)
  return next.flatMap(([date, patch]) => {
    const isAnswer = object(patch.participants) && !isComplete(patch)
    return isAnswer && withPlaces(patch, series) !== patch ? [date] : []
  })
}

function nowAt({ timeZone }: JsonObject): Temporal.ZonedDateTime {
  return Temporal.Now.zonedDateTimeISO(isZone(timeZone) ? timeZone : 'UTC')
}

function takesTooLong(series: JsonObject): boolean {
  const changed = Object.entries(overridesOf(series)).filter(([, { excluded }]) => excluded !== true)
  return new Set(changed.map(([date, { start }]) => String(start ?? date).slice(0, 4))).size > MOST_YEARS
}

/**
 * The dates to come of somebody else's meeting that lack the reminders of its series. A date that the organizer has changed
 * counts more versions until the whole series changes, and says something of its own; one from which the user has only
 * taken the reminder with another program is left as it is.
 */
function datesWithout(series: JsonObject): string[] {
  if (series.isOrigin !== false || Object.keys(alertsOf(series)).length === 0 || takesTooLong(series)) return []
  const overrides = Object.entries(overridesOf(series)).filter(([, { excluded }]) => excluded !== true)
  const version = ({ sequence }: JsonObject) => Number(sequence ?? 0)
  const now = nowAt(series)
  // Local times compare as texts.
  const [from, to] = [stamp(now), stamp(now.add({ days: AHEAD }))]
  const isToCome = (start: unknown) => isLocalTime(start) && start > from && start < to
  return overrides.flatMap(([date, patch]) => {
    const isOther = (name: string) => name in patch && !same(patch[name] || null, series[name] || null)
    const isMoved = (patch.start ?? date) !== date
    const isOfOrganizer = version(patch) > version(series) || isMoved || OF_ORGANIZER.some(isOther)
    return isOfOrganizer && !patch.alerts && isToCome(patch.start ?? date) ? [date] : []
  })
}

function alertsOf({ alerts }: JsonObject): JsonObject {
  const shown = Object.entries(chosenAlerts(alerts)).filter(([, alert]) => isShownAlert(alert as JsonObject))
  return Object.fromEntries(shown)
}
