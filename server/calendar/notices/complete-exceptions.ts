import { type OverridePatch, overridesOf, takesPlace } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { isIdList, objectsIn } from '../../jmap/responses.ts'
import { chosenAlerts, isDisplayAlert } from '../entries/calendar-alerts.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { participantAddress } from '../entries/guest-address.ts'
import { withAllGuests } from '../entries/series-guests.ts'
import { formatLocalTime, isLocalTime, isZone } from '../local-time.ts'
import { type MailedReply, repliesInMail } from '../mail/replies-in-mail.ts'
import { isComplete, isReply } from '../recurrence/series-occurrences.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { EVENT_WRITE_FAILURES } from '../writing/event-failures.ts'
import { removeExtraCopies } from './extra-copies.ts'

/** For reminders. Guests may reply much earlier. */
const DAYS_AHEAD = 30
const DAYS_TO_CHECK = 366
/** Writing a series takes a request for each year with an exception, and outsiders could send thousands. */
const MAX_YEARS = 20
const MAX_GUEST_ENTRIES = 1000
const PROPERTIES = ['id', 'uid', 'isOrigin', 'title', 'timeZone', 'alerts', 'participants', 'recurrenceOverrides']

interface Progress {
  /**
   * By account, the state up to which all meetings were checked, and the day of that check. On the next day, all are
   * checked again, since other occurrences are upcoming.
   */
  checked: Map<string, { day: string; state: unknown }>
  /** Occurrences that were given reminders. If the user removes these in another program, they are not added again. */
  reminded: Set<string>
}

const progressOf = perUser((): Progress => ({ checked: new Map(), reminded: new Set() }))

/**
 * Completes exceptions that others have created on Stalwart. If an organizer changes an occurrence, it loses its
 * reminders in the calendars of the guests: upcoming ones get those of the series. If a guest responds to one
 * occurrence, the exception in the calendar of the organizer has no other guests, and their responses are ignored: these
 * guests are added, with what they have responded meanwhile. Each write also adds the time and title of the occurrence,
 * without which Thunderbird and KDE don't show it. Also removes meetings that Stalwart has stored twice.
 */
