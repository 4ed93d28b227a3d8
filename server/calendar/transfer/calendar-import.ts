import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import type {
  CalendarFileAnswers,
  CalendarImportAction,
  CalendarImportRecord,
  CalendarImportReview,
  ExistingEntry,
} from '../../../shared/calendar/calendar-files.ts'
import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { asObject, isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { isBoolean, nullable, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, isSameJson } from '../../lib/revision.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'
import { isOrganizer } from '../entries/series-guests.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { CalendarActions, eventChanged, isUidRejected } from '../writing/calendar-actions.ts'
import { exceptionIdsOf, readStoredCopies, withoutMembers } from '../writing/stored-copies.ts'
import { CalendarExport } from './calendar-export.ts'
import { holdsBlob } from './embedded-files.ts'
import { calendarImportEntry, invalidImport, LEFT_OUT } from './import-entry.ts'
import { icalendarEntries, jsonEntries } from './read-file.ts'
import { withSingleDays } from './single-days.ts'

const MOST_ENTRIES = 5000
const MOST_REVIEWED = 10
const LONGEST_TITLE = 1000
const UNREADABLE = 'Unreadable entry'
const UNCLEAR =
  'This entry contains unreadable calendar properties. Repair those properties before importing so dates and repeat rules are not lost.'
/** What the mail server writes itself, or keeps in another way. */
const OF_SERVER = ['@type', 'iCalendar', 'created', 'updated', 'sequence']
/** Members that stay when a file replaces an entry without having them. */
const KEPT = [...LEFT_OUT, 'uid', 'created', 'updated', 'version', 'sequence']

const isAction = record<CalendarImportAction>({
  entry: isObject,
  calendarId: isCalendarId,
  mode: oneOf('create', 'replace'),
  reminders: isBoolean,
  existing: optional(
    nullable(record<Pick<ExistingEntry, 'id' | 'revision'>>({ id: isCalendarId, revision: isRevision })),
  ),
})

const changed = () =>
  new Failure(
    409,
    'CALENDAR_IMPORT_CHANGED',
    'This entry changed after review. Preview the file again before replacing it.',
  )
const uncertain = (then = '') =>
  new Failure(409, 'CALENDAR_IMPORT_UNCERTAIN', `Import status is uncertain. Retry this entry to check it${then}.`)

const lost = () => uncertain(' before making another change')
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: lost,
  rejected: (error) =>
    isUidRejected(error) ? lost() : invalidImport('The server rejected this entry. Its import was not confirmed.'),
  notListed: uncertain,
}

