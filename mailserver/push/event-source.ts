/*
 * Reads the parameters of an event stream and then writes state changes, calendar alerts and pings
 * to the open response. State changes come from a watcher, while alerts are found by checking at
 * short intervals which reminders fell due since the last check. The watcher and the timers belong
 * to one connection and end with it.
 */
import type { ServerResponse } from 'node:http'
import { requestError } from '../../server/jmap-host/errors.ts'
import { remindersOf } from '../calendar/reminders.ts'
import type { Account } from '../store/account.ts'
import type { Store } from '../store/store.ts'
import { ANNOUNCED_TYPES, watchStates } from './state-changes.ts'

/** The only type without a state. Alerts are sent when they are due. */
const ALERT_TYPE = 'CalendarAlert'
/**
 * A subscription that names one of these passes the type check.
 */
const UNANNOUNCED_TYPES = ['VacationResponse', 'Quota', 'Principal', 'CalendarEventNotification', 'ParticipantIdentity']
const MIN_PING_SECONDS = 30
const ALERT_CHECK_INTERVAL_MS = 250

interface EventSubscription {
  types: string[]
  closesAfterState: boolean
  /** In milliseconds, or 0 for none. */
  ping: number
}

export function parseEventSubscription(query: URLSearchParams): EventSubscription {
  const all = [...ANNOUNCED_TYPES, ...UNANNOUNCED_TYPES, ALERT_TYPE]
  // A missing parameter means the same as *, which can also stand among other names.
  const types = (query.get('types') ?? '*').split(',').flatMap((type) => (type === '*' ? all : type))
  const unknown = types.find((type) => !all.includes(type))
  if (unknown !== undefined) throw requestError('notRequest', `Unknown type ${unknown}.`)
  const ping = Number(query.get('ping') ?? 0)
  const closesAfterState = query.get('closeafter') === 'state'
  // ping=5 becomes 30000 and ping=45 becomes 45000. Zero, a negative number or text that isn't a
  // number turns pings off.
  return { types, closesAfterState, ping: ping > 0 ? Math.max(ping, MIN_PING_SECONDS) * 1000 : 0 }
}

/**
 * Sends state changes and alerts to a client (RFC 8620, section 7.3) until the connection is closed. It doesn't send
 * what happened before, nor what happens in accounts that others share.
 */
export function streamEvents(
  response: ServerResponse,
  { clock }: Store,
  user: Account,
  { types, closesAfterState, ping }: EventSubscription,
  isStandard: boolean,
): void {
  const send = (event: string, data: unknown) => response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`)
  const unwatch = watchStates(user, types, (change) => {
    send('state', change)
    // Ending the response leads to its close event, which stops the watcher and the timers.
    if (closesAfterState) response.end()
  })
  let lastCheck = clock.now()
  const checkAlerts = () => {
    const now = clock.now()
    for (const alert of dueAlerts(user, lastCheck, now, isStandard)) send('calendarAlert', alert)
    // The next check starts where this one ended, so no reminder falls between two checks, even if
    // the clock jumps ahead.
    lastCheck = now
  }
  const timers = [
    ...(types.includes(ALERT_TYPE) ? [setInterval(checkAlerts, ALERT_CHECK_INTERVAL_MS)] : []),
    ...(ping > 0 ? [setInterval(() => send('ping', { interval: ping }), ping)] : []),
  ]
  // Without this, the timers would go on writing to a closed response.
  response.once('close', () => {
    unwatch()
    for (const timer of timers) clearInterval(timer)
  })
  // The client sees that the stream is open before there is a first event.
  response.flushHeaders()
}

/**
 * The start is exclusive and the end inclusive: a check from 1000 to 1250 finds a reminder at 1250
 * but not one at 1000, which belonged to the check before.
 */
function dueAlerts(user: Account, after: number, now: number, isStandard: boolean) {
  return user.calendars.events.all().flatMap((event) =>
    remindersOf(event, isStandard)
      .filter(({ at }) => at > after && at <= now)
      .map(({ recurrenceId, alertId }) => ({
        '@type': ALERT_TYPE,
        accountId: user.id,
        calendarEventId: event.id,
        uid: event.content.uid,
        recurrenceId,
        alertId,
      })),
  )
}
