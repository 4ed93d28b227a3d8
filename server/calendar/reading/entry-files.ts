import { setTimeout as sleep } from 'node:timers/promises'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { localTime } from '../local-time.ts'
import { CalendarDav, type DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'

/** Each costs some requests. The others come with the next looks at the calendar. */
const MOST_FILES = 5
const PATIENCE = 3000
/** What fails is asked for again after that. */
const PAUSE = 300_000
const MOST_ENTRIES = 1000
/** The files that are being read, for all who look at the calendar meanwhile, and those that could not be. */
const asked = perPerson(() => new ShortMemory<Promise<void> | 'failed'>({ most: MOST_ENTRIES, lifetime: PAUSE }))

export function davOf({ connection, accountId }: CalendarsJmap): CalendarDav {
  return new CalendarDav(connection, connection.session.calendarAccounts.find(({ id }) => id === accountId)!)
}

/** The file of an entry, as other programs get it. */
export async function fileOf(calendars: CalendarsJmap, { uid, start }: JsonObject): Promise<DavFile> {
  return davOf(calendars).file(String(uid), localTime(start).toPlainDate())
}

/**
 * Reads the files of listed entries for what they alone tell, one of those that have the same `topic`. Nobody waits long for
 * them: what comes later, or fails, is there at a later look at the calendar.
 */
export async function readFiles(
  calendars: CalendarsJmap,
  entries: JsonObject[],
  keep: (entry: JsonObject, file: DavFile) => unknown,
  topic: (entry: JsonObject) => unknown = ({ id }) => id,
): Promise<void> {
  const { connection, accountId } = calendars
  const files = asked(connection.session)
  const keyOf = ({ id }: JsonObject) => `${accountId} ${id}`
  const read = async (entry: JsonObject) => {
    try {
      await keep(entry, await fileOf(calendars, entry))
      for (const key of [keyOf(entry), accountId]) files.delete(key)
    } catch {
      files.set(keyOf(entry), 'failed')
    }
  }
  const open = Map.groupBy(
    entries.filter((entry) => files.get(keyOf(entry)) !== 'failed'),
    topic,
  )
  const due = Array.from(open.values(), ([first]) => first!).slice(0, MOST_FILES)
  if (due.length === 0 || files.get(accountId)) return
  const running = due.map((entry) => {
    const reading = files.get(keyOf(entry)) ?? read(entry)
    files.set(keyOf(entry), reading)
    return reading
  })
  const isSilent = await Promise.race([Promise.all(running).then(() => false), sleep(PATIENCE, true, { ref: false })])
  if (isSilent) files.set(accountId, 'failed')
}
