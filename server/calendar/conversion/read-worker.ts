import { parentPort, workerData } from 'node:worker_threads'
import type { JsonObject } from '../../../shared/json.ts'
import { fromIcalendar } from './from-icalendar.ts'
import { type ICalendar, parseIcalendar, unescaped, valueIn } from './icalendar-text.ts'

/** What a calendar file says. */
export interface CalendarText {
  method?: string
  /** The kinds of its entries, such as "VEVENT", and their identities. */
  kinds: string[]
  uids: string[]
  /** Missing when a date, a rule or a zone cannot be understood. */
  entries?: JsonObject[]
}

function answer(): CalendarText | undefined {
  try {
    const calendar = parseIcalendar(String(workerData))
    const { method, entries } = calendar
    const uids = entries.map((entry) => unescaped(valueIn(entry, 'UID') ?? ''))
    return { method, kinds: entries.map(({ name }) => name), uids, entries: converted(calendar) }
  } catch {
    return undefined
  }
}

function converted(calendar: ICalendar): JsonObject[] | undefined {
  try {
    return fromIcalendar(calendar).entries as JsonObject[]
  } catch {
    return undefined
  }
}

parentPort?.postMessage(answer())
