import type {
  MeetingUpdatePreview,
  MeetingUpdateResult,
  MeetingUpdateReview,
} from '../../../shared/calendar/calendar-mail.ts'
import { applyOverride, overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { exactRecord, listOf } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { eventSummary, participantsOf } from '../entries/calendar-records.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { CalendarActions, memberIds } from '../writing/calendar-actions.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'
import { cancellationRecurrenceId, findOccurrence, hasLostDate, isStoredDate, rangeOf } from './mailed-dates.ts'
import { hasUnreadDate, isSelection, losesDays, methodOf, selectedEntry } from './mailed-entries.ts'
import {
  changedMembers,
  instantOf,
  isUpdated,
  type MeetingChange,
  occurrenceRefused,
  occurrenceUpdate,
  sequenceOf,
  seriesUpdate,
  withoutTimeOfMessage,
  writtenAt,
} from './meeting-update.ts'

const MOST_COPIES = 100

/** One stored meeting, and what the update makes of it. */
interface Target extends MeetingUpdateReview, MeetingChange {
  recurrenceId: string | null
  stored: JsonObject
  unchanged: boolean
}

const isReview = exactRecord<MeetingUpdateReview>({ id: isCalendarId, revision: isRevision })

const invalid = (status: 400 | 422, message: string) => new Failure(status, 'INVALID_MEETING_UPDATE', message)
const missing = (message: string) => new Failure(404, 'MEETING_UPDATE_MISSING', message)
const older = (message: string) => new Failure(409, 'MEETING_UPDATE_OLDER', message)
const changed = () =>
  new Failure(
    409,
    'MEETING_UPDATE_CHANGED',
    'The message or calendar changed. Review the update again before applying it.',
  )
const unverified = () =>
  new Failure(
    409,
    'MEETING_UPDATE_UNVERIFIED',
    'The update could not be verified. Retry the same update to check what was saved. No reply was sent.',
  )
const WRITE_FAILURES: WriteFailures = { changed: unverified, noResponse: unverified, rejected: unverified }

/** Brings a meeting in the calendar to what its organizer has mailed since. That answers nothing. */
export class CalendarMailUpdate {
  readonly #actions: CalendarActions
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, mailAccountId: unknown, calendarAccountId: unknown) {
    this.#actions = new CalendarActions(connection, calendarAccountId)
    this.#mail = new ReadOnlyJmap(connection, mailAccountId)
  }

  async preview(selection: unknown, gone?: AbortSignal): Promise<MeetingUpdatePreview> {
    const { targets } = await this.#load(selection, gone)
    const { isStalwart } = this.#actions.calendars
    return {
      unchanged: targets.every(({ unchanged }) => unchanged),
      targets: targets.map(({ id, revision, unchanged, recurrenceId, before, after }) => ({
        ...{ id, revision, unchanged, recurrenceId },
        before: eventSummary(before),
        after: eventSummary(after),
        changes: changedMembers(before, after, isStalwart).filter((name) => name !== 'sequence'),
        responseRequested: participantsOf(after).some(({ expectReply }) => expectReply === true),
      })),
    }
  }

  /** Writes what was reviewed; the same request again does what an interrupted one has left. */
  async apply(selection: unknown, reviewed: unknown): Promise<MeetingUpdateResult> {
    const isReviewed = listOf(isReview, MOST_COPIES)(reviewed) && reviewed.length > 0
    if (!isReviewed || new Set(reviewed.map(({ id }) => id)).size < reviewed.length)
      throw invalid(400, 'Review each affected calendar entry before applying this update.')
    const loaded = await this.#load(selection)
    const isExpected = ({ id, revision, unchanged }: Target) =>
      reviewed.some((review) => review.id === id && (unchanged || review.revision === revision))
    if (loaded.targets.length !== reviewed.length || !loaded.targets.every(isExpected)) throw changed()
    const open = loaded.targets.filter(({ unchanged }) => !unchanged)
    for (const target of open) await this.#write(target, loaded.state)
    return { updated: open.length, unchanged: open.length === 0 }
  }

  async #load(selection: unknown, gone?: AbortSignal): Promise<{ targets: Target[]; state: string }> {
    const entry = await this.#source(selection, gone)
    const { list, state } = await readStoredCopies(this.#actions, entry.uid, MOST_COPIES, changed)
    if (list.length === 0)
      throw missing('This event is no longer in the selected calendar account. Reload the invitation.')
    const targets: Target[] = []
    for (const series of list) targets.push(await this.#target(entry, series, state))
    return { targets, state }
  }

  /** The request in the message, if it says exactly which dates it is about. */
  async #source(selection: unknown, gone?: AbortSignal): Promise<JsonObject> {
    if (!isSelection(selection)) throw invalid(400, 'Choose a previewed meeting request.')
    const { entry, entries } = await selectedEntry(this.#mail, selection, changed, gone)
    const isRequest = entry['@type'] === 'Event' && methodOf(entry) === 'request' && entry.status !== 'cancelled'
    if (!isRequest || !organizerOf(entry))
      throw invalid(422, 'Choose a meeting request with the same organizer as your calendar entry.')
    const { isStalwart } = this.#actions.calendars
    const isUnclearDay = entry.showWithoutTime === true && (isStalwart || Boolean(entry.recurrenceId))
    const isUnclearDate = hasUnreadDate(entry) || hasLostDate(entry) || Boolean(rangeOf(entry))
    if (isUnclearDate || isUnclearDay || (isStalwart && losesDays(entry, entries)))
      throw occurrenceRefused(
        'The request does not identify one verified timed occurrence. No calendar entry was changed.',
      )
    sequenceOf(entry)
    return entry
  }

  async #target(entry: JsonObject, stored: JsonObject, state: string): Promise<Target> {
    const { isStalwart } = this.#actions.calendars
    if (stored['@type'] !== 'Event') throw changed()
    if (stored.isOrigin !== false || organizerOf(stored) !== organizerOf(entry))
      throw new Failure(
        403,
        'MEETING_UPDATE_ORGANIZER',
        'The stored event does not match this organizer. It has not been changed.',
      )
    await this.#actions.rights(stored, memberIds(stored), true)
    const isSingle = isStoredDate(entry, stored, isStalwart)
    if (stored.recurrenceId && !isSingle)
      throw occurrenceRefused('Your calendar has another date of this series alone. Remove that one first.')
    const recurrenceId = isSingle ? null : cancellationRecurrenceId(entry, stored, isStalwart)
    if (recurrenceId) await this.#checkDate(stored, recurrenceId, state)
    else checkExceptions(entry, stored)
    const series = recurrenceId ? await this.#actions.inSingleZone(stored, state, changed) : stored
    const change = recurrenceId
      ? occurrenceUpdate(entry, series, recurrenceId, isStalwart)
      : seriesUpdate(asSingleEvent(entry), series, isStalwart)
    const unchanged = isUpdated(series, change, recurrenceId, isStalwart)
    if (!unchanged) checkNewer(entry, change.before, writtenAt(overrideAt(series, recurrenceId)))
    return { id: String(stored.id), revision: eventFingerprint(stored), recurrenceId, stored, unchanged, ...change }
  }

  async #checkDate(series: JsonObject, recurrenceId: string, state: string): Promise<void> {
    const { recurrenceRule, recurrenceRules } = series
    const hasRules = recurrenceRule || (Array.isArray(recurrenceRules) && recurrenceRules.length > 0)
    const exception = overrideAt(series, recurrenceId)
    if (!hasRules && !exception)
      throw occurrenceRefused('This calendar entry has no matching repeat pattern. No change was made.')
    // An excluded date is not listed; it is refused in words of its own.
    if (exception?.excluded !== true && !(await findOccurrence(this.#actions, series, recurrenceId, state)))
      throw missing('This occurrence is no longer in the selected calendar account.')
  }

  /** Writes one change and makes sure that it is there. */
  async #write(target: Target, state: string): Promise<void> {
    const { isStalwart } = this.#actions.calendars
    const { id, patch, recurrenceId, stored } = target
    // The whole of a meeting is told anew. A single date goes into the file as that names its zone.
    const known = { state, list: recurrenceId ? [stored] : [] }
    const written = this.#actions.written(known, { sendSchedulingMessages: false })
    let isRefused = false
    const rejected = () => {
      isRefused = true
      return unverified()
    }
    await this.#actions.update(written, id, patch, { ...WRITE_FAILURES, rejected }).catch((error) => {
      if (!isRefused || !recurrenceId) throw error
      // Better a date that does not say which message it comes from than one that stays where it was.
      return this.#actions.update(written, id, withoutTimeOfMessage(patch, recurrenceId), WRITE_FAILURES)
    })
    const { saved } = await this.#actions.readBack(id, unverified)
    if (!saved || !isUpdated(saved, target, recurrenceId, isStalwart)) throw unverified()
  }
}

function checkExceptions(entry: JsonObject, series: JsonObject): void {
  const isNewer = ([start, patch]: [string, JsonObject]) =>
    sequenceOf(applyOverride({ ...series, start }, patch)) > sequenceOf(entry) || writtenAt(patch) > instantOf(entry)
  if (Object.entries(overridesOf(series)).some(isNewer))
    throw older('An occurrence has a newer update than this series request. No changes were made.')
}

/** `told` is when the message was written that the stored date comes from, where only that is known. */
function checkNewer(entry: JsonObject, stored: JsonObject, told: number): void {
  const [sequence, known] = [sequenceOf(entry), sequenceOf(stored)]
  const isLater = Number.isNaN(told)
    ? sequence > known || instantOf(entry) > instantOf(stored)
    : instantOf(entry) > told
  // Stalwart files an invitation without the zone that only the message explains, or without a start that it can't read.
  const isSameStart = !stored.start || entry.start === stored.start
  const hasLostZone = sequence === known && isSameStart && !stored.timeZone && Boolean(entry.timeZone)
  if (sequence < known || !(isLater || hasLostZone))
    throw older('This request is not newer than your current calendar entry. No changes were made.')
}
