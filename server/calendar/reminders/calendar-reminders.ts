/*
 * Reads and changes the reminders of one selected event, either for the whole series or for a
 * single occurrence. Both public methods first resolve the selection, which rejects outdated ones
 * and checks the rights to the calendars. Saving then builds a patch, writes it based on the
 * snapshot from that step, and reads the event back to compare it with what was expected.
 */
import type {
  EventActionResult,
  ReminderAction,
  ReminderSelection,
  ReminderView,
} from '../../../shared/calendar/calendar.ts'
import { withoutOccurrenceReminders } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { type Check, exactRecord, isAnything } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import {
  defaultsForSeriesOnly,
  defaultsUnavailable,
  NO_REMINDER,
  reminderFields,
  reminderSummary,
  remindersForbidden,
} from '../entries/calendar-alerts.ts'
import { isLocalTime } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { CalendarActions, memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { eventChanged } from '../writing/event-failures.ts'

/**
 * The fields that accept anything are not yet checked: `#resolve` tests the selection, uid, scope
 * and recurrenceId, and `reminderFields` interprets the reminder.
 */
const isAction = exactRecord<ReminderAction>({
  id: isCalendarId,
  selectionId: isAnything as Check<string>,
  uid: isAnything as Check<string>,
  revision: isRevision,
  scope: isAnything as Check<ReminderAction['scope']>,
  recurrenceId: isAnything as Check<string | null>,
  reminder: isAnything as Check<ReminderAction['reminder']>,
})

interface SelectedEvent {
  snapshot: Snapshot
  /** The event or the whole series. */
  base: JsonObject
  /** The occurrence whose reminders are read or changed, or the same as `base`. */
  target: JsonObject
  isOccurrence: boolean
}

const changed = () =>
  new Failure(
    409,
    'REMINDER_CHANGED',
    'This event changed elsewhere. Reload it before changing reminders. Your choice is kept here.',
  )
const unverified = () =>
  new Failure(
    409,
    'REMINDER_UNVERIFIED',
    'The reminder change could not be verified. Reload the event to check its reminders.',
  )
const invalid = (message: string) => new Failure(400, 'INVALID_REMINDER', message)
const seriesOnly = () =>
  new Failure(
    422,
    'EVENT_OCCURRENCE_UNAVAILABLE',
    'This server cannot store a reminder for one day of this series. Choose it for the entire series instead.',
  )

/**
 * Without a response it is unknown whether the change was stored, so this gives the same failure
 * as a read-back that doesn't match.
 */
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  rejected: () =>
    new Failure(403, 'REMINDER_REJECTED', 'The server rejected this reminder change. Your choice is kept here.'),
}

/** Reads and changes the user's reminders of an event, including events that others organize. */
export class CalendarReminders {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  async reminders(selectionId: unknown, expected: Record<keyof ReminderSelection, unknown>): Promise<ReminderView> {
    const { base, target, isOccurrence } = await this.#resolve(selectionId, expected)
    // The id and revision are those of the base event even for an occurrence, because
    // `saveReminders` compares both with the base. An occurrence can't be overridden while its
    // series uses default alerts, which saving would reject as well.
    return {
      id: String(base.id),
      selectionId: String(selectionId),
      uid: String(base.uid),
      revision: this.#actions.revisionOf(base),
      scope: isOccurrence ? 'occurrence' : 'series',
      recurrenceId: expected.recurrenceId ? String(expected.recurrenceId) : null,
      defaultsAvailable: !this.#actions.calendars.isStalwart && !isOccurrence,
      canOverride: !isOccurrence || !base.useDefaultAlerts,
      title: typeof target.title === 'string' && target.title ? target.title : 'Event',
      reminderSummary: reminderSummary(target),
    }
  }

