import type { FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { inSharedTurn } from '../../jmap/turns.ts'
import { Failure } from '../../lib/failure.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import { FEED_BYTES } from './feed-address.ts'
import { feedWindow } from './feed-events.ts'
import type { FeedAnswer } from './feed-worker.ts'

const WORKER = new URL('./feed-worker.ts', import.meta.url)
const MEMORY = 128
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2

/** The dates of a feed within a range, found where a hostile or huge one harms nobody else. */
export async function expandCalendarFeed(text: string, range: FeedRange, signal?: AbortSignal): Promise<FeedExpansion> {
  const window = feedWindow(range)
  if (Buffer.byteLength(text) > FEED_BYTES)
    throw new Failure(422, 'FEED_SIZE', 'This calendar exceeds the 4 MiB subscription limit.')
  if (signal?.aborted) throw feedCancelled()
  try {
    const work = () => runWorker(WORKER, { text, range: window }, { memory: MEMORY, signal })
    const answer = (await inSharedTurn('subscribed calendars', MOST_AT_ONCE, work)) as FeedAnswer
    if ('result' in answer) return answer.result
    throw new Failure(422, 'FEED_PARSE', answer.error)
  } catch (error) {
    if (error instanceof WorkerEnded)
      throw new Failure(
        422,
        'FEED_COMPLEXITY',
        'This calendar is too complex to display. Its previous events have been kept.',
      )
    throw signal?.aborted ? feedCancelled() : error
  }
}

export const feedCancelled = () => new Failure(499, 'FEED_CANCELLED', 'Calendar loading was cancelled.')
