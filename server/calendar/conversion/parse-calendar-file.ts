import { hash } from 'node:crypto'
import {
  type Component,
  hasUnquotedUri,
  isEventOrTask,
  parseIcalendar,
  property,
  stringifyIcalendar,
} from './icalendar-text.ts'
import { type ReadableEntries, readableEntries, uidOf } from './readable-entries.ts'
import { isTooNested } from './too-nested.ts'

/** The content of a calendar file. */
export interface ParsedCalendarFile extends Pick<ReadableEntries, 'entries' | 'unreadable'> {
  method?: string
  /** The uids of its events and tasks. */
  uids: string[]
  /** The number of other entries, such as those of a journal. */
  skipped: number
  /**
   * A corrected file with a single calendar and a uid in each entry. Undefined if mail servers can read the original
   * completely.
   */
  completed?: string
}

/** Mail servers can't read a time with a blank after it. */
const TRAILING_BLANK = /[ \t]\r?\n(?![ \t])/

/** Returns undefined if the structure of the file is invalid. */
export function parseCalendarFile(text: string): ParsedCalendarFile | undefined {
  if (isTooNested(text)) return undefined
  try {
    const calendar = parseIcalendar(text)
    const eventsAndTasks = calendar.entries.filter(isEventOrTask)
    const { entries, components, unreadable } = readableEntries({ ...calendar, entries: eventsAndTasks.map(withUid) })
    const isSingleCalendar = (text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim) ?? []).length === 1
    const isReadable =
      isSingleCalendar &&
      /END:VCALENDAR\s*$/i.test(text) &&
      !TRAILING_BLANK.test(text) &&
      !hasUnquotedUri(text) &&
      components.length === eventsAndTasks.length &&
      !eventsAndTasks.some(hasUnreadLines) &&
      components.every((each, index) => each === eventsAndTasks[index])
    return {
      method: calendar.method,
      uids: components.map(uidOf),
      skipped: calendar.entries.length - eventsAndTasks.length,
      ...(!isReadable && { completed: stringifyIcalendar({ ...calendar, method: undefined, entries: components }) }),
      entries,
      unreadable,
    }
  } catch {
    return undefined
  }
}

function hasUnreadLines({ unread, components }: Component): boolean {
  return unread !== undefined || components.some(hasUnreadLines)
}

/** Many websites omit the uid. It is derived from the content, so that a second import finds the same entry. */
function withUid(entry: Component): Component {
  return uidOf(entry) ? entry : withContentUid(entry)
}

export function withContentUid(entry: Component): Component {
  const others = entry.properties.filter(({ name }) => name !== 'UID')
  return { ...entry, properties: [property('UID', contentUid(entry)), ...others] }
}

/** Is the same for entries that only differ in the time at which the file was written. */
export function contentUid({ properties }: Component): string {
  return hash('sha1', JSON.stringify(properties.filter(({ name }) => name !== 'DTSTAMP')))
}
