import { hash } from 'node:crypto'
import {
  type Component,
  hasBareAddress,
  isEventOrTask,
  parseIcalendar,
  property,
  stringifyIcalendar,
} from './icalendar-text.ts'
import { isTooNested } from './nested-parts.ts'
import { type ReadableEntries, readableEntries, uidOf } from './readable-entries.ts'

/** What a calendar file says. */
export interface CalendarText extends Pick<ReadableEntries, 'entries' | 'unreadable'> {
  method?: string
  /** The identities of its events and tasks. */
  uids: string[]
  /** How many entries of other kinds it has, such as those of a journal. */
  skipped: number
  /** The file again where a mail server would miss some of it: in one calendar, and each entry with an identity. */
  completed?: string
}

/** Behind a time it is more than mail servers can read. */
const BLANK_AT_END = /[ \t]\r?\n(?![ \t])/

/** Nothing for a text whose structure makes no sense. */
export function calendarText(text: string): CalendarText | undefined {
  if (isTooNested(text)) return undefined
  try {
    const calendar = parseIcalendar(text)
    const found = calendar.entries.filter(isEventOrTask)
    const { entries, components, unreadable } = readableEntries({ ...calendar, entries: found.map(identified) })
    const isOne = (text.match(/^\uFEFF?BEGIN:VCALENDAR\s*$/gim) ?? []).length === 1
    const isSame =
      isOne &&
      /END:VCALENDAR\s*$/i.test(text) &&
      !BLANK_AT_END.test(text) &&
      !hasBareAddress(text) &&
      components.length === found.length &&
      !found.some(lacksLines) &&
      components.every((each, index) => each === found[index])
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

function lacksLines({ unread, components }: Component): boolean {
  return unread !== undefined || components.some(lacksLines)
}

/** Many websites forget the identity of their event. It gets the same one each time, so that it is found again. */
function identified(entry: Component): Component {
  if (uidOf(entry)) return entry
  const uid = hash('sha1', JSON.stringify(entry.properties.filter(({ name }) => name !== 'DTSTAMP')))
  const others = entry.properties.filter(({ name }) => name !== 'UID')
  return { ...entry, properties: [property('UID', uid), ...others] }
}
