import { setTimeout as sleep } from 'node:timers/promises'
import type { ReminderSource } from '../../../shared/calendar/reminders.ts'
import { text } from '../../../shared/lib/json.ts'
import { type Check, listOf, optional, record } from '../../../shared/lib/record.ts'
import { EventStream } from '../../http/event-stream.ts'
import type { Exchange, Guard, SignedInExchange } from '../../http/route.ts'
import { mailServerOf, selected } from '../../http/selection.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { underWay } from '../../jmap/joint-reads.ts'
import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'
import { calendarStreamUrl, type Listener, streamCalendarNotices } from './calendar-notices.ts'
import { completeChangedDates } from './changed-dates.ts'
import type { OpenStreams } from './open-streams.ts'

/** A page that wants to hear more opens another stream. */
const LIFETIME = 5 * 60_000
const RETRY = 3000
const MOST_SOURCES = 10
const LONGEST_SOURCE = 16_384

/** A browser may open a stream without saying from where, but not for the page of somebody else. */
export const streamOrigin: Guard = ({ request: { headers }, app }) => {
  const isForeign = headers.origin !== undefined && headers.origin !== app.config.origin
  if (isForeign || headers['sec-fetch-site'] === 'cross-site')
    throw new Failure(403, 'INVALID_ORIGIN', 'Open reminders from Tavro.')
}

/** Whoever listens is also to hear of the dates that others have moved since the last time, and of who comes to them. */
function listen(connection: JmapConnection, listener: Listener): Promise<void> {
  for (const accountId of listener.accounts) underWay(completeChangedDates(connection, accountId))
  return streamCalendarNotices(connection, listener)
}

/** Tells the page of the due reminders of one connection. */
export async function reminderStream(exchange: SignedInExchange, streams: OpenStreams): Promise<void> {
  const { query, response, session, mailServer } = exchange
  const accounts = query.getAll('accountId')
  calendarStreamUrl(mailServer, accounts)
  streams.admit([session])
  const work = async (stop: AbortController) => {
    const events = new EventStream(response, stop)
    try {
      await listen(mailServer, {
        accounts,
        signal: stop.signal,
        ready: () => events.begin(),
        receive: (notice) => events.send('calendarAlert', notice),
      })
    } finally {
      events.end()
    }
  }
  await streams.run(session, work, LIFETIME)
  if (!response.headersSent && !response.destroyed)
    throw new Failure(502, 'CALENDAR_STREAM_ENDED', 'Calendar reminder delivery disconnected. Reconnecting.')
}

type Identity = Pick<ReminderSource, 'connectionId' | 'connectionVersion'>
type Resolved =
  | { identity: Identity; accounts: string[]; session: SignInSession; code?: undefined }
  | { identity: Identity; code: string; session?: undefined }

/** Tells the page of the due reminders of several connections. One that fails disturbs no other. */
export async function connectedStreams(exchange: Exchange, streams: OpenStreams): Promise<void> {
  const sources = reminderSources(exchange.query.getAll('source')).map((source) => resolved(exchange, source))
  streams.admit(sources.flatMap(({ session }) => session ?? []))
  const stop = new AbortController()
  const events = new EventStream(exchange.response, stop)
  const timer = setTimeout(() => stop.abort(), LIFETIME)
  try {
    const begun = events.begin()
    await Promise.all([begun, ...sources.map((source) => tell(exchange, source, { streams, events, stop }))])
  } finally {
    clearTimeout(timer)
    events.end()
  }
}

const isVersion: Check<string> = (value): value is string => typeof value === 'string' && /^[\w-]{22}$/.test(value)
const isSource = record<ReminderSource>({
  connectionId: (value): value is string => value === 'default' || isVersion(value),
  connectionVersion: optional(isVersion),
  accounts: (value): value is string[] => listOf((id): id is string => text(id, 1024), 100)(value) && value.length > 0,
})

function reminderSources(values: string[]): ReminderSource[] {
  if (values.length === 0 || values.length > MOST_SOURCES || values.some(({ length }) => length > LONGEST_SOURCE))
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose up to ten signed-in reminder connections.')
  const sources = values.map((value) => parsed(value)).filter(isSource)
  const names = new Set(sources.map(({ connectionId }) => connectionId))
  if (names.size !== values.length)
    throw new Failure(400, 'INVALID_CONNECTION', 'Choose valid reminder connections and accounts.')
  return sources
}

function parsed(value: string): unknown {
  try {
    return JSON.parse(value)
  } catch {
    return undefined
  }
}

/** Each connection is found by the cookies of the request, as any other request would find it. */
function resolved(exchange: Exchange, { accounts, connectionId, connectionVersion }: ReminderSource): Resolved {
  const identity = { connectionId, ...(connectionVersion !== undefined && { connectionVersion }) }
  try {
    const { session } = selected({ ...exchange, query: new URLSearchParams(identity) })
    calendarStreamUrl(mailServerOf(exchange.app, session), accounts)
    return { identity, accounts, session }
  } catch (error) {
    return { identity, code: error instanceof Failure ? error.code : 'CALENDAR_UNAVAILABLE' }
  }
}

interface Open {
  streams: OpenStreams
  events: EventStream
  /** Ends the whole stream. */
  stop: AbortController
}

async function tell({ app }: Exchange, source: Resolved, { streams, events, stop }: Open): Promise<void> {
  const { identity, session } = source
  if (!session) return events.send('sourceError', { ...identity, code: source.code })
  const failed = (code: string) => events.send('sourceError', { ...identity, code })
  await streams.run(session, async (own) => {
    const signal = AbortSignal.any([own.signal, stop.signal])
    while (!signal.aborted) {
      try {
        await listen(mailServerOf(app, session), {
          accounts: source.accounts,
          signal,
          // The mail server's stream is read on meanwhile.
          ready: () => void events.send('sourceReady', identity).catch(() => own.abort()),
          receive: (notice) => events.send('calendarAlert', { ...identity, notice }),
        })
      } catch (error) {
        if (error instanceof Failure && error.status === 401) return failed('SESSION_EXPIRED')
        await failed('CALENDAR_UNAVAILABLE')
        await sleep(RETRY, undefined, { signal }).catch(() => {})
      }
    }
    if (!stop.signal.aborted) await failed('SESSION_EXPIRED')
  })
}
