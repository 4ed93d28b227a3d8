import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import type { JsonTexts, splitJsonCalendar } from './split-json-calendar.ts'

const MODULE = new URL('./split-json-calendar.ts', import.meta.url)
const LIMITS = { queue: 'calendar files', maxMemoryMb: 512 }

/** Splits a JSCalendar file into its entries. This runs in a thread, since parsing a hostile file can take long. */
export async function readJsonCalendar(text: string, maxEntries: number, signal?: AbortSignal): Promise<JsonTexts> {
  try {
    return await runInThread<typeof splitJsonCalendar>(MODULE, 'splitJsonCalendar', [text, maxEntries], {
      ...LIMITS,
      signal,
    })
  } catch (error) {
    if (error instanceof ThreadError) return undefined
    throw error
  }
}
