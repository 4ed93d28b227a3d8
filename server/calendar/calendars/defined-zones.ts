import type { JsonObject } from '../../../shared/lib/json.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { FileZones } from '../conversion/file-zones.ts'
import { fileOf } from '../events/changed-days.ts'
import type { CalendarsJmap } from './calendars.ts'
import { withFileZone, zoneInFile } from './lost-zones.ts'

const MOST_ENTRIES = 1000
/** Each costs some requests, once in that time. The others have no zone until the next look. */
const MOST_FILES = 5
const A_DAY = 86_400_000
const known = perPerson(() => new ShortMemory<{ zone: string | undefined }>({ most: MOST_ENTRIES, lifetime: A_DAY }))

/** Entries in a zone whose name says nothing, such as "Customized Time Zone": only their own file explains it. */
export async function withDefinedZones(calendars: CalendarsJmap, entries: JsonObject[]): Promise<JsonObject[]> {
  const isOpen = (entry: JsonObject) => !entry.timeZone && Boolean(entry.start) && zoneInFile(entry) !== undefined
  const open = entries.filter(isOpen)
  if (open.length === 0) return entries
  const memory = known(calendars.connection.session)
  const keyOf = (entry: JsonObject) => JSON.stringify([calendars.accountId, entry.uid, zoneInFile(entry)])
  const unread = open.filter((entry) => !memory.get(keyOf(entry))).slice(0, MOST_FILES)
  const read = unread.map(async (entry) => {
    memory.set(keyOf(entry), { zone: await definedZone(calendars, entry).catch(() => undefined) })
  })
  await Promise.all(read)
  return entries.map((entry) =>
    isOpen(entry) ? withFileZone(entry, entry.iCalendar, memory.get(keyOf(entry))?.zone) : entry,
  )
}

async function definedZone(calendars: CalendarsJmap, entry: JsonObject): Promise<string> {
  const { calendar } = await fileOf(calendars, entry)
  return new FileZones(calendar.timeZones).named(zoneInFile(entry)!, String(entry.start))
}
