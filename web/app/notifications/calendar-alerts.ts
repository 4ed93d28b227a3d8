import type { ReminderSource } from '../../../shared/calendar/reminders.ts'
import { isObject, objectOf } from '../../../shared/lib/json.ts'
import type { HealthNotice } from '../../api/connection-health.ts'
import { reportExpired, withConnection } from '../../api/request.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { pageRelativeUrl } from '../../lib/page-url.ts'

/** Receives the reminders of one connection. */
interface CalendarAlertListener extends ReminderSource {
  ready(): void
  error(): void
  /** Called with each reminder, unvalidated. */
  notice(notice: Record<string, unknown>): void
}

/** Mailboxes subscribe one after the other. The delay collects them into a single stream. */
const SUBSCRIBE_DELAY_MS = 250
/**
 * The server closes each stream after five minutes. Only with Stalwart, it repeats reminders that are due while there is
 * none.
 * Timers of background pages can be up to a minute late.
 */
const RENEW_INTERVAL_MS = 3 * 60_000
const MIN_RETRY_DELAY_MS = 30_000
const MAX_RETRY_DELAY_MS = 5 * 60_000
const EXPIRED_CODES = ['SESSION_EXPIRED', 'CONNECTION_CHANGED', 'AUTH_FAILED']

/** The event stream for calendar reminders, shared by all connections of this page. */
class CalendarAlerts {
  readonly #listeners = new Set<CalendarAlertListener>()
  #current: AlertStream | undefined
  /** Replaces the current stream once it is ready. */
  #next: AlertStream | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  #retryDelay = MIN_RETRY_DELAY_MS
  /** Whether the last stream was rejected and the next attempt is pending. */
  #isRetrying = false
  /** Connections whose mail server is unavailable according to other requests. */
  readonly #unavailable = new Set<string | undefined>()

  constructor() {
    window.addEventListener('tavro-connection-health', (event) => {
      const { connectionId, status } = (event as CustomEvent<HealthNotice>).detail
      if (status === 'unavailable') this.#unavailable.add(connectionId)
      // The mail server is available again. Reminders that are due before the scheduled retry would be lost.
      else if (this.#unavailable.delete(connectionId) && this.#isRetrying) this.#scheduleOpen(SUBSCRIBE_DELAY_MS)
    })
  }

  subscribe(listener: CalendarAlertListener): () => void {
    this.#listeners.add(listener)
    this.#handleListenersChange()
    return () => {
      this.#listeners.delete(listener)
      this.#handleListenersChange()
    }
  }

  #handleListenersChange(): void {
    // The server allows two streams per connection, so an unused one has to be closed before opening another.
    this.#next?.close()
    this.#next = undefined
    this.#retryDelay = MIN_RETRY_DELAY_MS
    this.#scheduleOpen(SUBSCRIBE_DELAY_MS)
  }