  async saveReminders(action: unknown): Promise<EventActionResult> {
    if (!isAction(action)) throw invalid('Reload the event before changing reminders.')
    const { isStalwart } = this.#actions.calendars
    const { id, selectionId, reminder, revision } = action
    if (isStalwart && reminder?.mode === 'default') throw defaultsUnavailable()
    // `useDefaultAlerts` is split off because it is only written for a whole series on servers
    // other than Stalwart.
    const { useDefaultAlerts, ...ownReminders } = reminderFields(reminder)
    // Tests for the key and not its value, since `alerts: null` is a valid choice: no reminders.
    if (!('alerts' in ownReminders)) throw invalid('Choose a new reminder setting.')
    const { snapshot, base, target, isOccurrence } = await this.#resolve(selectionId, action)
    if (base.id !== id) throw changed()
    if (isOccurrence && (base.useDefaultAlerts || useDefaultAlerts)) throw defaultsForSeriesOnly()
    // An occurrence without reminders would get those of the series if somebody else organizes it
    // (`completeExceptions`).
    const needsPlaceholder = isStalwart && isOccurrence && ownReminders.alerts === null && base.isOrigin === false
    // Only an explicit `isOrigin: false` counts as organized by somebody else. In that case
    // `alerts: null` is replaced by the placeholder, and any other choice is written as it is.
    const choice = needsPlaceholder ? { alerts: NO_REMINDER } : ownReminders
    const fields: JsonObject = isStalwart || isOccurrence ? choice : { ...ownReminders, useDefaultAlerts }
    // Checked before the revision, since a repeated request finds its own change.
    if (this.#actions.holds(target, fields)) return { id, unchanged: true }
    // This has to come before the patch is built, which copies the existing exceptions of the
    // series: an outdated revision would mean the user decided on another state.
    if (this.#actions.revisionOf(base) !== revision) throw changed()
    if (!this.#actions.hasOwnReminders) throw remindersForbidden()

    const patch = isOccurrence
      ? await this.#exception(base, target, fields, snapshot)
      : await this.#actions.withExceptions(base, fields, snapshot)
    // Reminders belong to the user alone, so the other participants get no message about the
    // change.
    const writeTarget = this.#actions.writeTarget(snapshot, { sendSchedulingMessages: false })
    await this.#actions.update(writeTarget, id, patch, WRITE_FAILURES)
    // A failure here doesn't undo the write. It only tells the user that the result is uncertain.
    await this.#verify(base, target, { fields, patch, isOccurrence })
    return { id }
  }

  async #resolve(selectionId: unknown, expected: Record<keyof ReminderSelection, unknown>): Promise<SelectedEvent> {
    const { uid, scope, recurrenceId } = expected
    const isOccurrence = scope === 'occurrence'
    // A recurrenceId must be a local time in either scope, but only a series may go without one.
    // For example, 'series' with null passes and 'occurrence' with null fails.
    const hasValidRecurrenceId = recurrenceId ? isLocalTime(recurrenceId) : !isOccurrence
    if (
      !isCalendarId(selectionId) ||
      !isCalendarId(uid) ||
      !(isOccurrence || scope === 'series') ||
      !hasValidRecurrenceId
    )
      throw invalid('Choose an event and reminder scope.')
    const { row, base, snapshot } = await this.#actions.readSelected(selectionId, expected)
    // A missing recurrenceId and null count as equal. If the row or base wasn't found, its uid is
    // undefined and can't match, so that is reported as a change, too.
    if (row?.uid !== uid || (row.recurrenceId || null) !== (recurrenceId || null) || base?.uid !== uid) throw changed()
    if (base['@type'] === 'Task') throw new Failure(400, 'REMINDER_IS_TASK', 'Open this item in the task editor.')
    await this.#checkRights(base)
    return { snapshot, base, target: isOccurrence ? row : base, isOccurrence }
  }

  /**
   * An event can be in several calendars, and the user needs the rights in each of them. Reading
   * is required together with one of the two rights to write.
   */
  async #checkRights(event: JsonObject): Promise<void> {
    const { calendars } = this.#actions
    const { items } = await calendars.calendars()
    // A calendar that isn't in the user's list gives undefined here, which then counts as not
    // allowed.
    const rights = memberIds(event).map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    const isAllowed = rights.every((may) => may?.mayReadItems && (may.mayUpdatePrivate || may.mayWriteAll))
    // `every` is true for an empty list, so an event without calendars has to be refused
    // separately.
    if (rights.length === 0 || !isAllowed) throw remindersForbidden()
  }

  /** Includes the start, because some servers drop an exception that changes only reminders. */
  async #exception(
    base: JsonObject,
    occurrence: JsonObject,
    fields: JsonObject,
    { state }: Snapshot,
  ): Promise<JsonObject> {
    const { isStalwart } = this.#actions.calendars
    if (isStalwart && base.showWithoutTime === true) throw seriesOnly()
    // The other exceptions are taken from this result and not from `base`, so that the new one and
    // the existing ones belong to the same form of the series.
    const series = await this.#actions.inSingleZone(base, state)
    const exception = exceptionWith(series, occurrence, { start: occurrence.start, ...fields }, isStalwart)
    const overrides = series.recurrenceOverrides as JsonObject | undefined
    // The patch contains the complete overrides, since leaving out the others would drop them. An
    // earlier exception for the same recurrenceId is replaced.
    return { recurrenceOverrides: { ...overrides, [String(occurrence.recurrenceId)]: exception } }
  }

  async #verify(
    base: JsonObject,
    target: JsonObject,
    { fields, patch, isOccurrence }: { fields: JsonObject; patch: JsonObject; isOccurrence: boolean },
  ): Promise<void> {
    const { saved, state } = await this.#actions.readBack(String(base.id), unverified)
    if (!saved || saved.uid !== base.uid) throw unverified()
    // The expected event is the old one with the patch on top. `updated`, `sequence` and
    // `iCalendar` are left out, so a difference in them after writing isn't taken for a failure.
    const { updated: _, sequence: __, iCalendar: ___, ...expected } = { ...base, ...patch } as JsonObject
    if (!isOccurrence) {
      if (!this.#actions.holds(saved, expected)) throw unverified()
      return
    }
    const occurrence = await this.#actions.verifyOccurrence(saved, target, state)
    // For an occurrence the comparison has two parts: the series without this occurrence's
    // reminders must be as expected, and the occurrence itself must have the new ones. This way
    // the form in which the exception stores its reminders doesn't matter, but a lost change
    // elsewhere in the series is noticed.
    const withoutOwnReminders = (event: JsonObject) => withoutOccurrenceReminders(event, String(target.recurrenceId))
    const isKept = this.#actions.holds(withoutOwnReminders(saved), withoutOwnReminders(expected))
    if (!isKept || !this.#actions.holds(occurrence, fields)) throw unverified()
  }
}
