import { setTimeout as sleep } from 'node:timers/promises'
import type { CalendarAlertNotice, DueNotice } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { formatLocalTime } from '../local-time.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { isGroupMember } from '../reading/group-meetings.ts'
import { alertInstant } from './alert-instant.ts'
import type { Listener } from './calendar-notices.ts'
import { SNOOZED_PREFIX } from './snoozed-occurrence.ts'

const CHECK_INTERVAL_MS = 30_000
/** After this time, the schedule is read again, even if no event has changed. */
const SCHEDULE_LIFETIME_MS = 3_600_000
/** Phones offer reminders up to a week before an event. */
const DAYS_AHEAD = 8
const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

/** The reminders of an account that will be due soon. */
interface Schedule {
  /** The state of the events from which it was read. */
  state: string
  expires: number
  reminders: ComputedReminder[]
}

interface ComputedReminder {
  notice: DueNotice
  /** Whether the time depends on where the user is, such as that of an event that lasts all day. */
  isFloating: boolean
}

const schedulesOf = perSignIn(() => new Map<string, Schedule>())

/**
 * Whether the mail server leaves out an account when it streams reminders. Stalwart does this if a person shares it,
 * but not if it belongs to a group.
 */
export function isLeftOut(connection: JmapConnection, accountId: string): boolean {
  const isOwn = accountId === connection.session.primaryCalendarAccountId
  return connection.isStalwart && !isOwn && !isGroupMember(connection, accountId)
}

interface WatchOptions extends Pick<Listener, 'accounts' | 'signal' | 'receive'> {
  /** For floating events in calendars without a time zone. */
  zone: string
  /** In milliseconds. Reminders that were due since then are passed on first. */
  since: number
  /** Called when all reminders until a time have been passed on. */
  delivered: (time: number) => unknown
  /** Called when events have changed. */
  changed: () => unknown
}

/**
 * Passes on the due reminders of an account on Stalwart, until the signal is aborted. Stalwart sends most of them as
 * well, but none while nobody listens, and none within an hour after another one of the same event.
 */
export async function watchComputedReminders(
  connection: JmapConnection,
  accountId: string,
  options: WatchOptions,
): Promise<void> {
  const { signal, receive, zone, since, delivered, changed } = options
  const calendars = new CalendarsJmap(connection, accountId)
  let state: string | undefined
  for (let checked = Math.min(since, Date.now()); !signal.aborted; ) {
    // If this fails, the reminders are passed on after the next attempt.
    const schedule = await readSchedule(calendars, zone).catch(() => undefined)
    if (schedule && state !== undefined && schedule.state !== state) changed()
    state = schedule?.state ?? state
    const now = Date.now()
    let next = now + CHECK_INTERVAL_MS
    for (const { notice } of schedule?.reminders ?? []) {
      const { time } = notice
      if (time > now) next = Math.min(next, time)
      else if (time > checked && !signal.aborted && !(await isInOwnCalendar(connection, notice, options)))
        await receive(notice)
    }
    if (schedule && !signal.aborted) {
      checked = now
      await delivered(now)
    }
    await sleep(next - now, undefined, { signal }).catch(() => {})
  }
}

/** Whether the user is invited to a meeting in another calendar, and gets the same reminder from their own. */
async function isInOwnCalendar(
  connection: JmapConnection,
  { accountId, uid, time }: DueNotice,
  { accounts, zone }: WatchOptions,
): Promise<boolean> {
  const { primaryCalendarAccountId } = connection.session
  if (!primaryCalendarAccountId || accountId === primaryCalendarAccountId) return false
  if (!accounts.includes(primaryCalendarAccountId)) return false
  const own = new CalendarsJmap(connection, primaryCalendarAccountId)
  // If this fails, the reminder may be passed on twice.
  const schedule = await readSchedule(own, zone).catch(() => undefined)
  return schedule?.reminders.some(({ notice }) => notice.uid === uid && notice.time === time) ?? false
}

/**
 * Whether a reminder from Stalwart is among the computed ones. Those of floating events have the wrong time, because
 * Stalwart takes it for UTC.
 */
export function isComputed({ session }: JmapConnection, { accountId, id, alertId }: CalendarAlertNotice, zone: string) {
  const schedule = schedulesOf(session).get(scheduleKey(accountId, zone))
  const now = Date.now()
  const isSame = ({ notice, isFloating }: ComputedReminder) =>
    notice.id === id && notice.alertId === alertId && Math.abs(notice.time - now) < (isFloating ? DAY_MS : MINUTE_MS)
  return schedule?.reminders.some(isSame) === true
}

const scheduleKey = (accountId: string, zone: string) => JSON.stringify([accountId, zone])

async function readSchedule(calendars: CalendarsJmap, zone: string): Promise<Schedule> {
  const { connection, accountId, call } = calendars
  const schedules = schedulesOf(connection.session)
  const key = scheduleKey(accountId, zone)
  const known = schedules.get(key)
  const now = Date.now()
  if (known && known.expires > now) {
    const { state } = await call('CalendarEvent/get', { ids: [], properties: ['id'] })
    if (state === known.state) return known
  }
  const today = Temporal.Now.plainDateTimeISO('UTC')
  const filter = {
    after: formatLocalTime(today.subtract({ days: 1 })),
    before: formatLocalTime(today.add({ days: DAYS_AHEAD })),
  }
  const limit = maxObjectsPerCall(connection)
  const query = call('CalendarEvent/query', { filter, timeZone: 'UTC', expandRecurrences: true, limit })
  const [{ state, list }, { items }] = await Promise.all([
    calendars.readEvents(resultReference(query, '/ids')),
    calendars.calendars(),
  ])
  const zones = new Map(items.map(({ id, timeZone }) => [id, timeZone]))
  const zoneOf = ({ calendarIds }: JsonObject) => zones.get(trueKeys(calendarIds)[0] ?? '') || zone
  const reminders = list
    .flatMap((event) => remindersIn(accountId, event, zoneOf(event)))
    // Those that the owner of a shared calendar has snoozed are not for this user.
    .filter(({ notice }) => !isLeftOut(connection, accountId) || !notice.alertId.startsWith(SNOOZED_PREFIX))
  const schedule = { state, expires: now + SCHEDULE_LIFETIME_MS, reminders }
  schedules.set(key, schedule)
  return schedule
}

function remindersIn(accountId: string, event: JsonObject, zone: string): ComputedReminder[] {
  const about = {
    accountId,
    id: String(event.baseEventId ?? event.id),
    uid: String(event.uid),
    recurrenceId: isNonEmptyString(event.recurrenceId) ? event.recurrenceId : null,
  }
  return Object.entries(objectOf(event.alerts)).flatMap(([alertId, alert]) => {
    const time = isObject(alert) ? alertInstant(event, alert, zone) : undefined
    if (time === undefined) return []
    const isFloating = !event.timeZone && objectOf(objectOf(alert).trigger)['@type'] === 'OffsetTrigger'
    return [{ notice: { ...about, alertId, time }, isFloating }]
  })
}
