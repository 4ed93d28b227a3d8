/*
 * Takes an organizer's cancellation from a calendar file in a message and removes what it covers
 * from the stored calendar entries. `preview` and `remove` both go through `#load`, which reads
 * the mailed entry, fetches the stored copies with the same uid and lets `#target` choose a change
 * per copy: destroy it, exclude one date or truncate the series. `remove` needs the reviews that
 * `preview` returned, computes the targets afresh and refuses if one of them wasn't reviewed.
 * `#apply` then writes a change and reads the entry back. Copies that are already dealt with yield
 * no target, which is why an interrupted removal can be repeated.
 */
import type {
  CancellationKind,
  CancellationPreview,
  CancellationResult,
  CancellationReview,
} from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt, overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { exactRecord, listOf, nullable, oneOf } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyObject, type WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, same } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { eventSummary, isSeries } from '../entries/calendar-records.ts'
import { isLocalTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { CalendarActions, memberIds } from '../writing/calendar-actions.ts'
import { exceptionIdsOf, readStoredCopies } from '../writing/stored-copies.ts'
import { planFutureCancellation } from './cancellation-range.ts'
import { isSelection, methodOf, selectedEntry } from './mailed-entries.ts'
import {
  cancellationChanged,
  cancellationRecurrenceId,
  findOccurrence,
  hasUnreadRecurrenceId,
  rangeOf,
} from './mailed-occurrences.ts'
import { newerChange } from './newer-change.ts'
import { isNewCancellation, isOutdated } from './versions.ts'

const MAX_COPIES = 100

type Scope = CancellationPreview['scope']

/** A stored entry that a cancellation changes. */
interface Target extends CancellationReview {
  stored: JsonObject
  /** The occurrence that is removed, or the whole event. */
  event: JsonObject
}

/**
 * `state` belongs to the read that returned the stored copies. It is handed on to the occurrence
 * lookup and the write, so that both refer to the same snapshot as `targets`.
 */
interface Loaded {
  scope: Scope
  targets: Target[]
  state: string
}

const isReview = exactRecord<CancellationReview>({
  id: isCalendarId,
  revision: isRevision,
  kind: oneOf('destroy', 'exclude', 'truncate'),
  recurrenceId: nullable(isLocalTime),
})

const invalid = (status: 400 | 422, message: string) => new Failure(status, 'INVALID_CANCELLATION', message)
/**
 * Also used when the read-back after a write doesn't show the expected result. A retry is enough,
 * because `remove` works out from the calendar what is left.
 */
const unverified = () =>
  new Failure(
    409,
    'CANCELLATION_UNVERIFIED',
    'Removal could not be verified. Retry to check which cancelled entries still remain. No reply is sent.',
  )
const WRITE_FAILURES: WriteFailures = { changed: unverified, noResponse: unverified, rejected: unverified }

/** Removes events and occurrences that their organizer has canceled by email, after the user has reviewed them. */
export class CalendarMailCancel {
  readonly #actions: CalendarActions
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, mailAccountId: unknown, calendarAccountId: unknown) {
    this.#actions = new CalendarActions(connection, calendarAccountId)
    this.#mail = new ReadOnlyJmap(connection, mailAccountId)
  }

  /**
   * Writes nothing. `alreadyRemoved` means that no target is left, either because no copy is
   * concerned or because the change was applied before. The full stored object is held back; only
   * its review fields and an event summary are returned.
   */
  async preview(selection: unknown, signal?: AbortSignal): Promise<CancellationPreview> {
    const { scope, targets } = await this.#load(selection, signal)
    return {
      scope,
      alreadyRemoved: targets.length === 0,
      targets: targets.map(({ stored: _, event, ...review }) => ({ ...review, event: eventSummary(event) })),
    }
  }

  /** Removes the reviewed entries. Repeating the request after an interruption removes the rest. */
  async remove(selection: unknown, reviewed: unknown): Promise<CancellationResult> {
    const isReviewed = listOf(isReview, MAX_COPIES)(reviewed) && reviewed.length > 0
    // Ids must be unique: two reviews of one id give a set of size 1, less than 2, and the request
    // fails with 400.
    if (!isReviewed || new Set(reviewed.map(({ id }) => id)).size < reviewed.length)
      throw invalid(400, 'Review the calendar entries before removing them.')
    const loaded = await this.#load(selection)
    // The check goes one way only. If three entries were reviewed and an interrupted request
    // removed one, the reload finds two targets, both are among the three reviews, and the rest is
    // removed.
    const isExpected = ({ id, revision, kind, recurrenceId }: Target) =>
      reviewed.some((review) => same(review, { id, revision, kind, recurrenceId }))
    if (!loaded.targets.every(isExpected)) throw cancellationChanged()
    // Runs one after another, after all targets have passed the check. A failure stops the loop
    // and leaves earlier removals in place.
    for (const target of loaded.targets) await this.#apply(target, loaded.state)
    const removed = loaded.targets.length
    return { removed, unchanged: removed === 0 }
  }

  async #load(selection: unknown, signal?: AbortSignal): Promise<Loaded> {
    const { entry, messageId } = await this.#source(selection, signal)
    // The range is tested first because an entry with a range also has a recurrence id, and would
    // otherwise count as a single occurrence.
    const scope = rangeOf(entry) ? 'future' : entry.recurrenceId ? 'occurrence' : 'series'
    const { list, state } = await readStoredCopies(this.#actions, entry.uid, MAX_COPIES, cancellationChanged)
    const targets: Target[] = []
    for (const stored of list) {
      if (stored['@type'] === 'Task') throw cancellationChanged()
      const target = await this.#target(entry, stored, scope, state)
      if (!target) continue
      // Only copies that would change need the rights, and missing ones already surface in the
      // preview.
      await this.#actions.checkRights(stored, memberIds(stored), true)
      targets.push(target)
    }
    // Such as that an occurrence takes place after all. The calendar may not have that change yet.
    if (targets.length > 0 && (await newerChange(this.#mail, messageId, entry)) === 'entry')
      throw new Failure(
        409,
        'CANCELLATION_OLDER',
        'The organizer has sent a newer message about this meeting. Open that one instead. Nothing has been removed.',
      )
    return { scope, targets, state }
  }

  /** Reads the cancellation in the message, and rejects it if its scope is unclear. */
  async #source(selection: unknown, signal?: AbortSignal): Promise<{ entry: JsonObject; messageId: string }> {
    if (!isSelection(selection)) throw invalid(400, 'Choose a cancellation from this message.')
    const { entry } = await selectedEntry(this.#mail, selection, cancellationChanged, signal)
    if (entry['@type'] !== 'Event' || methodOf(entry) !== 'cancel' || !organizerOf(entry))
      throw invalid(422, 'This file is not an event cancellation with an organizer.')
    // Must come before the scope is used: without a readable recurrence id, the entry would pass
    // for a cancellation of the whole series, and the series would be destroyed.
    if (hasUnreadRecurrenceId(entry))
      throw unclearScope(
        'This server has not converted the cancellation occurrence identity. Its scope cannot be verified, so nothing has been removed.',
      )
    const range = rangeOf(entry)
    if (range && !(entry.recurrenceId && (range === 'TRUE' || range === 'THISANDFUTURE')))
      throw new Failure(
        422,
        'CANCELLATION_FUTURE_RANGE',
        'This cancellation covers this and future occurrences. That range cannot yet be removed here; no occurrences have been changed.',
      )
    return { entry, messageId: selection.messageId }
  }

  /** Returns the change to a stored entry; undefined if the cancellation doesn't concern it or was already applied. */
  async #target(entry: JsonObject, stored: JsonObject, scope: Scope, state: string): Promise<Target | undefined> {
    const { isStalwart } = this.#actions.calendars
    // Stalwart can drop the recurrence id of an all-day event. Then one canceled day looks like the whole series.
    if (isStalwart && entry.showWithoutTime === true && !entry.recurrenceId && isSeries(stored))
      throw unclearScope(
        'This server does not preserve enough information to verify whether the all-day cancellation covers one occurrence or the whole event. Nothing has been removed.',
      )
    const recurrenceId = cancellationRecurrenceId(entry, stored, isStalwart)
    const storedId = stored.recurrenceId ? String(stored.recurrenceId) : undefined
    // A copy stored as a single occurrence is compared by its own id. Local times sort as text, so
    // for a future cancellation from 2025-03-10T09:00:00, a copy of 2025-03-03T09:00:00 is skipped
    // and one of 2025-03-17T09:00:00 is kept.
    if (storedId && recurrenceId && (scope === 'future' ? storedId < recurrenceId : storedId !== recurrenceId))
      return undefined
    // Only entries explicitly marked as not originating here qualify; a missing `isOrigin` is
    // refused too.
    if (stored.isOrigin !== false || organizerOf(stored) !== organizerOf(entry))
      throw new Failure(
        403,
        'CANCELLATION_ORGANIZER',
        'The stored event does not match this cancellation organizer. It has not been changed.',
      )
    const exception = !storedId && scope === 'occurrence' ? overrideAt(stored, recurrenceId) : undefined
    if (exception?.excluded === true) return undefined
    // If the calendar shows it as canceled, later changes to other occurrences don't matter.
    const isCancelled = (exception ?? stored).status === 'cancelled'
    const isRestored = exception !== undefined && isOutdated(entry, exception, isStalwart)
    if (!isCancelled && (isRestored || !(await isNewCancellation(this.#actions.calendars, entry, stored))))
      throw new Failure(
        409,
        'CANCELLATION_OLDER',
        'This cancellation is older than the current calendar entry. It has not been changed.',
      )

    // The revision is a fingerprint of the stored entry. If it differs between preview and
    // removal, the review no longer matches and nothing is written.
    const target = (kind: CancellationKind, event: JsonObject): Target => ({
      ...{ id: String(stored.id), revision: eventFingerprint(stored), kind, recurrenceId },
      ...{ stored, event },
    })
    // Here the stored object is itself the cancelled occurrence, or the cancellation names no
    // date, so the object goes as a whole.
    if (storedId || !recurrenceId) return target('destroy', stored)
    if (scope === 'future') {
      const plan = planFutureCancellation(stored, recurrenceId)
      if (!plan) return target('destroy', stored)
      // `holds` ignores empty exceptions, which stand for added occurrences.
      const isAlreadyApplied = same(exceptionIdsOf(stored), exceptionIdsOf(plan)) && this.#actions.holds(stored, plan)
      // The changed start is only for display, so that the preview shows the first removed date.
      // The write uses `stored`.
      return isAlreadyApplied ? undefined : target('truncate', { ...stored, start: recurrenceId })
    }
    const occurrence = await findOccurrence(this.#actions, stored, recurrenceId, state)
    // If the series has no such occurrence, there is nothing to exclude and no target results.
    return occurrence && target('exclude', occurrence)
  }

  /** Writes one change and verifies it. */
  async #apply(target: Target, previousState: string): Promise<void> {
    const { id, kind, stored, event } = target
    const writeTarget = this.#actions.writeTarget(
      { state: previousState, list: [stored] },
      { sendSchedulingMessages: false },
    )
    // Whether there is a patch decides both the kind of write and the expected read-back: after an
    // update the entry must exist, after a destroy it must be gone.
    const patch = kind === 'destroy' ? undefined : await this.#patch(target, previousState)
    if (patch) await this.#actions.update(writeTarget, id, patch, WRITE_FAILURES)
    else await destroyObject(this.#actions.calendars.connection, writeTarget, id, WRITE_FAILURES)
    const { saved, state } = await this.#actions.readBack(id, unverified)
    if (Boolean(saved) !== Boolean(patch)) throw unverified()
    if (!saved) return

    // These three properties are left out of the comparison, so a different value in them after
    // the write doesn't count as a failure.
    const { updated: _, sequence: __, iCalendar: ___, ...expected } = { ...stored, ...patch } as JsonObject
    // The exception ids are compared separately because `holds` ignores empty exceptions, and a
    // lost added date would go unnoticed.
    if (!this.#actions.holds(saved, expected) || !same(exceptionIdsOf(saved), exceptionIdsOf(expected)))
      throw unverified()
    // Looks the date up again in the saved series, since a stored exclusion alone doesn't show
    // that the occurrence is gone.
    const isStillListed =
      kind === 'exclude' && (await findOccurrence(this.#actions, saved, String(target.recurrenceId), state, event))
    if (isStillListed) throw unverified()
  }

  async #patch({ kind, stored, recurrenceId }: Target, state: string): Promise<JsonObject> {
    const series = await this.#actions.inSingleZone(stored, state, unverified)
    const cutoff = String(recurrenceId)
    const plan = kind === 'truncate' && planFutureCancellation(series, cutoff)
    // The patch replaces the whole `recurrenceOverrides` property, so the existing exceptions are
    // copied in. One at the cutoff itself is overwritten by the exclusion.
    return plan || { recurrenceOverrides: { ...overridesOf(series), [cutoff]: { excluded: true } } }
  }
}

/**
 * Declared after the class, which works because it is only called once the module has been
 * evaluated.
 */
const unclearScope = (message: string) => new Failure(422, 'CANCELLATION_DATE_SCOPE', message)
