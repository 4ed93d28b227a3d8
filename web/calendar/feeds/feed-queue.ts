import type { CalendarSource } from '../../api/calendar-source.ts'
import { ApiError } from '../../api/request.ts'
import { type Clock, pause } from '../../lib/clock.ts'

export type Feeds = NonNullable<CalendarSource['feeds']>

/** A slow host delays the next request only for this long. */
const MAX_TURN_MS = 750
const FIRST_RETRY_DELAY_MS = 250
const MAX_RETRIES = 6

interface QueueOptions {
  signal?: AbortSignal
  /** Whether the host is known to be slow. Then it doesn't delay the next request at all. */
  isSlow?(): boolean
}

/**
 * The server loads at most two feeds of a user at the same time. So each page requests one after the other, and tries
 * again while the server is busy.
 */
export class FeedQueue {
  readonly #clock: Clock
  #last: Promise<unknown> = Promise.resolve()

  constructor(clock: Clock) {
    this.#clock = clock
  }

  run<Response>(
    request: () => Promise<Response>,
    { signal = new AbortController().signal, isSlow = () => false }: QueueOptions = {},
  ): Promise<Response> {
    const response = this.#last.then(() => this.#retryWhileBusy(request, signal))
    const turn = this.#last.then(() => new Promise<void>((end) => this.#clock.after(isSlow() ? 0 : MAX_TURN_MS, end)))
    this.#last = Promise.race([turn, response]).catch(() => {})
    return response
  }

  async #retryWhileBusy<Response>(request: () => Promise<Response>, signal: AbortSignal): Promise<Response> {
    for (let retries = 0; ; retries++) {
      signal.throwIfAborted()
      try {
        return await request()
      } catch (error) {
        const isBusy = error instanceof ApiError && error.code === 'FEED_BUSY'
        if (!isBusy || signal.aborted || retries === MAX_RETRIES) throw error
      }
      await pause(this.#clock, FIRST_RETRY_DELAY_MS * 2 ** retries, signal)
    }
  }
}

export function withFeedQueue(feeds: Feeds, queue: FeedQueue): Feeds {
  return {
    ...feeds,
    events: (account, request, signal) => queue.run(() => feeds.events(account, request, signal), { signal }),
  }
}
