import type { JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import { type CalendarFileFormat, calendarFile } from './calendar-file.ts'
import type { FileAnswer } from './file-worker.ts'

const WORKER = new URL('./file-worker.ts', import.meta.url)
const MEMORY = 96

let converting = false

/** Makes the file. Calendar files are converted one at a time, where nothing else has to wait for them. */
export async function prepareCalendarFile(
  entries: JsonObject[],
  format: CalendarFileFormat,
  title: string,
): Promise<string> {
  if (format === 'json') return calendarFile(entries, format, title)
  if (converting)
    throw new Failure(429, 'CALENDAR_EXPORT_BUSY', 'Another calendar file is being prepared. Try again shortly.')
  converting = true
  try {
    const answer = (await runWorker(WORKER, { entries, title }, { memory: MEMORY })) as FileAnswer
    if ('text' in answer) return answer.text
    const { status, code, message } = answer.error
    throw new Failure(status, code, message)
  } catch (error) {
    if (!(error instanceof WorkerEnded)) throw error
    const what = error.timedOut ? 'is too complex to convert here' : 'could not be converted'
    throw new Failure(422, 'CALENDAR_EXPORT_COMPLEXITY', `This calendar ${what}. Download a full JSON backup instead.`)
  } finally {
    converting = false
  }
}
