import type { FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { Failure } from '../../lib/failure.ts'
import { inThread, WorkEnded } from '../../lib/in-thread.ts'
import { FEED_BYTES } from './feed-address.ts'
import { feedWindow, type parseCalendarFeed } from './feed-events.ts'

const MODULE = new URL('./feed-events.ts', import.meta.url)
const KEPT = 'Its previous events have been kept.'
const LIMITS = { line: 'subscribed calendars', memory: 128 }

/** The dates of a feed within a range, found where a hostile or huge one harms nobody else. */
export async function expandCalendarFeed(text: string, range: FeedRange, signal?: AbortSignal): Promise<FeedExpansion> {
  const window = feedWindow(range)
  if (Buffer.byteLength(text) > FEED_BYTES)
    throw new Failure(422, 'FEED_SIZE', 'This calendar exceeds the 4 MiB subscription limit.')
  if (signal?.aborted) throw feedCancelled()
  try {
    return await inThread<typeof parseCalendarFeed>(MODULE, 'parseCalendarFeed', [text, window], { ...LIMITS, signal })
  } catch (error) {
    if (signal?.aborted) throw feedCancelled()
    if (error instanceof Failure) throw new Failure(422, 'FEED_PARSE', error.message)
    if (!(error instanceof WorkEnded)) throw error
    throw error.reason === 'error'
      ? new Failure(422, 'FEED_PARSE', `This calendar contains unreadable events. ${KEPT}`)
      : new Failure(422, 'FEED_COMPLEXITY', `This calendar is too complex to display. ${KEPT}`)
  }
}

export const feedCancelled = () => new Failure(499, 'FEED_CANCELLED', 'Calendar loading was cancelled.')