/** Brings the events and tasks of a file into an account, one by one. Nobody is sent an invitation. */
export class CalendarImport {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  /** Reads a file, unless `gone` fires. An entry that cannot be imported keeps no other back. */
  async prepare(
    format: unknown,
    file: unknown,
    gone?: AbortSignal,
  ): Promise<CalendarFileAnswers['calendar-import-file']> {
    const isFile = isNonEmptyString(file) && file.trim() !== '' && Buffer.byteLength(file) <= CALENDAR_EXPORT_LIMIT
    if (!isFile || (format !== 'ics' && format !== 'json'))
      throw invalidImport('Choose a calendar (.ics) or JSON file up to 16 MiB.')
    const { calendars } = this.#actions
    const {
      entries: found,
      skipped,
      unreadable,
    } = format === 'json' ? await jsonEntries(file, gone) : await icalendarEntries(calendars, file, gone)
    if (!Array.isArray(found) || found.length + unreadable.length === 0 || found.length > MOST_ENTRIES)
      throw invalidImport('Choose a file containing between 1 and 5,000 events or tasks.')
    const entries: unknown[] = calendars.isStalwart ? withSingleDays(found) : found
    const counts = Map.groupBy(entries, (entry) => (isObject(entry) ? entry.uid : undefined))
    const records: CalendarImportRecord[] = []
    for (const entry of entries) {
      // There may be thousands, and nobody else is served meanwhile.
      await yieldToEventLoop()
      records.push(this.#record(entry, counts))
    }
    const refused = unreadable.map((title) => ({ title: title.slice(0, LONGEST_TITLE) || UNREADABLE, error: UNCLEAR }))
    return { records: [...records, ...refused], skipped }
  }

  /** Tells which entries the account has already. */
  async preview(entries: unknown): Promise<{ items: CalendarImportReview[] }> {
    if (!Array.isArray(entries) || entries.length === 0 || entries.length > MOST_REVIEWED)
      throw invalidImport('Review up to ten entries at a time.')
    const items: CalendarImportReview[] = []
    for (const entry of entries) items.push(await this.#review(entry))
    return { items }
  }

  async importEntry(action: unknown): Promise<EventActionResult> {
    if (!isAction(action) || (action.mode === 'replace' && !action.existing))
      throw invalidImport('Review this entry and choose a destination before importing it.')
    const { isStalwart } = this.#actions.calendars
    const { entry, calendarId, mode, existing, reminders } = action
    const source = calendarImportEntry(entry, { reminders, isStalwart })
    const copies = await readStoredCopies(this.#actions, source.uid, 1, changed)
    const [stored] = copies.list
    const desired = replacing(source, calendarId, stored)
    await this.#actions.rights({ ...desired, isOrigin: true })
    if (stored && (await this.#matches(stored, desired))) return { id: String(stored.id), unchanged: true }
    const isReviewed = stored && stored.id === existing?.id && eventFingerprint(stored) === existing?.revision
    if (mode === 'create' ? stored : !isReviewed) throw changed()

    const options = { sendSchedulingMessages: false }
    const { uid: _, ...patch } = desired
    const { id } = stored
      ? await this.#actions.update(this.#actions.written(copies, options), String(stored.id), patch, WRITE_FAILURES)
      : await this.#actions.create(withoutNulls(desired), options, WRITE_FAILURES)
    const { saved } = await this.#actions.readBack(id)
    if (!saved || !(await this.#matches(saved, desired)))
      throw new Failure(
        409,
        'CALENDAR_IMPORT_UNVERIFIED',
        'The entry was saved but its contents could not be fully verified. Keep the original file and review the calendar before retrying.',
      )
    return { id }
  }

  #record(entry: unknown, counts: Map<unknown, unknown[]>): CalendarImportRecord {
    const told = isObject(entry) && isNonEmptyString(entry.title) ? entry.title.slice(0, LONGEST_TITLE) : undefined
    try {
      const checked = calendarImportEntry(entry, { reminders: true, isStalwart: this.#actions.calendars.isStalwart })
      if (counts.get(checked.uid)!.length > 1)
        throw invalidImport('More than one entry has this identity. Resolve duplicate entries in the file first.')
      const kind = checked['@type'] === 'Task' ? 'Task' : 'Event'
      return {
        entry: entry as JsonObject,
        title: told ?? `Untitled ${kind.toLowerCase()}`,
        kind,
        start: String(checked.start ?? checked.due ?? ''),
        recurring: Boolean(checked.recurrenceRule) || Object.keys(overridesOf(checked)).length > 0,
      }
    } catch (error) {
      const complaint = error instanceof Failure ? error.message : 'This entry could not be read.'
      return { title: told ?? UNREADABLE, error: complaint }
    }
  }

  async #review(entry: unknown): Promise<CalendarImportReview> {
    try {
      const { uid } = calendarImportEntry(entry, { reminders: true, isStalwart: this.#actions.calendars.isStalwart })
      const [stored] = (await readStoredCopies(this.#actions, uid, 1, changed)).list
      if (!stored) return { existing: null }
      const title = isNonEmptyString(stored.title) ? stored.title : ''
      return { existing: { id: String(stored.id), title, revision: eventFingerprint(stored) } }
    } catch (error) {
      // A lost sign-in or a server that needs a rest is about all entries.
      if (error instanceof Failure && (error.status === 401 || error.status === 429)) throw error
      return { error: error instanceof Failure ? error.message : 'This entry could not be reviewed.' }
    }
  }

  /** Whether a stored entry says what the import would write. */
  async #matches(saved: JsonObject, desired: JsonObject): Promise<boolean> {
    const whole = holdsBlob(saved) ? await this.#withFiles(saved) : saved
    const stored = desired.organizerCalendarAddress ? whole : withoutAddedOwner(whole, desired)
    if (stored.uid !== desired.uid || !isSameJson(exceptionIdsOf(stored), exceptionIdsOf(desired))) return false
    const names = Object.keys(desired).filter((name) => !OF_SERVER.includes(name))
    const [actual, expected] = [stored, desired].map((entry) =>
      Object.fromEntries(
        names.map((name) => [name, comparable(entry[name]) ?? (desired[name] === false ? false : null)]),
      ),
    )
    return this.#actions.holds(actual!, expected!)
  }

  /** The mail server may keep embedded files as its own: what counts is what is in them. */
  async #withFiles({ id, uid, calendarIds }: JsonObject): Promise<JsonObject> {
    const { connection, accountId } = this.#actions.calendars
    const options = { format: 'json', id, uid }
    const backup = await new CalendarExport(connection, accountId).download(options)
    const { entries } = JSON.parse(backup.text) as { entries: [JsonObject] }
    return { ...entries[0], calendarIds }
  }
}

/** Who has guests, but no organizer, is given the user as one by the mail server. */
function withoutAddedOwner(saved: JsonObject, desired: JsonObject): JsonObject {
  const known = Object.keys(asObject(desired.participants))
  const without = ({ organizerCalendarAddress: _, ...event }: JsonObject) => {
    if (!isObject(event.participants)) return event
    const guests = Object.entries(event.participants).filter(
      ([id, guest]) => known.includes(id) || !(isObject(guest) && isOrganizer(guest)),
    )
    return { ...event, participants: Object.fromEntries(guests) }
  }
  return withOverrides(without(saved), without)
}

/** The entry with the places of the one that it replaces, and without what only that one has. */
function replacing(source: JsonObject, calendarId: string, stored?: JsonObject): JsonObject {
  const gone = Object.entries(stored ?? {}).filter(([name]) => !(name in source) && !KEPT.includes(name))
  const empty = (value: unknown) => (typeof value === 'boolean' ? false : typeof value === 'number' ? 0 : null)
  const calendarIds = { ...(isObject(stored?.calendarIds) ? stored.calendarIds : {}), [calendarId]: true }
  return { ...source, ...Object.fromEntries(gone.map(([name, value]) => [name, empty(value)])), calendarIds }
}

const withoutNulls = (entry: JsonObject) =>
  Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== null))

function comparable(value: unknown): unknown {
  const plain = withoutMembers(value, OF_SERVER)
  if (Array.isArray(plain)) return plain.map(comparable)
  if (!isObject(plain)) return plain
  const isLink = isObject(value) && (value['@type'] === 'Link' || 'href' in value)
  const members = Object.entries(plain).filter(([name]) => !isLink || name !== 'size')
  return Object.fromEntries(members.map(([name, member]) => [name, comparable(member)]))
}
