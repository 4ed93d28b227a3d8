import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { fromIcalendar } from './from-icalendar.ts'
import { type Component, type ICalendar, unescaped, valueIn } from './icalendar-text.ts'

/** Most named dates of all series together: whoever asked has to go through them, and keeps others waiting. */
const MOST_DATES = 40_000

export interface ReadableEntries {
  entries: JsonObject[]
  /** What the entries were read from. */
  components: Component[]
  /**
   * The titles of those with a date, a rule or a zone that cannot be understood, or with too many dates. They are not among
   * the others.
   */
  unreadable: string[]
}

export const uidOf = (entry: Component) => unescaped(valueIn(entry, 'UID') ?? '')

/** Whatever of a calendar can be read: one bad entry keeps no other back. */
export function readableEntries(calendar: ICalendar): ReadableEntries {
  let left = MOST_DATES
  const read = (components: Component[]) => {
    if (components.some(isBroken)) throw new RangeError('A time that cannot be read.')
    const entries = fromIcalendar({ ...calendar, entries: components }).entries as JsonObject[]
    const dates = entries.reduce((sum, entry) => sum + Object.keys(overridesOf(entry)).length, 0)
    if (dates > left) throw new RangeError('Too many dates.')
    left -= dates
    return entries
  }
  try {
    return { entries: read(calendar.entries), components: calendar.entries, unreadable: [] }
  } catch {
    const found: ReadableEntries = { entries: [], components: [], unreadable: [] }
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

function isBroken({ unread, components }: Component): boolean {
  return unread === 'times' || components.some(isBroken)
}
