import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { fromIcalendar } from './from-icalendar.ts'
import { type Component, type ICalendar, unescaped, valueIn } from './icalendar-text.ts'

/** For the exceptions of all series together. Handling them outside of the thread would block other requests. */
const MAX_DATES = 40_000

export interface ReadableEntries {
  entries: JsonObject[]
  /** The components from which the entries were read. */
  components: Component[]
  /**
   * The titles of entries that can't be read, since a time, a rule or a zone is invalid or they have too many
   * exceptions.
   */
  unreadable: string[]
}

export const uidOf = (entry: Component) => unescaped(valueIn(entry, 'UID') ?? '')

/** Reads all valid entries of a calendar, even if others are invalid. */
export function readableEntries(calendar: ICalendar): ReadableEntries {
  let remainingDates = MAX_DATES
  const convert = (components: Component[]) => {
    if (components.some(hasUnreadTimes)) throw new RangeError('A time is invalid.')
    const entries = fromIcalendar({ ...calendar, entries: components }).entries as JsonObject[]
    const dates = entries.reduce((sum, entry) => sum + Object.keys(overridesOf(entry)).length, 0)
    if (dates > remainingDates) throw new RangeError('There are too many exceptions.')
    remainingDates -= dates
    return entries
  }
  try {
    return { entries: convert(calendar.entries), components: calendar.entries, unreadable: [] }
  } catch {
    const result: ReadableEntries = { entries: [], components: [], unreadable: [] }
    for (const sameUid of Map.groupBy(calendar.entries, uidOf).values()) {
      try {
        result.entries.push(...convert(sameUid))
        result.components.push(...sameUid)
      } catch {
        result.unreadable.push(unescaped(valueIn(sameUid[0]!, 'SUMMARY') ?? ''))
      }
    }
    return result
  }
}

function hasUnreadTimes({ unread, components }: Component): boolean {
  return unread === 'times' || components.some(hasUnreadTimes)
}
