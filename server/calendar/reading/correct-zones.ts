import type { JsonObject } from '../../../shared/lib/json.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { revisionOf } from '../../lib/revision.ts'
import { runInThread } from '../../lib/run-in-thread.ts'
import { mapWithYields } from '../../lib/yield-to-event-loop.ts'
import { mayHaveElapsedDays, withElapsedDuration } from '../conversion/elapsed-duration.ts'
import type { resolveTzid } from '../conversion/file-zones.ts'
import { mayHaveLostTimes, withLostTimes } from '../conversion/lost-times.ts'
import { parametersOf, tzidOf } from '../entries/file-form.ts'
import { withRealDates } from '../recurrence/listed-dates.ts'
import type { DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'
import { withDayKeys } from './changed-days.ts'
import { readFiles } from './entry-files.ts'
import { mayHaveLostZone, withZoneOfFile } from './lost-zones.ts'
import { readFileForms } from './read-file-forms.ts'

const MODULE = new URL('../conversion/file-zones.ts', import.meta.url)
const LIMITS = { queue: 'calendar files', maxMemoryMb: 512 }
const CACHE_OPTIONS = { maxSize: 1000, lifetimeMs: 86_400_000 }
const knownZones = perUser(() => new ExpiringCache<{ zone: string | undefined }>(CACHE_OPTIONS))
const resolvedTzids = perUser(() => new ExpiringCache<Promise<ReturnType<typeof resolveTzid> | null>>(CACHE_OPTIONS))

/**
 * Corrects the zones of entries, where Stalwart doesn't know the TZIDs in their files, and the times of those that
 * clocks affect.
 */
export async function correctZones(calendars: CalendarsJmap, entries: JsonObject[]): Promise<JsonObject[]> {
  const corrected = await mapWithYields(entries, (entry) => withLostTimes(withRealDates(withDayKeys(entry))))
  const isDoubtful = (entry: JsonObject) =>
    mayHaveLostZone(entry) || mayHaveElapsedDays(entry) || mayHaveLostTimes(entry)
  const doubtful = new Set(corrected.filter(isDoubtful))
  if (doubtful.size === 0) return corrected
  const { formOf } = await readFileForms(calendars, [...doubtful])
  const zoned = await mapWithYields(corrected, (entry) => {
    if (!doubtful.has(entry)) return entry
    const stored = withRealDates({ ...entry, ...formOf(entry) })
    const { iCalendar } = stored
    if (isDayInFile(stored)) return { ...entry, showWithoutTime: true }
    const timed = withLostTimes(entry, stored)
    return mayHaveLostZone(timed) ? withZoneOfFile(timed, iCalendar) : withElapsedDuration(timed, iCalendar)
  })
  // Last, because it has to read the whole files of entries whose zone is still unknown.
  return withDefinedZones(calendars, zoned)
}

/**
 * Whether an entry that seems to have a time is all-day in its file. Stalwart keeps "SHOW-WITHOUT-TIME:FALSE" when
 * another program removes the time, and in the copies of guests when a meeting becomes all-day.
 */
function isDayInFile(entry: JsonObject): boolean {
  return !entry.timeZone && parametersOf(entry, entry.start ? 'start' : 'due').value === 'DATE'
}

/**
 * Finds zones that only the definition in the file explains, because their TZID is a text such as "Customized Time
 * Zone", or lists places in another language.
 */
async function withDefinedZones(calendars: CalendarsJmap, entries: JsonObject[]): Promise<JsonObject[]> {
  const lacksZone = (entry: JsonObject) => mayHaveLostZone(entry) && tzidOf(entry) !== undefined
  const unresolved = entries.filter(lacksZone)
  if (unresolved.length === 0) return entries
  const { session } = calendars.connection
  const [zones, definitions] = [knownZones(session), resolvedTzids(session)]
  const fileKey = (entry: JsonObject) => JSON.stringify([calendars.accountId, entry.uid, tzidOf(entry)])
  const sharedKey = (entry: JsonObject) => {
    const tzid = tzidOf(entry)!
    // TZIDs in the way Outlook displays zones mean the same in all files.
    return tzid.startsWith('(') ? tzid : fileKey(entry)
  }
  const knownZoneOf = (entry: JsonObject) => zones.get(sharedKey(entry)) ?? zones.get(fileKey(entry))
  const unread = unresolved.filter((entry) => !knownZoneOf(entry))
  const keepZone = async (entry: JsonObject, { calendar }: DavFile) => {
    const resolveNear = (time: string) => {
      const parameters: Parameters<typeof resolveTzid> = [calendar.timeZones, tzidOf(entry)!, time]
      const key = revisionOf(parameters)
      // Outsiders can write definitions that take forever to evaluate. Most files have the same ones.
      const resolved =
        definitions.get(key) ??
        runInThread<typeof resolveTzid>(MODULE, 'resolveTzid', parameters, LIMITS).catch(() => null)
      definitions.set(key, resolved)
      return resolved
    }
    const start = String(entry.start)
    const monthly = await resolveNear(`${start.slice(0, 7)}-01T00:00:00`)
    const resolved = monthly?.isSteady === false ? await resolveNear(start) : monthly
    // An outsider's file can define a common TZID wrongly. That must not change the events of others.
    zones.set(resolved?.isReliable ? sharedKey(entry) : fileKey(entry), { zone: resolved?.zone })
  }
  await readFiles(calendars, unread, keepZone, sharedKey)
  return mapWithYields(entries, (entry) => {
    const zone = lacksZone(entry) ? knownZoneOf(entry)?.zone : undefined
    return zone ? withZoneOfFile(entry, entry.iCalendar, zone) : entry
  })
}
