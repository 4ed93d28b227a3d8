import { setTimeout as sleep } from 'node:timers/promises'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { CalendarDav, type DavFile } from '../attachments/calendar-dav.ts'
import { localTime } from '../local-time.ts'
import type { CalendarsJmap } from './calendars.ts'

/** Each costs some requests. The others come with the next looks at the calendar. */
const MOST_FILES = 5
const PATIENCE = 3000
/** What fails is asked for again after that. */
const PAUSE = 300_000
const MOST_ENTRIES = 1000
const asked = perPerson(() => new ShortMemory<true>({ most: MOST_ENTRIES, lifetime: PAUSE }))

export function davOf({ connection, accountId }: CalendarsJmap): CalendarDav {
  return new CalendarDav(connection, connection.session.calendarAccounts.find(({ id }) => id === accountId)!)
}

/** The file of an entry, as other programs get it. */
export function fileOf(calendars: CalendarsJmap, { uid, start }: JsonObject): Promise<DavFile> {
  return davOf(calendars).file(String(uid), localTime(start).toPlainDate())
}

/**
 * Reads the files of listed entries for what they alone tell. Nobody waits long for them: what comes later, or fails, is there
 * at a later look at the calendar.
 */
export async function readFiles(
  calendars: CalendarsJmap,
  entries: JsonObject[],
  keep: (entry: JsonObject, file: DavFile) => void,
): Promise<void> {
  const { connection, accountId } = calendars
  const pauses = asked(connection.session)
  const keyOf = ({ id }: JsonObject) => `${accountId} ${id}`
  const read = async (entry: JsonObject) => {
    pauses.set(keyOf(entry), true)
    keep(entry, await fileOf(calendars, entry))
    for (const key of [keyOf(entry), accountId]) pauses.delete(key)
  }
  const due = entries.filter((entry) => !pauses.get(keyOf(entry))).slice(0, MOST_FILES)
  if (due.length === 0 || pauses.get(accountId)) return
  const files = Promise.all(due.map((entry) => read(entry).catch(() => undefined)))
  const isSilent = await Promise.race([files.then(() => false), sleep(PATIENCE, true, { ref: false })])
  if (isSilent) pauses.set(accountId, true)
}
