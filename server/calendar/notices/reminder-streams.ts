import { setTimeout as sleep } from 'node:timers/promises'
import type { CalendarAlertNotice, ReminderSource } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { type Check, isBoolean, listOf, optional, record } from '../../../shared/lib/record.ts'
import { EventStream } from '../../http/event-stream.ts'
import type { Exchange, Guard, SignedInExchange } from '../../http/route.ts'
import { createConnection, selected } from '../../http/selected-sign-in.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import { updateCopiesFromGroup } from '../guests/own-copy.ts'
import { isZone } from '../local-time.ts'
import { calendarStreamUrl, type Listener, streamCalendarNotices } from './calendar-notices.ts'
import { completeExceptions } from './complete-exceptions.ts'
import { isComputed, isLeftOut, watchComputedReminders } from './computed-reminders.ts'
import type { OpenStreams } from './open-streams.ts'

/** After this time, the page opens another stream. */
const LIFETIME_MS = 5 * 60_000
const RETRY_DELAY_MS = 3000
const MAX_SOURCES = 10
const MAX_SOURCE_LENGTH = 16_384

/** Browsers may omit the origin of an event stream, but other sites must not open one. */
export const streamOrigin: Guard = ({ request: { headers }, app }) => {
  const isForeign = headers.origin !== undefined && headers.origin !== app.config.origin
  if (isForeign || headers['sec-fetch-site'] === 'cross-site')
    throw new Failure(403, 'INVALID_ORIGIN', 'Open reminders from Tavro.')
}

interface ReminderListener extends Listener {
  /** Whether the user has selected the accounts, and gets the reminders of people who share their calendar, too. */
  isSelection: boolean
  /** The time zone of the user. */
  zone: string
  /** When the page has received a reminder last, or could have, in milliseconds. */
  since: number
  /** Called with the next value of `since`. */
  delivered: (time: number) => unknown
}

/**
 * Streams reminders. Also completes exceptions, so that there are reminders for occurrences that others have moved,
 * updates the copies of group meetings, and computes the reminders that Stalwart leaves out or sends at the wrong time.
 */
async function streamReminders(connection: JmapConnection, listener: ReminderListener): Promise<void> {
  const { accounts, isSelection, zone } = listener
  const end = new AbortController()
  const signal = AbortSignal.any([listener.signal, end.signal])
  const complete = (accountId: string) =>
    awaitLater(Promise.all([completeExceptions(connection, accountId), updateCopiesFromGroup(connection, accountId)]))
  accounts.forEach(complete)
  const isComputedFor = (accountId: string) =>
    connection.isStalwart && (isSelection || !isLeftOut(connection, accountId))
  const times = new Map(accounts.filter(isComputedFor).map((accountId) => [accountId, listener.since]))
  const ready = async () => {
    await listener.ready()
    for (const accountId of times.keys()) {
      const delivered = (time: number) => {
        times.set(accountId, time)
        return listener.delivered(Math.min(...times.values()))
      }
      // Soon after each reply, because Stalwart ignores those of other guests to the same occurrence until then.
      const changed = () => complete(accountId)
      awaitLater(watchComputedReminders(connection, accountId, { ...listener, signal, delivered, changed }))
    }
  }
  const receive = (notice: CalendarAlertNotice) =>
    isComputed(connection, notice, zone) ? undefined : listener.receive(notice)
  try {
    await streamCalendarNotices(connection, { ...listener, ready, receive })
  } finally {
    end.abort()
  }
}

/** The time zone of the user, which pages send. */
function zoneIn(query: URLSearchParams): string {
  const zone = query.get('timeZone')
  return zone && isZone(zone) ? zone : 'UTC'
}

/** Streams the due reminders of one sign-in to the page. */
export async function reminderStream(exchange: SignedInExchange, streams: OpenStreams): Promise<void> {
  const { query, response, session, connection } = exchange
  const accounts = query.getAll('accountId')
  calendarStreamUrl(connection, accounts)
  const id = query.get('stream')
  streams.admit([session], id)
  const work = async (stop: AbortController) => {
    const events = new EventStream(response, stop)
    try {
      await streamReminders(connection, {
        accounts,
        isSelection: query.get('selected') === '1',
        zone: zoneIn(query),
        since: Number(query.get('since')) || Date.now(),
        signal: stop.signal,
        ready: () => events.begin(),
        receive: (notice) => events.send('calendarAlert', notice),
        delivered: (time) => events.send('delivered', { time }),
      })
    } finally {
      events.end()
    }
  }
  await streams.run(session, work, { id, maxDuration: LIFETIME_MS })
  if (!response.headersSent && !response.destroyed)
    throw new Failure(502, 'CALENDAR_STREAM_ENDED', 'Calendar reminder delivery disconnected. Reconnecting.')
}