export async function completeExceptions(connection: JmapConnection, accountId: string): Promise<void> {
  const actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  const { call, isStalwart } = actions.calendars
  if (!isStalwart || !actions.isWritable || !actions.hasOwnReminders) return
  const { checked, reminded } = progressOf(connection.session)
  const day = String(Temporal.Now.plainDateISO('UTC'))
  const previous = checked.get(accountId)
  const keyOf = (series: JsonObject, date: string) => `${accountId} ${series.id} ${date}`
  const ids = await meetingsToCheck(actions, previous?.day === day ? previous.state : undefined)
  const response = await call('CalendarEvent/get', { ids, properties: PROPERTIES })
  const events = objectsIn(response, 'The events could not load.')
  const failures: unknown[] = []
  await removeExtraCopies(actions, events).catch((error) => failures.push(error))
  for (const series of events) {
    const withoutReminders = occurrencesWithoutReminders(series).filter((date) => !reminded.has(keyOf(series, date)))
    const hasOnlyReplies = occurrencesWithOnlyReplies(series).length > 0
    if (withoutReminders.length === 0 && !hasOnlyReplies) continue
    try {
      if (hasOnlyReplies) await completeReplies(actions, series)
      else await addReminders(actions, String(series.id), withoutReminders)
      for (const date of withoutReminders) reminded.add(keyOf(series, date))
    } catch (error) {
      // A meeting that cannot be written must not affect the others.
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
  checked.set(accountId, { day, state: response.state })
}

/** The ids of all events that have changed since a state, or of all upcoming events. */
async function meetingsToCheck({ calendars }: CalendarActions, sinceState: unknown): Promise<string[]> {
  const { call, connection } = calendars
  if (sinceState !== undefined) {
    const changes = await call('CalendarEvent/changes', { sinceState }).catch(() => undefined)
    const changed = [changes?.created, changes?.updated].flat()
    if (changes?.hasMoreChanges === false && isIdList(changed)) return changed
  }
  const today = Temporal.Now.plainDateTimeISO('UTC')
  const filter = {
    after: formatLocalTime(today.subtract({ days: 1 })),
    before: formatLocalTime(today.add({ days: DAYS_TO_CHECK })),
  }
  const { ids } = await call('CalendarEvent/query', {
    filter,
    sort: [{ property: 'start' }],
    limit: maxObjectsPerCall(connection),
    expandRecurrences: false,
  })
  return isIdList(ids) ? ids : []
}

/** Writes exceptions if they are still incomplete. Another device of the user may have completed them. */
async function writeExceptions(
  actions: CalendarActions,
  id: string,
  complete: (series: JsonObject, overrides: Record<string, OverridePatch>) => [date: string, patch: OverridePatch][],
): Promise<void> {
  const snapshot = await actions.snapshot(id)
  const [series] = snapshot.list
  if (!series) return
  const overrides = overridesOf(await actions.inSingleZone(series, snapshot.state))
  const completed = complete(series, overrides)
  if (completed.length === 0) return
  const writeTarget = actions.writeTarget(snapshot, { sendSchedulingMessages: false })
  await actions.update(
    writeTarget,
    id,
    { recurrenceOverrides: { ...overrides, ...Object.fromEntries(completed) } },
    EVENT_WRITE_FAILURES,
  )
}

function addReminders(actions: CalendarActions, id: string, dates: string[]): Promise<void> {
  return writeExceptions(actions, id, (series, overrides) => {
    const alerts = alertsOf(series)
    const remaining = occurrencesWithoutReminders(series).filter((date) => dates.includes(date))
    return remaining.map((date) => [date, { ...overrides[date], alerts }])
  })
}

async function completeReplies(actions: CalendarActions, series: JsonObject): Promise<void> {
  const replies = await ignoredReplies(actions, series)
  return writeExceptions(actions, String(series.id), (current, overrides) =>
    occurrencesWithOnlyReplies(current).map((date) => {
      const replied = replies.filter(({ recurrenceId }) => recurrenceId === date)
      return [date, withReplies(withAllGuests(overrides[date]!, current), replied)]
    }),
  )
}

/** The replies that have arrived since somebody was the first to reply to an occurrence. */
async function ignoredReplies({ calendars }: CalendarActions, series: JsonObject): Promise<MailedReply[]> {
  const exceptions = occurrencesWithOnlyReplies(series).map((date) => overridesOf(series)[date]!)
  const since = Math.min(...exceptions.map(({ updated }) => Date.parse(String(updated)) || Date.now()))
  const guests = participantsOf(series).map(participantAddress)
  return repliesInMail(calendars, series, guests, since)
}

function withReplies(exception: OverridePatch, replies: MailedReply[]): OverridePatch {
  // A late reply, to a time that the occurrence no longer has.
  if (exception.excluded === true) return exception
  const statuses = new Map(replies.map(({ guest, participationStatus }) => [guest, participationStatus]))
  const guests = Object.entries(exception.participants as Record<string, JsonObject>).map(([id, guest]) => {
    const participationStatus = guest.participationStatus ?? statuses.get(participantAddress(guest))
    return [id, { ...guest, ...(participationStatus !== undefined && { participationStatus }) }]
  })
  return { ...exception, participants: Object.fromEntries(guests) }
}

/**
 * The upcoming occurrences of the user's own meeting to which guests have responded, and for which Stalwart has stored
 * nothing else. With many guests, these are only the next ones, as it stores at most half a megabyte for a meeting.
 */
function occurrencesWithOnlyReplies(series: JsonObject): string[] {
  if (series.isOrigin !== true || spansTooManyYears(series)) return []
  const now = formatLocalTime(nowInZoneOf(series))
  const upcoming = Object.entries(overridesOf(series)).filter(([date]) => date > now)
  const next = upcoming.sort(([a], [b]) => (a < b ? -1 : 1)).slice(0, MAX_GUEST_ENTRIES / participantsOf(series).length)
  return next.flatMap(([date, patch]) => (isReply(patch) ? [date] : []))
}

function nowInZoneOf({ timeZone }: JsonObject): Temporal.ZonedDateTime {
  return Temporal.Now.zonedDateTimeISO(isZone(timeZone) ? timeZone : 'UTC')
}

function spansTooManyYears(series: JsonObject): boolean {
  const changed = Object.entries(overridesOf(series)).filter(([, { excluded }]) => excluded !== true)
  return new Set(changed.map(([date, { start }]) => String(start ?? date).slice(0, 4))).size > MAX_YEARS
}

/**
 * The upcoming occurrences of somebody else's meeting that lack the reminders of its series. After the organizer has
 * changed the series, these also include occurrences to which any guest had replied separately.
 */
function occurrencesWithoutReminders(series: JsonObject): string[] {
  if (series.isOrigin !== false || Object.keys(alertsOf(series)).length === 0 || spansTooManyYears(series)) return []
  const now = nowInZoneOf(series)
  // Local times can be compared as strings.
  const [from, to] = [formatLocalTime(now), formatLocalTime(now.add({ days: DAYS_AHEAD }))]
  const isUpcoming = (start: unknown) => isLocalTime(start) && start > from && start < to
  return Object.entries(overridesOf(series)).flatMap(([date, patch]) => {
    const { start = date, alerts } = patch
    // Others inherit the reminders.
    const isSeparate = isComplete(patch) || start !== date
    return isSeparate && takesPlace(patch) && !alerts && isUpcoming(start) ? [date] : []
  })
}

function alertsOf({ alerts }: JsonObject): JsonObject {
  const displayed = Object.entries(chosenAlerts(alerts)).filter(([, alert]) => isDisplayAlert(alert as JsonObject))
  return Object.fromEntries(displayed)
}
