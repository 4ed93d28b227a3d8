import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import type { JsonEntries, jsonEntries } from './json-entries.ts'

const MODULE = new URL('./json-entries.ts', import.meta.url)
const LIMITS = { queue: 'calendar files', maxMemoryMb: 512 }

/** Takes a JSCalendar file apart, which may be brackets alone; none of its entries where there are more than `most`. */
export async function readJsonCalendar(text: string, most: number, gone?: AbortSignal): Promise<JsonEntries> {
  try {
    return await runInThread<typeof jsonEntries>(MODULE, 'jsonEntries', [text, most], { ...LIMITS, signal: gone })
  } catch (error) {
    if (error instanceof ThreadError) return undefined
    throw error
  }
}
