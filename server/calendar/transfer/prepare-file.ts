/*
 * Turns calendar entries into the text of a downloadable file. JSON is created directly, while
 * other formats go to a thread with a memory limit, guarded by one flag for the whole module.
 * Failures of that thread become messages that point to the JSON backup.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { type CalendarFileFormat, calendarFile } from '../conversion/calendar-file.ts'

const MODULE = new URL('../conversion/calendar-file.ts', import.meta.url)
const MAX_MEMORY_MB = 96

let isConverting = false

/** Creates the file. iCalendar files are converted in a thread, one at a time. */
export async function prepareCalendarFile(
  entries: JsonObject[],
  format: CalendarFileFormat,
  title: string,
): Promise<string> {
  if (format === 'json') return calendarFile(entries, format, title)
  if (isConverting)
    throw new Failure(429, 'CALENDAR_EXPORT_BUSY', 'Another calendar file is being prepared. Try again shortly.')
  // No `await` lies between the check and this line, so two requests cannot both pass. A second
  // one is refused, not queued.
  isConverting = true
  try {
    return await runInThread<typeof calendarFile>(MODULE, 'calendarFile', [entries, format, title], {
      maxMemoryMb: MAX_MEMORY_MB,
    })
  } catch (error) {
    // Errors from outside the thread keep their own meaning and pass through.
    if (!(error instanceof ThreadError)) throw error
    const backup = 'Download a full JSON backup instead.'
    if (error.reason === 'error')
      throw new Failure(422, 'CALENDAR_EXPORT_FORMAT', `This calendar could not be converted. ${backup}`)
    const what = error.reason === 'time' ? 'is too complex to convert here' : 'could not be converted'
    throw new Failure(422, 'CALENDAR_EXPORT_COMPLEXITY', `This calendar ${what}. ${backup}`)
  } finally {
    // Also runs after a failure; otherwise later exports would stay blocked.
    isConverting = false
  }
}
