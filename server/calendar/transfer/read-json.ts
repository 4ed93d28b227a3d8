import { inSharedTurn } from '../../jmap/turns.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import type { JsonEntries } from './json-worker.ts'

const WORKER = new URL('./json-worker.ts', import.meta.url)
const MEMORY = 512
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2

/** Takes a JSCalendar file apart, which may be brackets alone; none of its entries where there are more than `most`. */
export async function readJsonCalendar(text: string, most: number): Promise<JsonEntries> {
  try {
    const reading = inSharedTurn('calendar files', MOST_AT_ONCE, () =>
      runWorker(WORKER, { text, most }, { memory: MEMORY }),
    )
    return (await reading) as JsonEntries
  } catch (error) {
    if (error instanceof WorkerEnded) return undefined
    throw error
  }
}
