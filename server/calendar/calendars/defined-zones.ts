import type { JsonObject } from '../../../shared/lib/json.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { eachInTurn } from '../../lib/others-turn.ts'
import type { DavFile } from '../attachments/calendar-dav.ts'
import { FileZones } from '../conversion/file-zones.ts'
import type { CalendarsJmap } from './calendars.ts'
import { readFiles } from './entry-files.ts'
import { mayLackZone, withFileZone, zoneInFile } from './lost-zones.ts'

const MOST_ENTRIES = 1000
const A_DAY = 86_400_000
const known = perPerson(() => new ShortMemory<{ zone: string | undefined }>({ most: MOST_ENTRIES, lifetime: A_DAY }))

/**
 * Entries in a zone whose name says nothing, such as "Customized Time Zone", or tells its places in another language: only
 * their own file explains it.
 */
export async function withDefinedZones(calendars: CalendarsJmap, entries: JsonObject[]): Promise<JsonObject[]> {
  const isOpen = (entry: JsonObject) => mayLackZone(entry) && zoneInFile(entry) !== undefined
  const open = entries.filter(isOpen)
  if (open.length === 0) return entries
  const memory = known(calendars.connection.session)
  const ownKey = (entry: JsonObject) => JSON.stringify([calendars.accountId, entry.uid, zoneInFile(entry)])
  const keyOf = (entry: JsonObject) => {
    const name = zoneInFile(entry)!
    // So Outlook shows its own zones, which are the same in all files.
    return name.startsWith('(') ? name : ownKey(entry)
  }
  const found = (entry: JsonObject) => memory.get(keyOf(entry)) ?? memory.get(ownKey(entry))
  const unread = open.filter((entry) => !found(entry))
  const keep = (entry: JsonObject, { calendar }: DavFile) => {
    const zones = new FileZones(calendar.timeZones)
    // A stranger's file may say anything of such a name, or nothing. Then it speaks for itself alone.
    const key = zones.explains(zoneInFile(entry)!, String(entry.start)) ? keyOf(entry) : ownKey(entry)
    memory.set(key, { zone: zoneIn(zones, entry) })
  }
  await readFiles(calendars, unread, keep, keyOf)
  return eachInTurn(entries, (entry) => {
    const zone = isOpen(entry) ? found(entry)?.zone : undefined
    return zone ? withFileZone(entry, entry.iCalendar, zone) : entry
  })
}

function zoneIn(zones: FileZones, entry: JsonObject): string | undefined {
  try {
    return zones.named(zoneInFile(entry)!, String(entry.start))
  } catch {
    return undefined
  }
}
