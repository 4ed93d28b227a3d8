/*
 * Reads the events and tasks of a calendar file, compares them with the account and writes them
 * one at a time. The work is split into three calls: prepare lists the entries of the file,
 * preview finds stored copies and their revisions, and importEntry takes an entry back together
 * with the reviewed id and revision. The caller carries this data between the calls, so each one
 * validates its input and converts the entry again. A replacement is written only if the stored
 * copy still has the reviewed revision, and each write is read back and compared with what was
 * wanted.
 */
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import type {
  CalendarFileResponses,
  CalendarImportAction,
  CalendarImportRecord,
  CalendarImportReview,
  ExistingEntry,
} from '../../../shared/calendar/calendar-files.ts'
import { overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { isBoolean, nullable, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, same } from '../../lib/revision.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'
import { isOrganizer, withGuestsOf, withoutLoneOrganizer } from '../entries/series-guests.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { eventChanged, isUidRejected } from '../writing/event-failures.ts'
import { exceptionIdsOf, readStoredCopies, withoutMembers } from '../writing/stored-copies.ts'
import { CalendarExport } from './calendar-export.ts'
import { hasBlob } from './embedded-files.ts'
import { calendarImportEntry, EXCLUDED_MEMBERS, invalidImport, notWhole } from './import-entry.ts'
import { readIcalendarFile, readJsonFile } from './read-file.ts'
import { separateChangedDays, separateOccurrences } from './separate-changed-days.ts'

const MAX_ENTRIES = 5000
const MAX_REVIEWED = 10
const MAX_TITLE_LENGTH = 1000
const UNREADABLE = 'Unreadable entry'
const UNREADABLE_PROPERTIES =
  'This entry contains unreadable calendar properties. Repair those properties before importing so dates and repeat rules are not lost.'
/** Members that the mail server sets, or stores in another form. */
const SERVER_MEMBERS = ['@type', 'iCalendar', 'created', 'updated', 'sequence']
/** Members that an entry keeps if it is replaced by a file without them. */
const PRESERVED_MEMBERS = [...EXCLUDED_MEMBERS, 'uid', 'created', 'updated', 'version', 'sequence']

/**
 * `existing` may be missing or null here, because a new entry has none. importEntry requires it
 * for a replacement.
 */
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
/**
 * The optional text goes before the final period of the message.
 */
const uncertain = (then = '') =>
  new Failure(409, 'CALENDAR_IMPORT_UNCERTAIN', `Import status is uncertain. Retry this entry to check it${then}.`)

const unconfirmed = () => uncertain(' before making another change')
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unconfirmed,
  // A rejected uid can mean that an earlier attempt did store the entry, so the outcome counts as
  // uncertain and not as refused. A retry looks for the uid first, and finds the entry if it is
  // there.
  rejected: (error) =>
    isUidRejected(error)
      ? unconfirmed()
      : invalidImport('The server rejected this entry. Its import was not confirmed.'),
  notListed: uncertain,
}

