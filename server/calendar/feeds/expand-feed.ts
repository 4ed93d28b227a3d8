/*
 * Checks the size of a feed and whether its request was cancelled, then has `parseCalendarFeed`
 * expand it in a thread and translates what goes wrong there into failures for the user. Errors of
 * an unknown kind are passed on unchanged.
 */
import type { FeedExpansion, FeedRange } from '../../../shared/calendar/calendar-feeds.ts'
import { Failure } from '../../lib/failure.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { FEED_BYTES } from './feed-address.ts'
import { feedWindow, type parseCalendarFeed } from './feed-events.ts'

const MODULE = new URL('./feed-events.ts', import.meta.url)
const KEPT_NOTE = 'Its previous events have been kept.'
const LIMITS = { queue: 'subscribed calendars', maxMemoryMb: 128 }

/**
 * Returns the occurrences of a feed within a range. Runs in a thread, so that a hostile or huge feed affects nobody
 * else.
 */
export async function expandCalendarFeed(text: string, range: FeedRange, signal?: AbortSignal): Promise<FeedExpansion> {
  const window = feedWindow(range)
  // Counts bytes, not characters: an "é" counts as two.
  if (Buffer.byteLength(text) > FEED_BYTES)
    throw new Failure(422, 'FEED_SIZE', 'This calendar exceeds the 4 MiB subscription limit.')
  if (signal?.aborted) throw feedCanceled()
  try {
    return await runInThread<typeof parseCalendarFeed>(MODULE, 'parseCalendarFeed', [text, window], {
      ...LIMITS,
      signal,
    })
  } catch (error) {
    // Tested first, so that a cancelled run is never reported as a broken calendar, whichever
    // error ended it.
    if (signal?.aborted) throw feedCanceled()
    // Keeps the parser's message, but replaces its status and code.
    if (error instanceof Failure) throw new Failure(422, 'FEED_PARSE', error.message)
    if (!(error instanceof ThreadError)) throw error
    throw error.reason === 'error'
      ? new Failure(422, 'FEED_PARSE', `This calendar contains unreadable events. ${KEPT_NOTE}`)
      : new Failure(422, 'FEED_COMPLEXITY', `This calendar is too complex to display. ${KEPT_NOTE}`)
  }
}

export const feedCanceled = () => new Failure(499, 'FEED_CANCELLED', 'Calendar loading was cancelled.')
