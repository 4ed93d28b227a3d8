/*
 * Brings stored meetings in line with a newer request that the organizer has sent by mail.
 * `preview` and `apply` share `#load`: it reads the request from the message, finds the stored
 * copies with the same UID, and lets `#target` compute a patch for each. `apply` does all of this
 * again and compares the outcome with the reviewed revisions, so a client can confirm changes but
 * not supply them. The class holds no state between calls. After an interruption, copies that were
 * already written come back as unchanged, and a repeated `apply` writes the rest.
 */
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
import { eventSummary, isSeries, participantsOf } from '../entries/calendar-records.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { CalendarActions, memberIds } from '../writing/calendar-actions.ts'
import { readStoredCopies } from '../writing/stored-copies.ts'
import { isSelection, methodOf, selectedEntry } from './mailed-entries.ts'
import {
  cancellationRecurrenceId,
  findOccurrence,
  hasAllDayExceptions,
  hasLostRecurrenceId,
  hasUnreadRecurrenceId,
  isStoredAlone,
  rangeOf,
} from './mailed-occurrences.ts'
import {
  changedMembers,
  invalidOccurrence,
  isUpdated,
  type MeetingChange,
  occurrenceUpdate,
  seriesUpdate,
  withoutMessageTime,
} from './meeting-update.ts'
import { isNewRequest, messageTimeOf, sequenceOf, updateTimeOf } from './versions.ts'

/**
 * Used both for reading copies and for the length of a review, so a review has room for as many
 * entries as are loaded.
 */
const MAX_COPIES = 100

/** A stored meeting, and how the update changes it. */
interface Target extends MeetingUpdateReview, MeetingChange {
  /**
   * Null if the change concerns the stored entry as a whole.
   */
  recurrenceId: string | null
  stored: JsonObject
  /**
   * True if the stored entry already has the details of the request. Such a target is skipped when
   * writing and needs no matching revision.
   */
  unchanged: boolean
}

const isReview = exactRecord<MeetingUpdateReview>({ id: isCalendarId, revision: isRevision })

const invalid = (status: 400 | 422, message: string) => new Failure(status, 'INVALID_MEETING_UPDATE', message)
const missing = (message: string) => new Failure(404, 'MEETING_UPDATE_MISSING', message)
const older = (message: string) => new Failure(409, 'MEETING_UPDATE_OLDER', message)
const unclearOccurrence = () =>
  invalidOccurrence('The request does not identify one verified timed occurrence. No calendar entry was changed.')
/**
 * Asks for a new review. It covers both a message and a calendar that no longer fit what was
 * previewed.
 */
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
/**
 * Once a write has been sent, a failure doesn't tell what the server has saved. All three cases
 * therefore ask for a retry, which finds out by loading the entry again.
 */
const WRITE_FAILURES: WriteFailures = { changed: unverified, noResponse: unverified, rejected: unverified }

