import { inThread, WorkEnded } from '../../lib/in-thread.ts'
import type { CalendarText, calendarText } from './calendar-text.ts'

const MODULE = new URL('./calendar-text.ts', import.meta.url)
const LIMITS = { line: 'calendar files', memory: 512 }

/**
 * Reads a calendar file that anybody may have written, where one that takes for ever keeps nobody waiting. Nothing for
 * one whose structure makes no sense, or that is too much work. It is not read on when `gone` fires.
 */
export async function readCalendar(text: string, gone?: AbortSignal): Promise<CalendarText | undefined> {
  try {
    return await inThread<typeof calendarText>(MODULE, 'calendarText', [text], { ...LIMITS, signal: gone })
  } catch (error) {
    if (error instanceof WorkEnded) return undefined
    throw error
  }
}
