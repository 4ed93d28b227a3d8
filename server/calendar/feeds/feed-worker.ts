/*
 * Parses one feed in a worker thread: text and range arrive as `workerData`, and a single answer
 * is posted to the parent.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { FeedExpansion } from '../../../shared/calendar/calendar-feeds.ts'
import { Failure } from '../../lib/failure.ts'
import { parseCalendarFeed } from './feed-events.ts'

/** What the thread answers: the events, or what is told instead. */
export type FeedAnswer = { result: FeedExpansion } | { error: string }

function answer(): FeedAnswer {
  try {
    const { text, range } = workerData as { text: unknown; range: unknown }
    return { result: parseCalendarFeed(text, range) }
  } catch (error) {
    // Used for errors other than a `Failure`, whose own texts are not meant for users.
    const unknown = 'This calendar contains unreadable events. Its previous events have been kept.'
    return { error: error instanceof Failure ? error.message : unknown }
  }
}

parentPort?.postMessage(answer())