/** Imports the events and tasks of a file one by one, without sending invitations. */
export class CalendarImport {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  /** Reads the entries of a file. Each one that cannot be imported gets an error. Stops when `signal` is aborted. */
  async prepare(
    format: unknown,
    file: unknown,
    signal?: AbortSignal,
  ): Promise<CalendarFileResponses['calendar-import-file']> {
    // A file of only white space is refused like an empty one. The size is measured in UTF-8
    // bytes.
    const isFile = isNonEmptyString(file) && file.trim() !== '' && Buffer.byteLength(file) <= CALENDAR_EXPORT_LIMIT
    if (!isFile || (format !== 'ics' && format !== 'json'))
      throw invalidImport('Choose a calendar (.ics) or JSON file up to 16 MiB.')
    const { calendars } = this.#actions
    const {
      entries: entriesOfFile,
      skipped,
      unreadable,
    } = format === 'json' ? await readJsonFile(file, signal) : await readIcalendarFile(calendars, file, signal)
    // Unreadable entries count towards the minimum: a file with one unreadable entry and nothing
    // else gives a record with an error, and does not fail as a whole. The maximum applies to the
    // readable entries, before the next step separates any.
    if (
      !Array.isArray(entriesOfFile) ||
      entriesOfFile.length + unreadable.length === 0 ||
      entriesOfFile.length > MAX_ENTRIES
    )
      throw invalidImport('Choose a file containing between 1 and 5,000 events or tasks.')
    // On Stalwart, changed days are separated before single occurrences. Both steps come before
    // the count of uids, which must see the entries as they will be imported.
    const entries = separateOccurrences(calendars.isStalwart ? separateChangedDays(entriesOfFile) : entriesOfFile)
    // If two entries share the uid "a", #record refuses both, as neither is clearly the right one.
    // Values that are not objects are grouped under undefined.
    const counts = Map.groupBy(entries, (entry) => (isObject(entry) ? entry.uid : undefined))
    const records: CalendarImportRecord[] = []
    for (const entry of entries) {
      // There may be thousands of entries, which must not block other requests.
      await yieldToEventLoop()
      records.push(this.#record(entry, counts))
    }
    // These come after the readable entries, so the records do not follow the order of the file.
    const rejected = unreadable.map((title) => ({
      title: title.slice(0, MAX_TITLE_LENGTH) || UNREADABLE,
      error: UNREADABLE_PROPERTIES,
    }))
    return { records: [...records, ...rejected], skipped }
  }

  /** Returns which of the entries are already in the account. */
  async preview(entries: unknown): Promise<{ items: CalendarImportReview[] }> {
    if (!Array.isArray(entries) || entries.length === 0 || entries.length > MAX_REVIEWED)
      throw invalidImport('Review up to ten entries at a time.')
    const items: CalendarImportReview[] = []
    // Reviewed one after another, so the items are in the order of the entries, and an error that
    // affects all of them stops the rest.
    for (const entry of entries) items.push(await this.#review(entry))
    return { items }
  }

  /**
   * Retrying is possible at any point: the stored copy is looked up by uid first, and an entry
   * that already has the wanted contents is not written again.
   */
  async importEntry(action: unknown): Promise<EventActionResult> {
    if (!isAction(action) || (action.mode === 'replace' && !action.existing))
      throw invalidImport('Review this entry and choose a destination before importing it.')
    const { isStalwart } = this.#actions.calendars
    const { entry, calendarId, mode, existing, reminders } = action
    const convert = (input: JsonObject) => calendarImportEntry(input, { reminders, isStalwart })
    const fileEntry = withoutLoneOrganizer(entry)
    // This first conversion only supplies the uid. The entry is converted again below, because the
    // guests of the stored copy can be considered only after it has been read.
    const copies = await readStoredCopies(this.#actions, convert(fileEntry).uid, 1, changed)
    const [stored] = copies.list
    const source = convert(withGuestsOf(stored, fileEntry))
    const desired = replacementFor(source, calendarId, stored)
    await this.#actions.checkRights({ ...desired, isOrigin: true })
    // This must come before the check of the review. If the response to an earlier attempt was
    // lost, a retry with the mode "create" finds its own entry here, and would otherwise be
    // refused because a copy exists.
    if (stored && (await this.#matches(stored, desired))) return { id: String(stored.id), unchanged: true }
    const isReviewed = stored && stored.id === existing?.id && eventFingerprint(stored) === existing?.revision
    // Creating requires that there is no stored copy, and replacing that it is the reviewed one.
    // If revision "r1" was reviewed and the copy now has "r2", the user must preview it again.
    if (mode === 'create' ? stored : !isReviewed) throw changed()

    // Without this option, importing an old file could send messages to its guests.
    const options = { sendSchedulingMessages: false }
    // The uid is left out of the patch, since the stored copy was found by it.
    const { uid: _, ...patch } = desired
    // An update needs the null values to clear members that the file lacks. A new entry has
    // nothing to clear, so they are removed.
    const { id } = stored
      ? await this.#actions.update(this.#actions.writeTarget(copies, options), String(stored.id), patch, WRITE_FAILURES)
      : await this.#actions.create(withoutNulls(desired), options, WRITE_FAILURES)
    const { saved } = await this.#actions.readBack(id)
    // The entry is not removed if the comparison fails. The error says that it was saved, so that
    // nobody takes it for a failed import.
    if (!saved || !(await this.#matches(saved, desired)))
      throw new Failure(
        409,
        'CALENDAR_IMPORT_UNVERIFIED',
        'The entry was saved but its contents could not be fully verified. Keep the original file and review the calendar before retrying.',
      )
    return { id }
  }

  /**
   * Does not throw for an entry that cannot be imported, but returns a record with the error, so
   * the other entries of the file stay usable.
   */
  #record(entry: unknown, counts: Map<unknown, unknown[]>): CalendarImportRecord {
    const title = isObject(entry) && isNonEmptyString(entry.title) ? entry.title.slice(0, MAX_TITLE_LENGTH) : undefined
    try {
      // The converted entry is used only for checks and for the description. The record holds the
      // entry from the file, which importEntry converts with the user's choice about reminders.
      const stored = calendarImportEntry(entry, { reminders: true, isStalwart: this.#actions.calendars.isStalwart })
      // The counts use the uid from the file, so the conversion must keep it. With another uid,
      // the lookup would find nothing and the entry would be reported as unreadable.
      if (counts.get(stored.uid)!.length > 1)
        throw invalidImport('More than one entry has this identity. Resolve duplicate entries in the file first.')
      const kind = stored['@type'] === 'Task' ? 'Task' : 'Event'
      // A task without a start shows its due date. An entry without a rule still counts as
      // recurring if it has overrides.
      return {
        entry: entry as JsonObject,
        title: title ?? `Untitled ${kind.toLowerCase()}`,
        kind,
        start: String(stored.start ?? stored.due ?? ''),
        recurring: Boolean(stored.recurrenceRule) || Object.keys(overridesOf(stored)).length > 0,
      }
    } catch (error) {
      // Only the messages of a Failure are meant for users. Other errors get a general text.
      const message = error instanceof Failure ? error.message : 'This entry could not be read.'
      return { title: title ?? UNREADABLE, error: message }
    }
  }

  async #review(entry: unknown): Promise<CalendarImportReview> {
    try {
      const { uid, recurrenceId } = calendarImportEntry(entry, {
        reminders: true,
        isStalwart: this.#actions.calendars.isStalwart,
      })
      const [stored] = (await readStoredCopies(this.#actions, uid, 1, changed)).list
      if (!stored) return { existing: null }
      // A single occurrence must not replace its series.
      if (recurrenceId && stored.recurrenceId !== recurrenceId) throw notWhole()
      const title = isNonEmptyString(stored.title) ? stored.title : ''
      // The caller passes this id and revision back to importEntry, which compares them with the
      // copy stored at that time.
      return { existing: { id: String(stored.id), title, revision: eventFingerprint(stored) } }
    } catch (error) {
      // An expired sign-in or a rate limit affects all entries.
      if (error instanceof Failure && (error.status === 401 || error.status === 429)) throw error
      return { error: error instanceof Failure ? error.message : 'This entry could not be reviewed.' }
    }
  }

  /** Whether a stored entry already has everything that the import would write. */
  async #matches(saved: JsonObject, desired: JsonObject): Promise<boolean> {
    const complete = hasBlob(saved) ? await this.#withEmbeddedFiles(saved) : saved
    // If the import names no organizer, one that the server added must not count as a difference.
    const stored = desired.organizerCalendarAddress ? complete : withoutAddedOrganizer(complete, desired)
    // The comparison below covers only the members of the wanted entry, so the uid and the set of
    // exceptions are compared separately.
    if (stored.uid !== desired.uid || !same(exceptionIdsOf(stored), exceptionIdsOf(desired))) return false
    // Members that only the stored entry has are ignored.
    const names = Object.keys(desired).filter((name) => !SERVER_MEMBERS.includes(name))
    // A missing member counts as null, or as false if false is wanted. So a server that leaves out
    // cleared members or false values still matches.
    const [actual, expected] = [stored, desired].map((entry) =>
      Object.fromEntries(
        names.map((name) => [name, comparable(entry[name]) ?? (desired[name] === false ? false : null)]),
      ),
    )
    return this.#actions.holds(actual!, expected!)
  }

  /** Embeds the files of an entry, which the mail server may have stored separately, to compare their contents. */
  async #withEmbeddedFiles({ id, uid, calendarIds }: JsonObject): Promise<JsonObject> {
    const { connection, accountId } = this.#actions.calendars
    const options = { format: 'json', id, uid }
    // Without a scope this exports the whole entry, so the file contains exactly one.
    const backup = await new CalendarExport(connection, accountId).download(options)
    const { entries } = JSON.parse(backup.text) as { entries: [JsonObject] }
    // The calendars come from the stored entry and not from the exported file, because #matches
    // compares them too.
    return { ...entries[0], calendarIds }
  }
}

/** The mail server makes the user the organizer of an event with guests if it has none. */
function withoutAddedOrganizer(saved: JsonObject, desired: JsonObject): JsonObject {
  // Only organizers whose id is not in the import are removed. If the import has guest "a" and the
  // stored entry has "a" and organizer "b", then "b" is dropped. If "b" is an ordinary guest, it
  // stays and shows up as a difference.
  const importedIds = Object.keys(objectOf(desired.participants))
  const without = ({ organizerCalendarAddress: _, ...event }: JsonObject) => {
    if (!isObject(event.participants)) return event
    const guests = Object.entries(event.participants).filter(
      ([id, guest]) => importedIds.includes(id) || !(isObject(guest) && isOrganizer(guest)),
    )
    return { ...event, participants: Object.fromEntries(guests) }
  }
  // Overrides can have participants of their own, so they get the same treatment as the entry.
  return withOverrides(without(saved), without)
}

/**
 * The entry that replaces a stored one: it stays in the same calendars, and members that the file lacks are cleared.
 */
function replacementFor(source: JsonObject, calendarId: string, stored?: JsonObject): JsonObject {
  const obsolete = Object.entries(stored ?? {}).filter(
    ([name]) => !(name in source) && !PRESERVED_MEMBERS.includes(name),
  )
  // Cleared members keep their type where possible: true becomes false, 5 becomes 0, and text,
  // lists and objects become null.
  const empty = (value: unknown) => (typeof value === 'boolean' ? false : typeof value === 'number' ? 0 : null)
  // The chosen calendar is added to those of the stored entry: a copy in "c1" that is imported
  // into "c2" ends up in both. These calendars go last into the result, so they win over any in
  // the file.
  const calendarIds = { ...(isObject(stored?.calendarIds) ? stored.calendarIds : {}), [calendarId]: true }
  return { ...source, ...Object.fromEntries(obsolete.map(([name, value]) => [name, empty(value)])), calendarIds }
}

/**
 * Only the top level is filtered. A null inside a member, such as in an override, is kept.
 */
const withoutNulls = (entry: JsonObject) =>
  Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== null))

/**
 * Brings a value into a form in which the wanted and the stored entry can be compared, at every
 * depth. Lists keep their order, so a different order remains a difference.
 */
function comparable(value: unknown): unknown {
  const plain = withoutMembers(value, SERVER_MEMBERS)
  if (Array.isArray(plain)) return plain.map(comparable)
  if (!isObject(plain)) return plain
  const isLink = isObject(value) && (value['@type'] === 'Link' || 'href' in value)
  const members = Object.entries(plain).filter(([name]) => !isLink || name !== 'size')
  return Object.fromEntries(members.map(([name, member]) => [name, comparable(member)]))
}
