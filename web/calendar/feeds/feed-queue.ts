import type { CalendarSource } from '../../api/calendar-source.ts'
import { ApiError } from '../../api/request.ts'
import { type Clock, pause } from '../../lib/clock.ts'

export type Feeds = NonNullable<CalendarSource['feeds']>

/** A host that is silent for longer holds up the others no more. */
const TURN = 750
const FIRST_WAIT = 250
const MOST_RETRIES = 6

interface Turn {
  signal?: AbortSignal
  /** Its host is known for not answering: nobody stands behind it. */
  isSlow?(): boolean
}

/** The server reads two feeds of a person at once: one page asks for one at a time, and again while it is busy. */
export class FeedQueue {
  readonly #clock: Clock
  #last: Promise<unknown> = Promise.resolve()

  constructor(clock: Clock) {
    this.#clock = clock
  }

  run<Answer>(
    request: () => Promise<Answer>,
    { signal = new AbortController().signal, isSlow = () => false }: Turn = {},
  ): Promise<Answer> {
    const answer = this.#last.then(() => this.#patiently(request, signal))
    const turn = this.#last.then(() => new Promise<void>((end) => this.#clock.after(isSlow() ? 0 : TURN, end)))
    this.#last = Promise.race([turn, answer]).catch(() => {})
    return answer
  }

  async #patiently<Answer>(request: () => Promise<Answer>, signal: AbortSignal): Promise<Answer> {
    for (let retries = 0; ; retries++) {
      signal.throwIfAborted()
      try {
        return await request()
      } catch (error) {
        const isBusy = error instanceof ApiError && error.code === 'FEED_BUSY'
        if (!isBusy || signal.aborted || retries === MOST_RETRIES) throw error
      }
      await pause(this.#clock, FIRST_WAIT * 2 ** retries, signal)
    }
  }
}

export function withFeedQueue(feeds: Feeds, queue: FeedQueue): Feeds {
  return {
    ...feeds,
    events: (account, wanted, signal) => queue.run(() => feeds.events(account, wanted, signal), { signal }),
  }
}
