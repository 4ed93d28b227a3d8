/*
 * Opens a long-lived event stream to the mail server and hands each valid calendar reminder to a
 * listener. The stream address is built from the session's template once the accounts have been
 * checked, then the request follows redirects until an event stream answers. Chunks pass through a
 * text decoder and an event decoder, and the parsed data is validated before the listener gets it.
 * One timer, restarted by each chunk, ends a stream that falls silent. Unless the listener's
 * signal is aborted, the stream finishes with a thrown error, so reconnecting is up to the caller.
 */
import type { CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyLine, isObject } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { followRedirects, REDIRECT_STATUSES, trustedUrl, USER_AGENT } from '../../jmap/protocol.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { isLocalTime } from '../local-time.ts'
import { EventDecoder } from './event-decoder.ts'
import { SNOOZED_PREFIX } from './snoozed-occurrence.ts'

const MAX_ACCOUNTS = 100
const MAX_ID_LENGTH = 2048
const MAX_CHUNK_BYTES = 1_048_576
/** Some proxies hold back the response headers until the first ping. */
const OPEN_TIMEOUT_MS = 45_000
/**
 * Must stay well above the ping interval: with a ping every 30 seconds, 90 seconds tolerate two
 * missing ones.
 */
const IDLE_TIMEOUT_MS = 90_000
const PING_SECONDS = '30'
const DISCONNECTED = 'Calendar reminder delivery disconnected. Reconnecting.'

/** Validates a reminder from the mail server. Returns undefined if it is invalid or for another account. */
export function calendarNotice(value: unknown, accounts: readonly string[]): CalendarAlertNotice | undefined {
  if (!isObject(value) || value['@type'] !== 'CalendarAlert') return undefined
  const { accountId, calendarEventId: id, uid, recurrenceId, alertId } = value
  const isKnown = typeof accountId === 'string' && accounts.includes(accountId)
  const hasIds =
    isNonEmptyLine(id, MAX_ID_LENGTH) && isNonEmptyLine(uid, MAX_ID_LENGTH) && isNonEmptyLine(alertId, MAX_ID_LENGTH)
  // An event without recurrence must say so with null: a missing `recurrenceId` is undefined and
  // makes the notice invalid.
  if (!isKnown || !hasIds || !(recurrenceId === null || isLocalTime(recurrenceId))) return undefined
  return { accountId, id, uid, recurrenceId, alertId }
}

/** The URL that streams reminders (RFC 8620, section 7.3). The stream always has those of all accounts. */
export function calendarStreamUrl({ server, session }: JmapConnection, accounts: readonly string[]): string {
  const { capabilities, eventSourceUrl, calendarAccounts } = session
  const isKnown = (account: string) => calendarAccounts.some(({ id }) => id === account)
  // An empty list and duplicates are refused: for two equal ids, the set has size 1 but the list
  // has length 2.
  const isValidList =
    accounts.length > 0 && accounts.length <= MAX_ACCOUNTS && new Set(accounts).size === accounts.length
  if (!capabilities.includes(CALENDARS) || !eventSourceUrl || !isValidList || !accounts.every(isKnown))
    throw new Failure(
      403,
      'CALENDAR_ALERTS_UNAVAILABLE',
      'Calendar reminders are unavailable for the selected accounts.',
    )
  const values = { types: 'CalendarAlert', closeafter: 'no', ping: PING_SECONDS }
  return trustedUrl(server, fillTemplate(eventSourceUrl, values, 'Unknown calendar stream placeholder.'))
}

export interface Listener {
  accounts: readonly string[]
  /** Stops the stream without an error. */
  signal: AbortSignal
  /** Called when the stream has started. */
  ready: () => unknown
  /** Called for each reminder. The next one is read once the returned promise is settled. */
  receive: (notice: CalendarAlertNotice) => unknown
}

/** Passes on reminders as they become due, until the signal is aborted. Throws if the stream ends before. */
export async function streamCalendarNotices(connection: JmapConnection, listener: Listener): Promise<void> {
  const url = calendarStreamUrl(connection, listener.accounts)
  const idle = new AbortController()
  // Either signal ends the request and the reading. They stay separate so that the catch block can
  // tell a wanted stop from a timeout.
  const signal = AbortSignal.any([listener.signal, idle.signal])
  // Used by the first timer only. Once the stream has started, silence aborts without the hint
  // about buffering.
  const giveUp = () => {
    logHeldStream(url)
    idle.abort()
  }
  const timer = { current: setTimeout(giveUp, OPEN_TIMEOUT_MS) }
  const resetTimer = () => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => idle.abort(), IDLE_TIMEOUT_MS)
  }
  try {
    const body = await openStream(connection, url, signal)
    // The opening timer still runs here, so `ready` has to settle within what is left of the 45
    // seconds.
    await listener.ready()
    resetTimer()
    await readNotices(body, listener, resetTimer)
    // A stream that the server closes normally is a failure too, since reminders would silently
    // stop.
    throw new Failure(502, 'CALENDAR_STREAM_ENDED', DISCONNECTED)
  } catch (error) {
    // Comes first because an abort by the listener also surfaces as an error from the request or
    // the read.
    if (listener.signal.aborted) return
    if (error instanceof Failure) throw error
    const code = idle.signal.aborted ? 'CALENDAR_STREAM_TIMEOUT' : 'CALENDAR_STREAM_UNAVAILABLE'
    throw new Failure(502, code, DISCONNECTED)
  } finally {
    clearTimeout(timer.current)
    // Releases the connection if the stream is left early, such as when `ready` throws before the
    // body is read.
    idle.abort()
  }
}

