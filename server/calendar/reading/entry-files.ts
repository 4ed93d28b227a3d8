import { setTimeout as sleep } from 'node:timers/promises'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { localTime } from '../local-time.ts'
import { CalendarDav, type DavFile } from './calendar-dav.ts'
import type { CalendarsJmap } from './calendars.ts'

/** Per view of the calendar, since each file takes several requests. The others are read with the next views. */
const MAX_FILES = 5
const WAIT_TIMEOUT_MS = 3000
/** Files that couldn't be read are requested again after this time. */
const RETRY_DELAY_MS = 300_000
const CACHE_SIZE = 1000
/** Reads in progress, which several views of the calendar share, and those that have failed. */
const pending = perUser(
  () => new ExpiringCache<Promise<void> | 'failed'>({ maxSize: CACHE_SIZE, lifetimeMs: RETRY_DELAY_MS }),
)

export function calendarDavOf({ connection, accountId }: CalendarsJmap): CalendarDav {
  return new CalendarDav(connection, connection.session.calendarAccounts.find(({ id }) => id === accountId)!)
}

/** Reads the file of an entry as other programs get it. */
export async function readFile(calendars: CalendarsJmap, { uid, start }: JsonObject): Promise<DavFile> {
  return calendarDavOf(calendars).file(String(uid), localTime(start).toPlainDate())
}

/**
 * Reads the files of listed entries, and only one of several entries with the same topic. The calendar doesn't wait
 * long for them: results that arrive later are used for its next view.
 */
export async function readFiles(
  calendars: CalendarsJmap,
  entries: JsonObject[],
  handleFile: (entry: JsonObject, file: DavFile) => unknown,
  topicOf: (entry: JsonObject) => unknown = ({ id }) => id,
): Promise<void> {
  const { connection, accountId } = calendars
  const pendingReads = pending(connection.session)
  const keyOf = ({ id }: JsonObject) => `${accountId} ${id}`
  const read = async (entry: JsonObject) => {
    try {
      await handleFile(entry, await readFile(calendars, entry))
      for (const key of [keyOf(entry), accountId]) pendingReads.delete(key)
    } catch {
      pendingReads.set(keyOf(entry), 'failed')
    }
  }
  const unread = Map.groupBy(
    entries.filter((entry) => pendingReads.get(keyOf(entry)) !== 'failed'),
    topicOf,
  )
  const selected = Array.from(unread.values(), ([first]) => first!).slice(0, MAX_FILES)
  if (selected.length === 0 || pendingReads.get(accountId)) return
  const reads = selected.map((entry) => {
    const pendingRead = pendingReads.get(keyOf(entry)) ?? read(entry)
    pendingReads.set(keyOf(entry), pendingRead)
    return pendingRead
  })
  const isSlow = await Promise.race([
    Promise.all(reads).then(() => false),
    sleep(WAIT_TIMEOUT_MS, true, { ref: false }),
  ])
  if (isSlow) pendingReads.set(accountId, 'failed')
}
