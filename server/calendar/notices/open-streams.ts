import { Failure } from '../../lib/failure.ts'
import type { SignInSession } from '../../session-types.ts'

/** A thousand take some 50 MB. */
const MOST = 4000
/** One takes over from the other. Nobody takes the places of all: a user has a hundred sign-ins at most. */
const MOST_OF_SIGN_IN = 2
const LONGEST_TIMER = 2 ** 31 - 1

/** What stays open for sign-ins: it ends with them, and with the application. */
export class OpenStreams {
  readonly #all = new Set<AbortController>()
  readonly #now: () => number

  constructor(now: () => number) {
    this.#now = now
  }

  /** Refuses when there is no room for one more stream of each of these sign-ins. */
  admit(sessions: readonly SignInSession[]): void {
    const isFull = ({ calendarStreams = new Set() }: SignInSession) =>
      this.#all.intersection(calendarStreams).size >= MOST_OF_SIGN_IN
    if (this.#all.size + sessions.length > MOST || sessions.some(isFull))
      throw new Failure(
        429,
        'CALENDAR_STREAM_LIMIT',
        'Too many reminder connections. Close another Tavro tab and retry.',
      )
  }

  /** Runs what ends when `stop` fires: after the sign-in at the latest. */
  async run<T>(
    session: SignInSession,
    work: (stop: AbortController) => Promise<T>,
    longest = LONGEST_TIMER,
  ): Promise<T> {
    const stop = new AbortController()
    session.calendarStreams ??= new Set()
    const registers = [session.calendarStreams, this.#all]
    for (const streams of registers) streams.add(stop)
    const left = Math.min(session.expires - this.#now(), longest, LONGEST_TIMER)
    const timer = setTimeout(() => stop.abort(), Math.max(left, 1))
    try {
      return await work(stop)
    } finally {
      stop.abort()
      clearTimeout(timer)
      for (const streams of registers) streams.delete(stop)
    }
  }

  close(): void {
    for (const stream of this.#all) stream.abort()
  }
}