/** By default, nginx holds back a stream until it has a few kilobytes, so that reminders never arrive. */
function logHeldStream(url: string): void {
  const { origin } = new URL(url)
  logOncePerMinute(
    `reminders ${origin}`,
    `The mail server at ${origin} sends no calendar reminders: if it is behind a reverse proxy, turn off buffering there, such as with "proxy_buffering off" in nginx.`,
  )
}

async function openStream(
  { server, authorization, fetcher }: JmapConnection,
  url: string,
  signal: AbortSignal,
): Promise<ReadableStream<Uint8Array>> {
  const sendRequest = async (target: string) => {
    const headers = { authorization: await authorization(), accept: 'text/event-stream', 'user-agent': USER_AGENT }
    const response = await fetcher(target, { headers, redirect: 'manual', signal })
    // With manual redirects, the status and `location` arrive here as sent, and without a
    // `location` there is nowhere to go.
    if (REDIRECT_STATUSES.has(response.status) && !response.headers.get('location'))
      throw rejectResponse(response, 502, 'CALENDAR_STREAM_INVALID', 'Invalid calendar stream redirect.')
    return response
  }
  const response = await followRedirects(server, url, sendRequest, {
    loopMessage: 'Calendar stream redirected too many times.',
  })
  const { status, ok, headers, body } = response
  if (status === 401 || status === 403)
    throw rejectResponse(response, 401, 'AUTH_REQUIRED', 'Calendar sign-in was rejected or expired.')
  // Accepts parameters, as in "text/event-stream; charset=utf-8", but not a longer type such as
  // "text/event-streams".
  if (ok && body && /^text\/event-stream\s*(;|$)/i.test(headers.get('content-type') ?? '')) return body
  const message = 'The server could not start calendar reminder delivery.'
  throw rejectResponse(response, 502, 'CALENDAR_STREAM_UNAVAILABLE', message)
}

/**
 * Cancels the unread body so that it doesn't hold the connection, and ignores a failing cancel.
 * The failure is returned, not thrown, so callers must throw it.
 */
function rejectResponse({ body }: Response, ...failure: [status: number, code: string, message: string]): Failure {
  body?.cancel().catch(() => {})
  return new Failure(...failure)
}

async function readNotices(
  body: ReadableStream<Uint8Array>,
  { accounts, receive }: Listener,
  resetTimer: () => void,
): Promise<void> {
  const events = new EventDecoder()
  // Keeps the start of a character that is split between two chunks. Invalid UTF-8 throws and
  // thereby ends the stream.
  const text = new TextDecoder('utf-8', { fatal: true })
  // Lasts for one connection: after reconnecting, a snoozed alert is passed on once more.
  const snoozed = new Set<string>()
  for await (const chunk of body) {
    if (chunk.byteLength > MAX_CHUNK_BYTES) throw invalid('The calendar notification stream exceeded its chunk limit.')
    // Pings count as well, as the timer restarts before anything is decoded. It keeps running
    // while `receive` is awaited below.
    resetTimer()
    for (const { event, data } of events.push(text.decode(chunk, { stream: true }))) {
      // Other events are skipped before their data is parsed. A notice that fails validation is
      // skipped too, but malformed JSON ends the stream.
      const notice = event === 'calendarAlert' && calendarNotice(parseJson(data), accounts)
      if (!notice || snoozed.has(notice.alertId)) continue
      // The reminder of a series may be sent for each occurrence, thousands at the same time.
      if (notice.alertId.startsWith(SNOOZED_PREFIX)) snoozed.add(notice.alertId)
      await receive(notice)
    }
  }
}

function parseJson(data: string): unknown {
  try {
    return JSON.parse(data)
  } catch {
    throw invalid('The server returned an invalid calendar reminder.')
  }
}

const invalid = (message: string) => new Failure(502, 'CALENDAR_STREAM_INVALID', message)
