import type { ReminderSource } from '../../../shared/calendar/reminders.ts'
import { asObject, isObject } from '../../../shared/lib/json.ts'
import type { HealthNotice } from '../../api/connection-health.ts'
import { reportExpired, withConnection } from '../../api/request.ts'
import { pageRelativeUrl } from '../../lib/page-url.ts'

/** Who wants to hear of the reminders of one sign-in. */
interface CalendarAlertListener {
  accounts: string[]
  connectionId: string
  connectionVersion?: string
  ready(): void
  error(): void
  /** Takes a reminder, as the server tells it. */
  notice(notice: Record<string, unknown>): void
}

/** Several mailboxes begin to listen one after the other: they get one stream together. */
const GATHERING = 250
/**
 * The server ends each stream after five minutes, and nobody repeats what falls due before there is another. The timers
 * of a page in the background run up to a minute late.
 */
const RENEW_AFTER = 3 * 60_000
const FIRST_PAUSE = 30_000
const LONGEST_PAUSE = 5 * 60_000
const ENDED = ['SESSION_EXPIRED', 'CONNECTION_CHANGED', 'AUTH_FAILED']

/** The one stream of reminders of this page, for all sign-ins that want them. */
class CalendarAlerts {
  readonly #listeners = new Set<CalendarAlertListener>()
  #running: AlertStream | undefined
  /** Takes over once it is ready. */
  #next: AlertStream | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  #pause = FIRST_PAUSE
  /** The last stream was refused: the next one waits. */
  #isRefused = false
  /** The connections whose mail servers other requests did not reach. */
  readonly #away = new Set<string | undefined>()

  constructor() {
    window.addEventListener('tavro-connection-health', (event) => {
      const { connectionId, status } = (event as CustomEvent<HealthNotice>).detail
      if (status === 'unavailable') this.#away.add(connectionId)
      // It is there again: what falls due before the next try would be lost.
      else if (this.#away.delete(connectionId) && this.#isRefused) this.#openAfter(GATHERING)
    })
  }

  subscribe(listener: CalendarAlertListener): () => void {
    this.#listeners.add(listener)
    this.#changed()
    return () => {
      this.#listeners.delete(listener)
      this.#changed()
    }
  }

  #changed(): void {
    // The server admits two streams of a sign-in: one that is not needed any more must be gone before another comes.
    this.#next?.close()
    this.#next = undefined
    this.#pause = FIRST_PAUSE
    this.#openAfter(GATHERING)
  }

  #openAfter(milliseconds: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#open(), milliseconds)
  }

  #open(): void {
    this.#isRefused = false
    this.#next?.close()
    if (this.#listeners.size === 0) {
      this.#running?.close()
      this.#running = undefined
      return
    }
    const stream: AlertStream = new AlertStream(this.#listeners, {
      ready: () => this.#ready(stream),
      failed: (isOver) => this.#failed(stream, isOver),
    })
    this.#next = stream
  }

  #ready(stream: AlertStream): void {
    if (stream === this.#next) {
      this.#running?.close()
      this.#running = stream
      this.#next = undefined
    }
    this.#pause = FIRST_PAUSE
    this.#openAfter(RENEW_AFTER)
  }

  /** The browser comes back by itself after a drop, but never after a refusal. */
  #failed(stream: AlertStream, isOver: boolean): void {
    // Nothing is lost while the other one runs.
    if (stream === this.#running || !this.#running) stream.tellError()
    if (!isOver) return
    if (stream === this.#running) this.#running = undefined
    else this.#next = undefined
    if (this.#next) return
    this.#isRefused = true
    this.#openAfter(this.#pause)
    this.#pause = Math.min(this.#pause * 2, LONGEST_PAUSE)
  }
}

const alerts = new CalendarAlerts()

/** The result ends it. */
export function subscribeCalendarAlerts(listener: CalendarAlertListener): () => void {
  return alerts.subscribe(listener)
}

interface StreamEvents {
  /** Every sign-in has answered, well or not. */
  ready(): void
  /** It is over when the browser does not open it again. */
  failed(isOver: boolean): void
}

class AlertStream {
  readonly #source: EventSource
  /** Those of now: who ended since is not called any more. */
  readonly #current: ReadonlySet<CalendarAlertListener>
  readonly #listeners: CalendarAlertListener[]

  constructor(current: ReadonlySet<CalendarAlertListener>, { ready, failed }: StreamEvents) {
    this.#current = current
    this.#listeners = [...current]
    this.#source = new EventSource(pageRelativeUrl(`api/${streamPath(this.#listeners)}`))
    this.#source.addEventListener('error', () => failed(this.#source.readyState === EventSource.CLOSED))
    if (this.#listeners.length === 1) this.#hearOne(ready)
    else this.#hearSeveral(ready)
  }

  close(): void {
    this.#source.close()
  }

  tellError(): void {
    for (const listener of this.#live()) listener.error()
  }

  #live(): CalendarAlertListener[] {
    return this.#listeners.filter((listener) => this.#current.has(listener))
  }

  #hearOne(ready: () => void): void {
    this.#source.addEventListener('ready', () => {
      ready()
      for (const listener of this.#live()) listener.ready()
    })
    this.#source.addEventListener('calendarAlert', ({ data }) => {
      for (const listener of this.#live()) listener.notice(parsed(data))
    })
  }

  #hearSeveral(ready: () => void): void {
    let awaited = new Set(this.#listeners)
    // One whose mail server is away answers again and again.
    const answer = (listener: CalendarAlertListener) => {
      if (awaited.delete(listener) && awaited.size === 0) ready()
    }
    this.#source.addEventListener('ready', () => {
      awaited = new Set(this.#listeners)
    })
    this.#source.addEventListener('calendarAlert', ({ data }) =>
      this.#tell(data, (listener, { notice }) => isObject(notice) && listener.notice(notice)),
    )
    this.#source.addEventListener('sourceReady', ({ data }) => {
      this.#tell(data, (listener) => {
        answer(listener)
        listener.ready()
      })
    })
    this.#source.addEventListener('sourceError', ({ data }) => {
      this.#tell(data, (listener, { code }) => {
        answer(listener)
        listener.error()
        const { connectionId, connectionVersion } = listener
        if (ENDED.includes(String(code))) reportExpired({ connectionId, connectionVersion })
      })
    })
  }

  #tell(data: string, take: (listener: CalendarAlertListener, event: Record<string, unknown>) => void): void {
    const event = parsed(data)
    const { connectionId, connectionVersion } = event
    for (const listener of this.#live())
      if (listener.connectionId === connectionId && listener.connectionVersion === connectionVersion)
        take(listener, event)
  }
}

function streamPath(listeners: CalendarAlertListener[]): string {
  const [first] = listeners
  if (first && listeners.length === 1) {
    const accounts = new URLSearchParams(first.accounts.map((id) => ['accountId', id]))
    return withConnection(`calendar-alerts?${accounts}`, first.connectionId, first.connectionVersion)
  }
  const sources = listeners.map(({ connectionId, connectionVersion, accounts }): [string, string] => [
    'source',
    JSON.stringify({ connectionId, connectionVersion, accounts } satisfies ReminderSource),
  ])
  return `calendar-alerts-connections?${new URLSearchParams(sources)}`
}

/** What cannot be read says nothing. */
function parsed(text: string): Record<string, unknown> {
  try {
    const event: unknown = JSON.parse(text)
    return asObject(event)
  } catch {
    return {}
  }
}
