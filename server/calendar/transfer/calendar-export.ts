/*
 * Turns a single entry, one occurrence of a series or a whole calendar into the text of an
 * iCalendar or JSON file. The options decide which entries are read. These are fetched in batches,
 * checked against the state of the server, made portable, freed of duplicates and given their
 * embedded files before they are written as text. If the data changes in a way that prevents a
 * consistent copy, the export fails with a conflict that asks the user to try again. Nothing is
 * kept between two downloads.
 */
import type { CalendarExportOptions, CalendarFileResult } from '../../../shared/calendar/calendar-files.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { exactRecord, isUndefined, nullable, oneOf, optional } from '../../../shared/lib/record.ts'
import { titleToFileName } from '../../jmap/attachment-name.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { batches } from '../../jmap/ids.ts'
import { readWholeList } from '../../jmap/paged-read.ts'
import { isIdList, objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { CALENDAR_EXPORT_LIMIT, portableEntry } from '../conversion/calendar-file.ts'
import { startingAt } from '../conversion/to-icalendar.ts'
import { withoutLostTimes } from '../entries/file-form.ts'
import { isCrowded } from '../events/crowded-page.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { taskSourceCalendar } from '../reading/task-source.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { EmbeddedFiles } from './embedded-files.ts'
import { prepareCalendarFile } from './prepare-file.ts'
import { withStandardExceptions } from './standard-exceptions.ts'

const BATCH_SIZE = 50
/** How often to read entries that others are changing at the same time. */
const MAX_ATTEMPTS = 5
const MAX_ENTRIES = 5000
const MEDIA_TYPES = {
  ics: 'text/calendar;charset=utf-8',
  json: 'application/jscalendar+json;charset=utf-8',
}

/**
 * Checks the options one by one. Which of them may be combined is decided later, by #readEntry and
 * #readCalendar.
 */
const isOptions = exactRecord<CalendarExportOptions>({
  format: oneOf('ics', 'json'),
  id: optional(isCalendarId),
  uid: optional(isCalendarId),
  recurrenceId: optional(nullable((value): value is string => typeof value === 'string')),
  scope: optional(oneOf('series', 'occurrence')),
  calendarId: optional(isCalendarId),
})

/**
 * The entries as read from the server, and the title that is used for the file name and passed on
 * to prepareCalendarFile.
 */
interface Selection {
  entries: JsonObject[]
  title: string
}

/** Exports events, tasks and calendars as files, also on a read-only connection. */
export class CalendarExport {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  }

  /**
   * With an id this exports one entry, otherwise a calendar. The format is checked before the
   * other options, so that a missing or unknown one gets a message of its own.
   */
  async download(options: unknown): Promise<CalendarFileResult> {
    if (!isObject(options) || !MEDIA_TYPES[options.format as keyof typeof MEDIA_TYPES])
      throw invalid('Choose an event or calendar and a file format.')
    if (!isOptions(options)) throw invalid('Choose an event or one calendar to download.')
    const { format, scope = 'series' } = options
    const { entries, title } = options.id ? await this.#readEntry(options) : await this.#readCalendar(options)
    const prepared = await this.#prepareEntries(entries)
    const text = await prepareCalendarFile(prepared, format, title)
    // The limit counts UTF-8 bytes, not characters. It is checked again here because embedded
    // files and the file format can make the text larger than the entries that #readCalendar
    // measured.
    if (Buffer.byteLength(text) > CALENDAR_EXPORT_LIMIT)
      throw tooLarge('The exported file exceeds 16 MiB. Download individual events instead.')
    // The count leaves out duplicates that were dropped. An empty title gives a file named after
    // "Calendar".
    return {
      text,
      count: prepared.length,
      filename: `${titleToFileName(title.slice(0, 100) || 'Calendar')}.${format}`,
      type: MEDIA_TYPES[format],
      scope: options.id ? scope : 'calendar',
    }
  }

  /**
   * Needs the uid in addition to the id, so that an id which now belongs to something else is
   * noticed and not exported.
   */
  async #readEntry({ id, uid, recurrenceId, scope, calendarId }: CalendarExportOptions): Promise<Selection> {
    if (!uid || !isUndefined(calendarId)) throw invalid('Choose an event or one calendar to download.')
    const { row } = await this.#actions.calendars.readListed(String(id), { uid, recurrenceId })
    // A missing recurrence id and null mean the same here: a row without one matches an option of
    // null.
    if (row?.uid !== uid || (row.recurrenceId ?? null) !== (recurrenceId ?? null)) throw changed()
    // The row of an occurrence leads to its series through baseEventId. The series is read even if
    // only one occurrence is wanted, because the changes of that day are stored in it. This is a
    // second read, so the uid is checked again.
    const [entry] = await this.#readEntries([String(row.baseEventId ?? id)])
    if (entry?.uid !== uid) throw changed()
    // The scope "occurrence" has an effect only together with a recurrence id. Otherwise the entry
    // is exported as it is.
    const entries = [scope === 'occurrence' && recurrenceId ? this.#occurrence(entry, recurrenceId) : entry]
    return { entries, title: isNonEmptyString(entry.title) ? entry.title : 'Calendar event' }
  }

  /** Returns one occurrence. A moved one keeps its recurrence id. */
  #occurrence(series: JsonObject, recurrenceId: string): JsonObject {
    // Without its rules and overrides, the copy stands for one day and does not repeat.
    const { recurrenceRule: _, recurrenceRules: __, excludedRecurrenceRules: ___, ...rest } = series
    const { recurrenceOverrides: ____, ...single } = rest
    const patch = overrideAt(series, recurrenceId)
    // The day was removed from the series, so there is no occurrence left to export.
    if (patch?.excluded === true) throw changed()
    const atOccurrence = startingAt(single, recurrenceId)
    // The occurrences of a task without a start have none either.
    const { start, ...occurrence } = occurrenceAt(atOccurrence, recurrenceId, patch, this.#actions.calendars.isStalwart)
    // A start is kept only if the series or the patch has one. A task with just a due date and a
    // patch of { title: 'X' } is exported without a start, but with one if the patch sets it.
    const hasStart = series.start !== undefined || (patch && 'start' in patch)
    return { ...occurrence, ...(hasStart && { start }), recurrenceId, recurrenceIdTimeZone: series.timeZone ?? null }
  }

  /**
   * Options that belong to a single entry are refused and not ignored, so a mixed-up request
   * cannot download a whole calendar.
   */
  async #readCalendar({ calendarId, uid, recurrenceId, scope }: CalendarExportOptions): Promise<Selection> {
    if (!calendarId || ![uid, recurrenceId, scope].every(isUndefined))
      throw invalid('Choose an event or one calendar to download.')
    const { items } = await this.#actions.calendars.calendars()
    // An unknown calendar and one without the right to read its items end in the same error.
    const calendar = items.find(({ id }) => id === calendarId)
    if (!calendar?.myRights.mayReadItems)
      throw new Failure(403, 'CALENDAR_EXPORT_PERMISSION', 'This calendar does not allow downloading its entries.')
    // Keyed by id, so an entry that is read twice appears once in the file.
    const entries = new Map<unknown, JsonObject>()
    let size = 0
    for (const ids of batches(await this.#idsIn(calendarId), BATCH_SIZE)) {
      for (const entry of await this.#readEntries(ids)) {
        // Another client may have moved the entry to another calendar.
        if (!trueKeys(entry.calendarIds).includes(calendarId)) continue
        await yieldToEventLoop()
        entries.set(entry.id, entry)
        size += Buffer.byteLength(JSON.stringify(entry))
      }
      // Checked after each batch, so a huge calendar stops early and is not read to its end first.
      // The JSON size is only an estimate of the file, whose real size download checks.
      if (size > CALENDAR_EXPORT_LIMIT)
        throw tooLarge('This calendar exceeds the 16 MiB download limit. Download individual events instead.')
    }
    return { entries: [...entries.values()], title: calendar.name }
  }

  /** The ids of all entries in a calendar, from a consistent state. */
  async #idsIn(inCalendar: string): Promise<string[]> {
    const readPage = async (position: number) => {
      // Without expanded recurrences, a series counts as one id and not as one for each of its
      // days.
      const args = { filter: { inCalendar }, expandRecurrences: false, position, calculateTotal: true }
      const { ids, queryState, total } = await this.#actions.calendars.call('CalendarEvent/query', args)
      if (!isIdList(ids)) throw changed()
      return { ids, state: queryState, total }
    }
    const tooLong = () =>
      new Failure(413, 'CALENDAR_EXPORT_COUNT', 'Export supports up to 5,000 entries in one calendar.')
    const pages = await readWholeList(readPage, { maxLength: MAX_ENTRIES, changed, tooLong })
    return pages.flatMap(({ ids }) => ids)
  }

  /** Reads entries with all their members, including the file form. */
  async #readEntries(ids: string[], tries = MAX_ATTEMPTS): Promise<JsonObject[]> {
    // These functions are called without their object, so `call` must not depend on `this`.
    const { call, isStalwart } = this.#actions.calendars
    const properties = ['id', 'uid', 'iCalendar']
    // The file form comes from a separate request, so the two responses can describe different
    // states of the account.
    const [fileForms, snapshot] = await Promise.all([
      call('CalendarEvent/get', { ids, properties, timeZone: 'UTC' }),
      this.#actions.snapshot(...ids),
    ])
    // If the entries differ between the two states, both requests are repeated, because a file
    // form must not be merged into another version of its entry. The tries count down 5, 4, 3, 2,
    // 1, and a mismatch at 1 ends the export.
    if (!(await this.#actions.calendars.areSame(ids, fileForms.state, snapshot.state))) {
      if (tries === 1) throw changed()
      return this.#readEntries(ids, tries - 1)
    }
    const list = snapshot.list.map((entry) => {
      const { iCalendar } = objectIn(fileForms, String(entry.id)) ?? {}
      // An entry with taskSourceCalendar, or without a file form from the server, stays as the
      // snapshot has it.
      const hasOwnForm = taskSourceCalendar in entry || !isObject(iCalendar)
      return hasOwnForm ? entry : withoutLostTimes({ ...entry, iCalendar })
    })
    if (!isStalwart) return list
    const complete: JsonObject[] = []
    // The zones of a batch are converted at the same time, and the results keep the order of the
    // list. The step after it runs entry by entry, with pauses for other requests.
    for (const entry of await Promise.all(list.map((entry) => this.#inSingleZone(entry, snapshot.state)))) {
      await yieldToEventLoop()
      complete.push(withStandardExceptions(entry))
    }
    return complete
  }

  /**
   * Converts exceptions to the time zone of their series, or they would be at the wrong time. A series with too many
   * occurrences to list is exported without that.
   */
  #inSingleZone(entry: JsonObject, state: string): Promise<JsonObject> {
    return this.#actions.inSingleZone(entry, state, changed).catch((error) => {
      // Any other error is passed on and ends the whole export.
      if (isCrowded(error)) return entry
      throw error
    })
  }

  /** Removes duplicates, and embeds files into the entries. */
  async #prepareEntries(entries: JsonObject[]): Promise<JsonObject[]> {
    const files = new EmbeddedFiles(this.#actions.calendars.connection, this.#actions.calendars.accountId)
    const fingerprints = new Map<string, string>()
    const prepared: JsonObject[] = []
    for (const source of entries) {
      // There may be thousands of entries, which must not block other requests.
      await yieldToEventLoop()
      const entry = portableEntry(source)
      // The recurrence id is part of the identity, so a series and a separate occurrence with the
      // same uid are not duplicates: "u1\n" differs from "u1\n2025-03-01T09:00:00".
      const identity = `${entry.uid}\n${entry.recurrenceId ?? ''}`
      const fingerprint = eventFingerprint(entry)
      await yieldToEventLoop()
      const earlier = fingerprints.get(identity)
      // Equal copies are reduced to the first one. Copies that differ stop the export, because
      // choosing one would silently lose the other.
      if (earlier !== undefined && earlier !== fingerprint)
        throw new Failure(
          409,
          'CALENDAR_EXPORT_DUPLICATE',
          'This calendar contains different entries with the same event identity. Download those events individually.',
        )
      // Files are embedded only after the check for duplicates, so those of a dropped copy are not
      // processed.
      if (earlier === undefined) prepared.push(await files.entry(entry))
      fingerprints.set(identity, fingerprint)
    }
    return prepared
  }
}

/**
 * These constants stand below the class that uses them, which works because its methods run only
 * after the module has loaded.
 */
const invalid = (message: string) => new Failure(400, 'INVALID_CALENDAR_EXPORT', message)
const tooLarge = (message: string) => new Failure(413, 'CALENDAR_EXPORT_SIZE', message)
/**
 * Passed on as a function to the reads above, which create the failure only when they need it.
 */
const changed = () =>
  new Failure(
    409,
    'CALENDAR_EXPORT_CHANGED',
    'The calendar changed during export. Try again to download a consistent copy.',
  )
