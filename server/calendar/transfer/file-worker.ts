/*
 * Converts the entries in its `workerData` to iCalendar text on a separate thread, and posts back
 * one answer with either the text or an error.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { Failure } from '../../lib/failure.ts'
import { calendarFile } from './calendar-file.ts'

/** What the thread answers: the file, or what the page is told instead. */
export type FileAnswer = { text: string } | { error: { status: number; code: string; message: string } }

function answer(): FileAnswer {
  try {
    const { entries, title } = workerData as { entries: unknown; title: string }
    return { text: calendarFile(entries, 'ics', title) }
  } catch (error) {
    const message = 'This calendar could not be converted. Download a full JSON backup instead.'
    const known = error instanceof Failure ? error : new Failure(422, 'CALENDAR_EXPORT_FORMAT', message)
    // Plain fields are posted, since cloning an error to another thread drops members such as
    // `status`.
    return { error: { status: known.status, code: known.code, message: known.message } }
  }
}

parentPort?.postMessage(answer())
