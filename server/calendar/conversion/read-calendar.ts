import { inSharedTurn } from '../../jmap/turns.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import type { CalendarText } from './read-worker.ts'

const WORKER = new URL('./read-worker.ts', import.meta.url)
const MEMORY = 512
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2

/**
 * Reads a calendar file that anybody may have written, where one that takes for ever keeps nobody waiting. Nothing for
 * one whose structure makes no sense, or that is too much work.
 */
export async function readCalendar(text: string): Promise<CalendarText | undefined> {
  try {
    const reading = inSharedTurn('calendar files', MOST_AT_ONCE, () => runWorker(WORKER, text, { memory: MEMORY }))
    return (await reading) as CalendarText | undefined
  } catch (error) {
    if (error instanceof WorkerEnded) return undefined
    throw error
  }
}
