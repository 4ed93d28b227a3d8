import type { CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { line, object } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { followRedirects, REDIRECTS, trustedUrl, USER_AGENT } from '../../jmap/protocol.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { isLocalTime } from '../local-time.ts'
import { EventDecoder } from './event-decoder.ts'
import { SNOOZED } from './snoozed-date.ts'

const MOST_ACCOUNTS = 100
const LONGEST_ID = 2048
const LARGEST_CHUNK = 1_048_576
/** Some proxies hold back the head of the answer until the first ping. */
const OPENING = 45_000
const SILENCE = 90_000
/** In seconds. */
const PING = '30'
const DISCONNECTED = 'Calendar reminder delivery disconnected. Reconnecting.'

/** A reminder as the mail server tells of it; nothing when it is none, or none of these accounts. */
export function calendarNotice(value: unknown, accounts: readonly string[]): CalendarAlertNotice | undefined {
  if (!object(value) || value['@type'] !== 'CalendarAlert') return undefined
  const { accountId, calendarEventId: id, uid, recurrenceId, alertId } = value
  const isKnown = typeof accountId === 'string' && accounts.includes(accountId)
  const isNamed = line(id, LONGEST_ID) && line(uid, LONGEST_ID) && line(alertId, LONGEST_ID)
  if (!isKnown || !isNamed || !(recurrenceId === null || isLocalTime(recurrenceId))) return undefined
  return { accountId, id, uid, recurrenceId, alertId }
}

/** Where a mail server tells of reminders. It tells those of all accounts, of which some are wanted. */
export function calendarStreamUrl({ server, session }: JmapConnection, accounts: readonly string[]): string {
  const { capabilities, eventSourceUrl, calendarAccounts } = session
  const isKnown = (account: string) => calendarAccounts.some(({ id }) => id === account)
  const isList = accounts.length > 0 && accounts.length <= MOST_ACCOUNTS && new Set(accounts).size === accounts.length
  if (!capabilities.includes(CALENDARS) || !eventSourceUrl || !isList || !accounts.every(isKnown))
    throw new Failure(
      403,
      'CALENDAR_ALERTS_UNAVAILABLE',
      'Calendar reminders are unavailable for the selected accounts.',
    )
  const values = { types: 'CalendarAlert', closeafter: 'no', ping: PING }
  return trustedUrl(server, fillTemplate(eventSourceUrl, values, 'Unknown calendar stream placeholder.'))
}

export interface Listener {
  accounts: readonly string[]
  /** Ends it without a failure. */
  signal: AbortSignal
  /** The mail server has begun to tell. */
  ready: () => unknown
  /** The next reminder is read when this is done. */
  receive: (notice: CalendarAlertNotice) => unknown
}

/** Hands on the reminders of a connection as they become due. Never ends by itself but with a failure. */
export async function streamCalendarNotices(connection: JmapConnection, listener: Listener): Promise<void> {
  const url = calendarStreamUrl(connection, listener.accounts)
  const silence = new AbortController()
  const signal = AbortSignal.any([listener.signal, silence.signal])
  const timer = { current: setTimeout(() => silence.abort(), OPENING) }
  const heard = () => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => silence.abort(), SILENCE)
  }
  try {
    const body = await opened(connection, url, signal)
    await listener.ready()
    heard()
    await relay(body, listener, heard)
    throw new Failure(502, 'CALENDAR_STREAM_ENDED', DISCONNECTED)
  } catch (error) {
    if (listener.signal.aborted) return
    if (error instanceof Failure) throw error
    const code = silence.signal.aborted ? 'CALENDAR_STREAM_TIMEOUT' : 'CALENDAR_STREAM_UNAVAILABLE'
    throw new Failure(502, code, DISCONNECTED)
  } finally {
    clearTimeout(timer.current)
    silence.abort()
  }
}

async function opened(
  { server, authorization, fetcher }: JmapConnection,
  url: string,
  signal: AbortSignal,
): Promise<ReadableStream<Uint8Array>> {
  const ask = async (target: string) => {
    const headers = { authorization: await authorization(), accept: 'text/event-stream', 'user-agent': USER_AGENT }
    const response = await fetcher(target, { headers, redirect: 'manual', signal })
    if (REDIRECTS.has(response.status) && !response.headers.get('location'))
      throw refused(response, 502, 'CALENDAR_STREAM_INVALID', 'Invalid calendar stream redirect.')
    return response
  }
  const response = await followRedirects(server, url, ask, { loop: 'Calendar stream redirected too many times.' })
  const { status, ok, headers, body } = response
  if (status === 401 || status === 403)
    throw refused(response, 401, 'AUTH_REQUIRED', 'Calendar sign-in was rejected or expired.')
  if (ok && body && /^text\/event-stream\s*(;|$)/i.test(headers.get('content-type') ?? '')) return body
  const message = 'The server could not start calendar reminder delivery.'
  throw refused(response, 502, 'CALENDAR_STREAM_UNAVAILABLE', message)
}

function refused({ body }: Response, ...failure: [status: number, code: string, message: string]): Failure {
  body?.cancel().catch(() => {})
  return new Failure(...failure)
}

async function relay(
  body: ReadableStream<Uint8Array>,
  { accounts, receive }: Listener,
  heard: () => void,
): Promise<void> {
  const events = new EventDecoder()
  const text = new TextDecoder('utf-8', { fatal: true })
  const snoozed = new Set<string>()
  for await (const chunk of body) {
    if (chunk.byteLength > LARGEST_CHUNK) throw invalid('The calendar notification stream exceeded its chunk limit.')
    heard()
    for (const { event, data } of events.push(text.decode(chunk, { stream: true }))) {
      const notice = event === 'calendarAlert' && calendarNotice(parsed(data), accounts)
      if (!notice || snoozed.has(notice.alertId)) continue
      // That of a series may be told for each of its dates, thousands at once.
      if (notice.alertId.startsWith(SNOOZED)) snoozed.add(notice.alertId)
      await receive(notice)
    }
  }
}

function parsed(data: string): unknown {
  try {
    return JSON.parse(data)
  } catch {
    throw invalid('The server returned an invalid calendar reminder.')
  }
}

const invalid = (message: string) => new Failure(502, 'CALENDAR_STREAM_INVALID', message)
