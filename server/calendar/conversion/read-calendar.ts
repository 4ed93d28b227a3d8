import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import type { ParsedCalendarFile, parseCalendarFile } from './parse-calendar-file.ts'

const MODULE = new URL('./parse-calendar-file.ts', import.meta.url)
const LIMITS = { queue: 'calendar files', maxMemoryMb: 512 }

/**
 * Parses a calendar file in a thread, because an outsider can write one that takes forever. Returns undefined if its
 * structure is invalid or parsing takes too long. Stops when `signal` is aborted.
 */
export async function readCalendar(text: string, signal?: AbortSignal): Promise<ParsedCalendarFile | undefined> {
  try {
    return await runInThread<typeof parseCalendarFile>(MODULE, 'parseCalendarFile', [text], { ...LIMITS, signal })
  } catch (error) {
    if (error instanceof ThreadError) return undefined
    throw error
  }
}
