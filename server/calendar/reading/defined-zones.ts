import type { JsonObject } from '../../../shared/lib/json.ts'
import { perPerson, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { inThread } from '../../lib/in-thread.ts'
import { eachInTurn } from '../../lib/others-turn.ts'
import { revisionOf } from '../../lib/revision.ts'
import type { zoneMeant } from '../conversion/file-zones.ts'
import type { DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'
import { readFiles } from './entry-files.ts'
import { mayLackZone, withFileZone, zoneInFile } from './lost-zones.ts'

const MODULE = new URL('../conversion/file-zones.ts', import.meta.url)
const LIMITS = { line: 'calendar files', memory: 512 }
const A_DAY = { most: 1000, lifetime: 86_400_000 }
const known = perPerson(() => new ShortMemory<{ zone: string | undefined }>(A_DAY))
const understood = perPerson(() => new ShortMemory<Promise<ReturnType<typeof zoneMeant> | null>>(A_DAY))

/**
 * Entries in a zone whose name says nothing, such as "Customized Time Zone", or tells its places in another language: only
 * their own file explains it.
 */
export async function withDefinedZones(calendars: CalendarsJmap, entries: JsonObject[]): Promise<JsonObject[]> {
  const isOpen = (entry: JsonObject) => mayLackZone(entry) && zoneInFile(entry) !== undefined
  const open = entries.filter(isOpen)
  if (open.length === 0) return entries
  const { session } = calendars.connection
  const [memory, meanings] = [known(session), understood(session)]
  const ownKey = (entry: JsonObject) => JSON.stringify([calendars.accountId, entry.uid, zoneInFile(entry)])
  const keyOf = (entry: JsonObject) => {
    const name = zoneInFile(entry)!
    // So Outlook shows its own zones, which are the same in all files.
    return name.startsWith('(') ? name : ownKey(entry)
  }
  const found = (entry: JsonObject) => memory.get(keyOf(entry)) ?? memory.get(ownKey(entry))
  const unread = open.filter((entry) => !found(entry))
  const keep = async (entry: JsonObject, { calendar }: DavFile) => {
    const meantNear = (time: string) => {
      const given: Parameters<typeof zoneMeant> = [calendar.timeZones, zoneInFile(entry)!, time]
      const key = revisionOf(given)
      // Whoever sends an invitation writes the definition, too, and it can take for ever. Most have the same one.
      const meaning =
        meanings.get(key) ?? inThread<typeof zoneMeant>(MODULE, 'zoneMeant', given, LIMITS).catch(() => null)
      meanings.set(key, meaning)
      return meaning
    }
    const start = String(entry.start)
    const ofMonth = await meantNear(`${start.slice(0, 7)}-01T00:00:00`)
    const meant = ofMonth?.isSteady === false ? await meantNear(start) : ofMonth
    // A stranger's file may say anything of such a name, or nothing. Then it speaks for itself alone.
    memory.set(meant?.isExplained ? keyOf(entry) : ownKey(entry), { zone: meant?.zone })
  }
  await readFiles(calendars, unread, keep, keyOf)
  return eachInTurn(entries, (entry) => {
    const zone = isOpen(entry) ? found(entry)?.zone : undefined
    return zone ? withFileZone(entry, entry.iCalendar, zone) : entry
  })
}
