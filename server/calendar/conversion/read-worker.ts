import { hash } from 'node:crypto'
import { parentPort, workerData } from 'node:worker_threads'
import { overridesOf } from '../../../shared/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/json.ts'
import { fromIcalendar } from './from-icalendar.ts'
import {
  type Component,
  type ICalendar,
  isEventOrTask,
  parseIcalendar,
  property,
  stringifyIcalendar,
  unescaped,
  valueIn,
} from './icalendar-text.ts'

/** Most named dates of all series together: whoever asked has to go through them, and keeps others waiting. */
const MOST_DATES = 40_000

/** What a calendar file says. */
export interface CalendarText {
  method?: string
  /** The identities of its events and tasks. */
  uids: string[]
  /** How many entries of other kinds it has, such as those of a journal. */
  skipped: number
  /** The file again where a mail server would miss some of it: in one calendar, and each entry with an identity. */
  completed?: string
  entries: JsonObject[]
  /** The titles of those with a date, a rule or a zone that cannot be understood, or too many dates. They are not among the others. */
  unreadable: string[]
}

function answer(text: string): CalendarText | undefined {
  try {
    const calendar = parseIcalendar(text)
    const found = calendar.entries.filter(isEventOrTask)
    const { entries, components, unreadable } = converted({ ...calendar, entries: found.map(identified) })
    const isOne = (text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim) ?? []).length === 1
    const isSame =
      isOne && components.length === found.length && components.every((each, index) => each === found[index])
    return {
      method: calendar.method,
      uids: components.map(uidOf),
      skipped: calendar.entries.length - found.length,
      ...(!isSame && { completed: stringifyIcalendar({ ...calendar, method: undefined, entries: components }) }),
      entries,
      unreadable,
    }
  } catch {
    return undefined
  }
}

const uidOf = (entry: Component) => unescaped(valueIn(entry, 'UID') ?? '')

/** Many websites forget the identity of their event. It gets the same one each time, so that it is found again. */
function identified(entry: Component): Component {
  if (uidOf(entry)) return entry
  const uid = hash('sha1', JSON.stringify(entry.properties.filter(({ name }) => name !== 'DTSTAMP')))
  const others = entry.properties.filter(({ name }) => name !== 'UID')
  return { ...entry, properties: [property('UID', uid), ...others] }
}

interface Converted extends Pick<CalendarText, 'entries' | 'unreadable'> {
  /** What the entries were read from. */
  components: Component[]
}

function converted(calendar: ICalendar): Converted {
  let left = MOST_DATES
  const read = (components: Component[]) => {
    const entries = fromIcalendar({ ...calendar, entries: components }).entries as JsonObject[]
    const dates = entries.reduce((sum, entry) => sum + Object.keys(overridesOf(entry)).length, 0)
    if (dates > left) throw new RangeError('Too many dates.')
    left -= dates
    return entries
  }
  try {
    return { entries: read(calendar.entries), components: calendar.entries, unreadable: [] }
  } catch {
    const found: Converted = { entries: [], components: [], unreadable: [] }
    for (const own of Map.groupBy(calendar.entries, uidOf).values()) {
      try {
        found.entries.push(...read(own))
        found.components.push(...own)
      } catch {
        found.unreadable.push(unescaped(valueIn(own[0]!, 'SUMMARY') ?? ''))
      }
    }
    return found
  }
}

parentPort?.postMessage(answer(String(workerData)))
