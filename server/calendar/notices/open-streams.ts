import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'

/** A thousand streams take about 50 MB. */
const MAX_STREAMS = 4000
/**
 * Two, so that a new stream can replace an old one. No user can take up all streams, since each has at most a hundred
 * sign-ins.
 */
const MAX_PER_SIGN_IN = 2
const MAX_TIMER_MS = 2 ** 31 - 1

/** Keeps track of the open streams of each sign-in, which end with the sign-in or the application. */
export class OpenStreams {
  /** With the id that the page has given to each. */
  readonly #all = new Map<AbortController, string | null>()
  readonly #now: () => number
  /** Whether the application is closing. The sign-ins remain valid. */
  isClosed = false

  constructor(now: () => number) {
    this.#now = now
  }

  /** Throws unless each of these sign-ins can open one more stream. */
  admit(sessions: readonly SignInSession[], id: string | null): void {
    if (id !== null) for (const { calendarStreams } of sessions) this.#endBroken(calendarStreams ?? [], id)
    const isFull = ({ calendarStreams = new Set() }: SignInSession) =>
      calendarStreams.intersection(this.#all).size >= MAX_PER_SIGN_IN
    if (this.#all.size + sessions.length > MAX_STREAMS || sessions.some(isFull))
      throw new Failure(
        429,
        'CALENDAR_STREAM_LIMIT',
        'Too many reminder connections. Close another Tavro tab and retry.',
      )
  }

  /**
   * Browsers open a stream again, with the same id, when its connection breaks. A phone that has left its Wi-Fi can't
   * tell the server about that.
   */
  #endBroken(streams: Iterable<AbortController>, id: string): void {
    for (const stream of streams) {
      if (this.#all.get(stream) !== id) continue
      stream.abort()
      this.#all.delete(stream)
    }
  }

  /** Runs a stream until it ends or `stop` is aborted, at the latest when the sign-in expires. */
  async run<T>(
    session: SignInSession,
    work: (stop: AbortController) => Promise<T>,
    { id = null, maxDuration = MAX_TIMER_MS }: { id?: string | null; maxDuration?: number } = {},
  ): Promise<T> {
    const stop = new AbortController()
    session.calendarStreams ??= new Set()
    session.calendarStreams.add(stop)
    this.#all.set(stop, id)
    const duration = Math.min(session.expires - this.#now(), maxDuration, MAX_TIMER_MS)
    const timer = setTimeout(() => stop.abort(), Math.max(duration, 1))
    try {
      return await work(stop)
    } finally {
      stop.abort()
      clearTimeout(timer)
      session.calendarStreams.delete(stop)
      this.#all.delete(stop)
    }
  }

  close(): void {
    this.isClosed = true
    for (const stream of this.#all.keys()) stream.abort()
  }
}
