import { setTimeout as sleep } from 'node:timers/promises'
import type { CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { formatLocalTime } from '../local-time.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { alertInstant } from './alert-instant.ts'
import type { Listener } from './calendar-notices.ts'
import { SNOOZED_PREFIX } from './snoozed-occurrence.ts'

const CHECK_INTERVAL_MS = 30_000
/** After this time, the schedule is read again, even if no event has changed. */
const SCHEDULE_LIFETIME_MS = 3_600_000
/** Phones offer reminders up to a week before an event. */
const DAYS_AHEAD = 8

/** The reminders of an account that will be due soon. */
interface Schedule {
  /** The state of the events from which it was read. */
  state: string
  expires: number
  reminders: ComputedReminder[]
}

interface ComputedReminder {
  time: number
  notice: CalendarAlertNotice
  /**
   * Whether it replaces that of Stalwart, which takes floating times for UTC, and may send only the first of several
   * reminders of an event.
   */
  isReplacement: boolean
}

const schedulesOf = perSignIn(() => new Map<string, Schedule>())

/**
 * Whether the mail server leaves out an account when it streams reminders. Stalwart does this if a person shares it,
 * but not if it belongs to a group.
 */
export function isLeftOut({ isStalwart, session }: JmapConnection, accountId: string): boolean {
  const capability = session.accountCapabilities[accountId]?.[CALENDARS]
  const isOwn = accountId === session.primaryCalendarAccountId
  return isStalwart && !isOwn && isObject(capability) && capability.mayCreateCalendar === false
}

interface WatchOptions extends Pick<Listener, 'signal' | 'receive'> {
  /** For floating events in calendars without a time zone. */
  zone: string
  /** Leaves out the reminders that the mail server sends reliably. */
  onlyReplacements: boolean
}

/** Passes on the due reminders of an account on Stalwart, until the signal is aborted. */
export async function watchComputedReminders(
  connection: JmapConnection,
  accountId: string,
  { signal, receive, zone, onlyReplacements }: WatchOptions,
): Promise<void> {
  const calendars = new CalendarsJmap(connection, accountId)
  for (let checked = Date.now(); !signal.aborted; ) {
    // If this fails, the reminders are passed on after the next attempt.
    const schedule = await readSchedule(calendars, zone).catch(() => undefined)
    const now = Date.now()
    let next = now + CHECK_INTERVAL_MS
    for (const { time, notice, isReplacement } of schedule?.reminders ?? []) {
      if (onlyReplacements && !isReplacement) continue
      if (time > now) next = Math.min(next, time)
      else if (time > checked && !signal.aborted) await receive(notice)
    }
    if (schedule) checked = now
    await sleep(next - now, undefined, { signal }).catch(() => {})
  }
}

/** Whether a computed reminder replaces one that Stalwart sends. */
export function isReplaced({ session }: JmapConnection, { accountId, id, alertId }: CalendarAlertNotice, zone: string) {
  const schedule = schedulesOf(session).get(scheduleKey(accountId, zone))
  const isSame = ({ notice }: ComputedReminder) => notice.id === id && notice.alertId === alertId
  return schedule?.reminders.some((reminder) => reminder.isReplacement && isSame(reminder)) === true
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
  const reminders = list.flatMap((event) => remindersIn(accountId, event, zoneOf(event)))
  const schedule = { state, expires: now + SCHEDULE_LIFETIME_MS, reminders }
  schedules.set(key, schedule)
  return schedule
}

/** Returns the reminders of an event, without those that its owner has snoozed. */
function remindersIn(accountId: string, event: JsonObject, zone: string): ComputedReminder[] {
  const about = {
    accountId,
    id: String(event.baseEventId ?? event.id),
    uid: String(event.uid),
    recurrenceId: isNonEmptyString(event.recurrenceId) ? event.recurrenceId : null,
  }
  const alerts = Object.entries(objectOf(event.alerts))
  return alerts.flatMap(([alertId, alert]) => {
    const time = isObject(alert) ? alertInstant(event, alert, zone) : undefined
    if (time === undefined || alertId.startsWith(SNOOZED_PREFIX)) return []
    const isFloating = !event.timeZone && objectOf(objectOf(alert).trigger)['@type'] === 'OffsetTrigger'
    return [{ time, notice: { ...about, alertId }, isReplacement: isFloating || alerts.length > 1 }]
  })
}