  #scheduleOpen(delayMs: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#open(), delayMs)
  }

  #open(): void {
    this.#isRetrying = false
    this.#next?.close()
    if (this.#listeners.size === 0) {
      this.#current?.close()
      this.#current = undefined
      return
    }
    const stream: AlertStream = new AlertStream(this.#listeners, {
      ready: () => this.#handleReady(stream),
      failed: (isClosed) => this.#handleFailure(stream, isClosed),
    })
    this.#next = stream
  }

  #handleReady(stream: AlertStream): void {
    if (stream === this.#next) {
      this.#current?.close()
      this.#current = stream
      this.#next = undefined
    }
    this.#retryDelay = MIN_RETRY_DELAY_MS
    this.#scheduleOpen(RENEW_INTERVAL_MS)
  }

  /** Browsers reconnect automatically after a network error, but not after a rejected request. */
  #handleFailure(stream: AlertStream, isClosed: boolean): void {
    // No reminders are lost while the other stream is open.
    if (stream === this.#current || !this.#current) stream.reportError()
    if (!isClosed) return
    if (stream === this.#current) this.#current = undefined
    else this.#next = undefined
    if (this.#next) return
    this.#isRetrying = true
    this.#scheduleOpen(this.#retryDelay)
    this.#retryDelay = Math.min(this.#retryDelay * 2, MAX_RETRY_DELAY_MS)
  }
}

const calendarAlerts = new CalendarAlerts()

/** Subscribes to calendar reminders. Returns a function that unsubscribes. */
export function subscribeCalendarAlerts(listener: CalendarAlertListener): () => void {
  return calendarAlerts.subscribe(listener)
}

interface StreamEvents {
  /** Called when the server has responded for each connection, whether successfully or not. */
  ready(): void
  /** Called after an error. `isClosed` means that the browser won't reconnect. */
  failed(isClosed: boolean): void
}

class AlertStream {
  readonly #source: EventSource
  /** The current subscribers. Those that have unsubscribed since the stream was opened are skipped. */
  readonly #subscribed: ReadonlySet<CalendarAlertListener>
  readonly #listeners: CalendarAlertListener[]

  constructor(subscribed: ReadonlySet<CalendarAlertListener>, { ready, failed }: StreamEvents) {
    this.#subscribed = subscribed
    this.#listeners = [...subscribed]
    // When the connection breaks, the browser opens the stream again with the same id.
    const path = `${streamPath(this.#listeners)}&stream=${crypto.randomUUID()}`
    this.#source = new EventSource(pageRelativeUrl(`api/${path}`))
    this.#source.addEventListener('error', () => failed(this.#source.readyState === EventSource.CLOSED))
    if (this.#listeners.length === 1) this.#listenForOne(ready)
    else this.#listenForSeveral(ready)
  }

  close(): void {
    this.#source.close()
  }

  reportError(): void {
    for (const listener of this.#activeListeners()) listener.error()
  }

  #activeListeners(): CalendarAlertListener[] {
    return this.#listeners.filter((listener) => this.#subscribed.has(listener))
  }

  #listenForOne(ready: () => void): void {
    this.#source.addEventListener('ready', () => {
      ready()
      for (const listener of this.#activeListeners()) listener.ready()
    })
    this.#source.addEventListener('calendarAlert', ({ data }) => {
      for (const listener of this.#activeListeners()) listener.notice(parseEvent(data))
    })
    this.#source.addEventListener('delivered', ({ data }) => {
      for (const listener of this.#activeListeners()) listener.since = Number(parseEvent(data).time)
    })
  }

  #listenForSeveral(ready: () => void): void {
    let pending = new Set(this.#listeners)
    // A connection with an unavailable mail server responds repeatedly.
    const handleResponse = (listener: CalendarAlertListener) => {
      if (pending.delete(listener) && pending.size === 0) ready()
    }
    this.#source.addEventListener('ready', () => {
      pending = new Set(this.#listeners)
    })
    this.#source.addEventListener('calendarAlert', ({ data }) =>
      this.#forward(data, (listener, { notice }) => isObject(notice) && listener.notice(notice)),
    )
    this.#source.addEventListener('sourceDelivered', ({ data }) =>
      this.#forward(data, (listener, { time }) => {
        listener.since = Number(time)
      }),
    )
    this.#source.addEventListener('sourceReady', ({ data }) => {
      this.#forward(data, (listener) => {
        handleResponse(listener)
        listener.ready()
      })
    })
    this.#source.addEventListener('sourceError', ({ data }) => {
      this.#forward(data, (listener, { code }) => {
        handleResponse(listener)
        listener.error()
        const { connectionId, connectionVersion } = listener
        if (EXPIRED_CODES.includes(String(code))) reportExpired({ connectionId, connectionVersion })
      })
    })
  }

  #forward(data: string, handle: (listener: CalendarAlertListener, event: Record<string, unknown>) => void): void {
    const event = parseEvent(data)
    const { connectionId, connectionVersion } = event
    for (const listener of this.#activeListeners())
      if (listener.connectionId === connectionId && listener.connectionVersion === connectionVersion)
        handle(listener, event)
  }
}

function streamPath(listeners: CalendarAlertListener[]): string {
  const [first] = listeners
  if (first && listeners.length === 1) {
    const accounts = new URLSearchParams(first.accounts.map((id) => ['accountId', id]))
    if (first.selected) accounts.set('selected', '1')
    if (first.since) accounts.set('since', String(first.since))
    accounts.set('timeZone', localTimeZone())
    return withConnection(`calendar-alerts?${accounts}`, first.connectionId, first.connectionVersion)
  }
  const sources = listeners.map(({ connectionId, connectionVersion, accounts, selected, since }): [string, string] => [
    'source',
    JSON.stringify({ connectionId, connectionVersion, accounts, selected, since } satisfies ReminderSource),
  ])
  return `calendar-alerts-connections?${new URLSearchParams([...sources, ['timeZone', localTimeZone()]])}`
}

/** Returns an empty object for invalid data. */
function parseEvent(text: string): Record<string, unknown> {
  try {
    const event: unknown = JSON.parse(text)
    return objectOf(event)
  } catch {
    return {}
  }
}