type ConnectionIdentity = Pick<ReminderSource, 'connectionId' | 'connectionVersion'>
type ResolvedSource =
  | (Omit<ReminderSource, keyof ConnectionIdentity> & {
      identity: ConnectionIdentity
      session: SignInSession
      code?: undefined
    })
  | { identity: ConnectionIdentity; code: string; session?: undefined }

/** Streams the due reminders of several sign-ins to the page. If one fails, the others continue. */
export async function combinedReminderStream(exchange: Exchange, streams: OpenStreams): Promise<void> {
  const sources = reminderSources(exchange.query.getAll('source')).map((source) => resolveSource(exchange, source))
  const sessions = sources.flatMap(({ session }) => session ?? [])
  streams.admit(sessions, exchange.query.get('stream'))
  const stop = new AbortController()
  const events = new EventStream(exchange.response, stop)
  const timer = setTimeout(() => stop.abort(), LIFETIME_MS)
  try {
    const started = events.begin()
    await Promise.all([
      started,
      ...sources.map((source) => forwardReminders(exchange, source, { streams, events, stop })),
    ])
  } finally {
    clearTimeout(timer)
    events.end()
  }
}

const isVersion: Check<string> = (value): value is string => typeof value === 'string' && /^[\w-]{22}$/.test(value)
const isSource = record<ReminderSource>({
  connectionId: (value): value is string => value === 'default' || isVersion(value),
  connectionVersion: optional(isVersion),
  accounts: (value): value is string[] =>
    listOf((id): id is string => isNonEmptyString(id, 1024), 100)(value) && value.length > 0,
  selected: optional(isBoolean),
  since: optional((value): value is number => isWholeNumber(value)),
})

function reminderSources(values: string[]): ReminderSource[] {
  if (values.length === 0 || values.length > MAX_SOURCES || values.some(({ length }) => length > MAX_SOURCE_LENGTH))
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose up to ten signed-in reminder connections.')
  const sources = values.map((value) => parseJson(value)).filter(isSource)
  const connectionIds = new Set(sources.map(({ connectionId }) => connectionId))
  if (connectionIds.size !== values.length)
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose valid reminder connections and accounts.')
  return sources
}

function parseJson(value: string): unknown {
  try {
    return JSON.parse(value)
  } catch {
    return undefined
  }
}

/** Finds the sign-in by the cookies of the request, like for any other request. */
function resolveSource(
  exchange: Exchange,
  { connectionId, connectionVersion, ...selection }: ReminderSource,
): ResolvedSource {
  const identity = { connectionId, ...(connectionVersion !== undefined && { connectionVersion }) }
  try {
    const { session } = selected({ ...exchange, query: new URLSearchParams(identity) })
    calendarStreamUrl(createConnection(exchange.app, session), selection.accounts)
    return { identity, ...selection, session }
  } catch (error) {
    return { identity, code: error instanceof Failure ? error.code : 'CALENDAR_UNAVAILABLE' }
  }
}

interface StreamContext {
  streams: OpenStreams
  events: EventStream
  /** Stops the whole stream. */
  stop: AbortController
}

async function forwardReminders(
  { app, query }: Exchange,
  source: ResolvedSource,
  { streams, events, stop }: StreamContext,
): Promise<void> {
  const { identity, session } = source
  if (!session) return events.send('sourceError', { ...identity, code: source.code })
  let { since = Date.now() } = source
  const sendError = (code: string) => events.send('sourceError', { ...identity, code })
  const forward = async (stopSource: AbortController) => {
    const signal = AbortSignal.any([stopSource.signal, stop.signal])
    while (!signal.aborted) {
      try {
        await streamReminders(createConnection(app, session), {
          accounts: source.accounts,
          isSelection: source.selected === true,
          since,
          zone: zoneIn(query),
          signal,
          // Not awaited, since the stream of the mail server is read at the same time.
          ready: () => void events.send('sourceReady', identity).catch(() => stopSource.abort()),
          receive: (notice) => events.send('calendarAlert', { ...identity, notice }),
          delivered: (time) => {
            since = time
            return events.send('sourceDelivered', { ...identity, time })
          },
        })
      } catch (error) {
        if (error instanceof Failure && error.status === 401) return sendError('SESSION_EXPIRED')
        await sendError('CALENDAR_UNAVAILABLE')
        await sleep(RETRY_DELAY_MS, undefined, { signal }).catch(() => {})
      }
    }
    if (!stop.signal.aborted && !streams.isClosed) await sendError('SESSION_EXPIRED')
  }
  await streams.run(session, forward, { id: query.get('stream') })
}