/** Updates meetings in the calendar from new requests of their organizer, without responding to them. */
export class CalendarMailUpdate {
  /**
   * Mail and calendar can belong to different accounts, for example if the message is in a shared
   * folder.
   */
  readonly #actions: CalendarActions
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, mailAccountId: unknown, calendarAccountId: unknown) {
    this.#actions = new CalendarActions(connection, calendarAccountId)
    this.#mail = new ReadOnlyJmap(connection, mailAccountId)
  }

  async preview(selection: unknown, signal?: AbortSignal): Promise<MeetingUpdatePreview> {
    const { targets } = await this.#load(selection, signal)
    // Which members count as changed depends on the server. `sequence` is left out of the list
    // below because it is a version counter and no detail of the meeting.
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

  /** Applies the reviewed changes. Repeating the request after an interruption applies the rest. */
  async apply(selection: unknown, reviewed: unknown): Promise<MeetingUpdateResult> {
    const isReviewed = listOf(isReview, MAX_COPIES)(reviewed) && reviewed.length > 0
    // Duplicate ids have to be refused here. With two copies a and b, a review of [a, a] would
    // have the right length although nobody has seen b.
    if (!isReviewed || new Set(reviewed.map(({ id }) => id)).size < reviewed.length)
      throw invalid(400, 'Review each affected calendar entry before applying this update.')
    const loaded = await this.#load(selection)
    // After an interrupted attempt, a finished copy has a new revision while the review still has
    // the old one. Accepting unchanged copies by their id makes the retry possible.
    const isExpected = ({ id, revision, unchanged }: Target) =>
      reviewed.some((review) => review.id === id && (unchanged || review.revision === revision))
    // The ids in the review are distinct, so equal lengths and a match for each target mean that
    // both lists name the same entries. A copy that was added since the preview ends here.
    if (loaded.targets.length !== reviewed.length || !loaded.targets.every(isExpected)) throw changed()
    const pending = loaded.targets.filter(({ unchanged }) => !unchanged)
    // One after the other, so a failure stops the remaining writes. Copies written before it stay
    // updated.
    for (const target of pending) await this.#write(target, loaded.state)
    return { updated: pending.length, unchanged: pending.length === 0 }
  }

  async #load(selection: unknown, signal?: AbortSignal): Promise<{ targets: Target[]; state: string }> {
    const entry = await this.#source(selection, signal)
    const { list, state } = await readStoredCopies(this.#actions, entry.uid, MAX_COPIES, changed)
    if (list.length === 0)
      throw missing('This event is no longer in the selected calendar account. Reload the invitation.')
    const targets: Target[] = []
    // All copies are checked before the first write. If one is rejected, none is changed.
    for (const series of list) targets.push(await this.#target(entry, series, state))
    return { targets, state }
  }

  /** Reads the request in the message, and rejects it if it is unclear which occurrences it concerns. */
  async #source(selection: unknown, signal?: AbortSignal): Promise<JsonObject> {
    if (!isSelection(selection)) throw invalid(400, 'Choose a previewed meeting request.')
    const { entry, entries } = await selectedEntry(this.#mail, selection, changed, signal)
    // A cancelled event inside a request is refused as well, since applying it would cancel the
    // meeting under the name of an update.
    const isRequest = entry['@type'] === 'Event' && methodOf(entry) === 'request' && entry.status !== 'cancelled'
    if (!isRequest || !organizerOf(entry))
      throw invalid(422, 'Choose a meeting request with the same organizer as your calendar entry.')
    const { isStalwart } = this.#actions.calendars
    const isSingleDay = entry.showWithoutTime === true && Boolean(entry.recurrenceId)
    // In these cases, the request can't be tied to one date: the recurrence id was not understood,
    // was lost, or stands for a range.
    const isUnclearOccurrence = hasUnreadRecurrenceId(entry) || hasLostRecurrenceId(entry) || Boolean(rangeOf(entry))
    if (isUnclearOccurrence || isSingleDay || (isStalwart && hasAllDayExceptions(entry, entries)))
      throw unclearOccurrence()
    sequenceOf(entry)
    return entry
  }

  async #target(entry: JsonObject, stored: JsonObject, state: string): Promise<Target> {
    const { isStalwart } = this.#actions.calendars
    if (stored['@type'] !== 'Event') throw changed()
    // `isOrigin` has to be false explicitly. An entry without this member is treated like one of
    // the user's own, which mail must not change.
    if (stored.isOrigin !== false || organizerOf(stored) !== organizerOf(entry))
      throw new Failure(
        403,
        'MEETING_UPDATE_ORGANIZER',
        'The stored event does not match this organizer. It has not been changed.',
      )
    // Stalwart can drop the recurrence id of an all-day event. Then one changed day looks like the whole series.
    if (isStalwart && entry.showWithoutTime === true && isSeries(stored)) throw unclearOccurrence()
    await this.#actions.checkRights(stored, memberIds(stored), true)
    const isStandalone = isStoredAlone(entry, stored, isStalwart)
    if (stored.recurrenceId && !isStandalone)
      throw invalidOccurrence(
        'Your calendar has another single occurrence of this series. Remove it before applying this update.',
      )
    // Decides between one date and the whole entry. An occurrence that is stored alone has no
    // series around it, so it is updated like a whole meeting.
    const recurrenceId = isStandalone ? null : cancellationRecurrenceId(entry, stored, isStalwart)
    if (recurrenceId) await this.#checkOccurrence(stored, recurrenceId, state)
    else checkExceptions(entry, stored)
    // Only the patch is based on this converted series. The revision below is taken from `stored`,
    // so it matches the one of the next load.
    const series = recurrenceId ? await this.#actions.inSingleZone(stored, state, changed) : stored
    const change = recurrenceId
      ? occurrenceUpdate(entry, series, recurrenceId, isStalwart)
      : seriesUpdate(asSingleEvent(entry), series, isStalwart)
    // Has to be known before the age is checked: a request that was already applied is not newer
    // than the entry, and would otherwise be rejected as older on a retry.
    const unchanged = isUpdated(series, change, recurrenceId, isStalwart)
    const messageTime = messageTimeOf(overrideAt(series, recurrenceId))
    if (!unchanged && !(await isNewRequest(this.#actions.calendars, entry, change.before, messageTime)))
      throw older('This request is not newer than your current calendar entry. No changes were made.')
    return { id: String(stored.id), revision: eventFingerprint(stored), recurrenceId, stored, unchanged, ...change }
  }

  async #checkOccurrence(series: JsonObject, recurrenceId: string, state: string): Promise<void> {
    // A rule can be stored as a single object or as a list. An empty list is no rule.
    const { recurrenceRule, recurrenceRules } = series
    const hasRules = recurrenceRule || (Array.isArray(recurrenceRules) && recurrenceRules.length > 0)
    const exception = overrideAt(series, recurrenceId)
    // Without a rule, a date can still belong to the series if it is stored as an exception of its
    // own.
    if (!hasRules && !exception)
      throw invalidOccurrence('This calendar entry has no matching repeat pattern. No change was made.')
    // Excluded occurrences are not listed. `occurrenceUpdate` rejects them with its own message.
    if (exception?.excluded !== true && !(await findOccurrence(this.#actions, series, recurrenceId, state)))
      throw missing('This occurrence is no longer in the selected calendar account.')
  }

  /** Writes one change and verifies it. */
  async #write(target: Target, state: string): Promise<void> {
    const { isStalwart } = this.#actions.calendars
    const { id, patch, recurrenceId, stored } = target
    // A single occurrence has to match the stored file, for example its TZIDs. A whole meeting replaces the stored
    // data.
    const snapshot = { state, list: recurrenceId ? [stored] : [] }
    // Keeps the calendar server from sending a reply to the organizer when the entry is saved.
    const writeTarget = this.#actions.writeTarget(snapshot, { sendSchedulingMessages: false })
    // Tells a refusal from a lost response. Only after a refusal is the patch tried again, because
    // after a lost response it may already be saved.
    let isRejected = false
    const rejected = () => {
      isRejected = true
      return unverified()
    }
    await this.#actions.update(writeTarget, id, patch, { ...WRITE_FAILURES, rejected }).catch((error) => {
      if (!isRejected || !recurrenceId) throw error
      // The mail server may have rejected the time of the message (`created`). Moving the occurrence matters more.
      return this.#actions.update(writeTarget, id, withoutMessageTime(patch, recurrenceId), WRITE_FAILURES)
    })
    // A success response is not taken as proof. The entry is read again and must contain the
    // change.
    const { saved } = await this.#actions.readBack(id, unverified)
    if (!saved || !isUpdated(saved, target, recurrenceId, isStalwart)) throw unverified()
  }
}

/** Programs count the changes of each occurrence separately, so an exception can have a higher sequence than its series. */
function checkExceptions(entry: JsonObject, series: JsonObject): void {
  // Compares each stored exception with the same date in the request, or with the series if the
  // request has no exception there. Example: the request has sequence 1 and a stored exception has
  // 2. Without a counterpart, 2 > 1 rejects the request; with a counterpart of sequence 2, 2 > 2
  // is false. An exception whose message time is later than the request counts as newer too.
  const isNewer = ([start, patch]: [string, JsonObject]) =>
    sequenceOf(applyOverride({ ...series, start }, patch)) >
      sequenceOf(applyOverride({ ...entry, start }, overrideAt(entry, start))) ||
    messageTimeOf(patch) > updateTimeOf(entry)
  if (Object.entries(overridesOf(series)).some(isNewer))
    throw older('An occurrence has a newer update than this series request. No changes were made.')
}
