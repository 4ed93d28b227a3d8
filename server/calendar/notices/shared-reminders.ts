import { setTimeout as sleep } from 'node:timers/promises'
import type { CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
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
  reminders: { time: number; notice: CalendarAlertNotice }[]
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

/** Passes on the due reminders of an account that the mail server leaves out, until the signal is aborted. */
export async function watchSharedReminders(
  connection: JmapConnection,
  accountId: string,
  { signal, receive }: Pick<Listener, 'signal' | 'receive'>,
): Promise<void> {
  const calendars = new CalendarsJmap(connection, accountId)
  for (let checked = Date.now(); !signal.aborted; ) {
    // If this fails, the reminders are passed on after the next attempt.
    const schedule = await readSchedule(calendars).catch(() => undefined)
    const now = Date.now()
    let next = now + CHECK_INTERVAL_MS
    for (const { time, notice } of schedule?.reminders ?? []) {
      if (time > now) next = Math.min(next, time)
      else if (time > checked && !signal.aborted) await receive(notice)
    }
    if (schedule) checked = now
    await sleep(next - now, undefined, { signal }).catch(() => {})
  }
}

async function readSchedule(calendars: CalendarsJmap): Promise<Schedule> {
  const { connection, accountId, call } = calendars
  const schedules = schedulesOf(connection.session)
  const known = schedules.get(accountId)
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
  const { state, list } = await calendars.readEvents(resultReference(query, '/ids'))
  const schedule = { state, expires: now + SCHEDULE_LIFETIME_MS, reminders: list.flatMap(remindersIn(accountId)) }
  schedules.set(accountId, schedule)
  return schedule
}

/** Returns the reminders of an event, without those that its owner has snoozed. */
function remindersIn(accountId: string) {
  return (event: JsonObject) => {
    const { uid, recurrenceId } = event
    const about = { accountId, id: String(event.baseEventId ?? event.id), uid: String(uid) }
    return Object.entries(objectOf(event.alerts)).flatMap(([alertId, alert]) => {
      const time = isObject(alert) ? alertInstant(event, alert, 'UTC') : undefined
      if (time === undefined || alertId.startsWith(SNOOZED_PREFIX)) return []
      return [
        { time, notice: { ...about, recurrenceId: isNonEmptyString(recurrenceId) ? recurrenceId : null, alertId } },
      ]
    })
  }
}
