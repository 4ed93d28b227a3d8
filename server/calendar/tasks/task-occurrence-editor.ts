/*
 * Opens and saves a single occurrence of a repeating task, which the server stores as an exception
 * inside its series. `occurrenceEditor` finds the listed occurrence and returns its fields with
 * the revision and expected times that a later save must send back. `saveOccurrence` reads the
 * series again, reduces the request to the members that differ from the current occurrence, and
 * checks the revision and the listing before `#write` patches the series. The write counts as done
 * only if the series, when read back, holds the expected members.
 */
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskEditorView, TaskOccurrenceRef } from '../../../shared/calendar/tasks.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { type Check, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, same } from '../../lib/revision.ts'
import { hasGuests } from '../entries/series-guests.ts'
import { isLocalTime, utcNow } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differences, eventFingerprint } from '../reading/event-changes.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { CalendarActions, type Snapshot } from '../writing/calendar-actions.ts'
import { eventChanged } from '../writing/event-failures.ts'
import { CalendarTasks, type UncheckedTaskAddress } from './calendar-tasks.ts'
import { changeOfTaskOccurrence, findTaskOccurrence } from './task-exceptions.ts'
import { editableTask, taskCanonical, taskFields } from './task-fields.ts'
import { keepsReminders, occurrenceAlerts } from './task-reminders.ts'

/**
 * The names a request may have. One with any other name, such as `repeat`, is refused as a whole
 * instead of having that part ignored.
 */
const ALLOWED_MEMBERS = [
  'kind',
  'id',
  'uid',
  'revision',
  'scope',
  'selectionId',
  'recurrenceId',
  'expectedDue',
  'expectedStart',
  'displayZone',
  'title',
  'start',
  'due',
  'timeZone',
  'allDay',
  'done',
  'priority',
  'calendarIds',
  'description',
  'labels',
  'reminder',
]

/**
 * Only the members that locate the occurrence are typed here. The edited fields stay unknown until
 * `taskFields` checks them, which happens for a save but not for a delete.
 */
interface Change extends TaskOccurrenceRef {
  kind: 'save' | 'delete'
  scope: 'occurrence'
  id: string
  uid: string
  revision: string
}

/**
 * An empty string passes, so `expectedDue` can be empty for an occurrence without a due time.
 */
const isShortText =
  (maxLength: number): Check<string> =>
  (value): value is string =>
    typeof value === 'string' && value.length <= maxLength

const isChangeOf = record<Change>({
  kind: oneOf('save', 'delete'),
  scope: oneOf('occurrence'),
  id: isCalendarId,
  uid: isCalendarId,
  revision: isRevision,
  selectionId: isCalendarId,
  recurrenceId: isLocalTime,
  expectedDue: isShortText(40),
  expectedStart: optional(isShortText(40)),
  displayZone: isShortText(100),
})

function isChange(action: unknown): action is Change & JsonObject {
  // The selection must be an entry of its own. With the id of the series as its selection, a
  // request would not point to one occurrence.
  return (
    isChangeOf(action) &&
    action.selectionId !== action.id &&
    Object.keys(action).every((name) => ALLOWED_MEMBERS.includes(name))
  )
}

const changed = () =>
  new Failure(
    409,
    'TASK_CHANGED',
    'This occurrence changed elsewhere. Reload it before saving. Your edits are kept here.',
  )
const unverified = () =>
  new Failure(
    409,
    'TASK_UNVERIFIED',
    'The occurrence change could not be verified. Reload the calendar to check its current state.',
  )
const unavailable = (message: string) => new Failure(422, 'TASK_OCCURRENCE_UNAVAILABLE', message)
/**
 * Without a response, the change may or may not have been stored. That is reported like a failed
 * read-back, so the user reloads before trying again.
 */
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  rejected: () =>
    new Failure(400, 'TASK_REJECTED', 'The server rejected this occurrence change. Your edits are kept here.'),
}

/** Edits or removes one occurrence of a repeating task. */
export class TaskOccurrenceEditor {
  readonly #actions: CalendarActions
  readonly #tasks: CalendarTasks

  constructor(connection: JmapConnection, accountId: unknown) {
    // `saveOccurrence` calls `checkWritable` itself, so read-only access is no obstacle to
    // creating an editor just to open an occurrence.
    this.#actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
    this.#tasks = new CalendarTasks(connection, accountId)
  }

  async occurrenceEditor(selectionId: unknown, address: UncheckedTaskAddress): Promise<TaskEditorView> {
    const item = await this.#tasks.task(selectionId, address)
    if (!item.canEditOccurrence) throw unavailable('Open an editable task occurrence from the calendar.')
    const { list, state } = await this.#actions.snapshot(item.baseId)
    const [stored] = list
    // The listing and the stored series are read separately. Comparing the fingerprint makes sure
    // that both describe the same version before fields are taken from it.
    if (!stored || eventFingerprint(stored) !== item.revision) throw changed()
    const occurrence = findTaskOccurrence(
      await this.#actions.inSingleZone(stored, state),
      item,
      this.#actions.calendars.isStalwart,
    )
    if (!occurrence) throw changed()
    return {
      id: item.baseId,
      uid: item.uid,
      revision: item.revision,
      recurring: true,
      canEdit: true,
      occurrence: {
        selectionId: item.id,
        recurrenceId: String(item.recurrenceId),
        expectedDue: item.due,
        ...(!item.due && { expectedStart: item.start }),
        displayZone: String(address.timeZone),
      },
      fields: { ...editableTask(occurrence), hasOverrides: false },
    }
  }

  /** A repeated request finds what the first one did, even if the server has since given the occurrence another id. */
  async saveOccurrence(action: unknown): Promise<EventActionResult> {
    this.#actions.checkWritable()
    if (!isChange(action)) throw new Failure(400, 'INVALID_TASK', 'Choose an exact task occurrence before saving.')
    const { id, uid, kind, recurrenceId, selectionId, revision } = action
    const { isStalwart } = this.#actions.calendars
    const snapshot = await this.#actions.snapshot(id)
    const [stored] = snapshot.list
    if (stored?.uid !== uid || stored['@type'] !== 'Task') throw changed()
    await this.#actions.checkRights(stored)
    if (hasGuests(stored)) throw unavailable('Participant task updates need scheduling support.')
    // This holds for deletes too, and in both directions: the series may be all-day already, or
    // the request may ask for it.
    if (isStalwart && (stored.showWithoutTime === true || action.allDay === true))
      throw unavailable('This server does not preserve all-day task exceptions.')
    const before = overrideAt(stored, recurrenceId)
    // The first delete changed the fingerprint of the series, so a repeated one must be answered
    // before the revision is compared.
    if (kind === 'delete' && before?.excluded === true) return { id, unchanged: true }
    const series = await this.#actions.inSingleZone(stored, snapshot.state)
    const occurrence = findTaskOccurrence(series, { id: selectionId, recurrenceId }, isStalwart)
    if (!occurrence) throw changed()

    const fields = kind === 'delete' ? { excluded: true } : this.#changedFields(action, occurrence, series)
    const isSame = Object.keys(fields).length === 0
    // A repeated save finds its own exception and no difference. It ends here because its revision
    // is outdated by then. Without an exception, the request must first pass the revision and
    // listing checks below, so an outdated page is not told that nothing changed.
    if (isSame && before) return { id, unchanged: true }
    if (eventFingerprint(stored) !== revision) throw changed()
    await this.#checkListed(action)
    if (isSame) return { id, unchanged: true }
    if (!keepsReminders(action)) this.#actions.checkReminders(fields, occurrence)
    return this.#write(series, occurrence, fields, snapshot)
  }

  /** Returns the members of the occurrence that the request changes. */
  #changedFields(action: JsonObject, occurrence: JsonObject, series: JsonObject): JsonObject {
    const { isStalwart } = this.#actions.calendars
    // Reminders equal to those of the series count as inherited and are converted for use in an
    // occurrence. Different ones belong to this occurrence and are kept.
    const alerts = same(occurrence.alerts, series.alerts) ? occurrenceAlerts(series) : occurrence.alerts
    // Without the recurrence members, `taskFields` handles the occurrence as a single task. For a
    // series it would refuse a change of `done`.
    const single = { ...occurrence, alerts, recurrenceRule: null, recurrenceRules: null, recurrenceOverrides: null }
    const { useDefaultAlerts, ...others } = taskFields(action, single)
    const isKept = !isStalwart && useDefaultAlerts !== undefined
    // Occurrences are shown in the time zone of their series, so they are also stored in it. Otherwise a repeated
    // request would find a difference.
    const desired = inZoneOf(occurrence, { ...others, ...(isKept && { useDefaultAlerts }) })
    // Both sides are canonical, so a missing member equals its default: no `priority` and a
    // `priority` of 0 are no difference.
    const changedMembers = differences(
      taskCanonical(occurrence),
      taskCanonical({ ...occurrence, ...desired }),
      isStalwart,
    )
    if ('calendarIds' in changedMembers)
      throw new Failure(400, 'TASK_SERIES_FIELD', 'Calendar membership applies to the entire task series.')
    // The values come from `desired`, not from the canonical form, which is only for comparing. If
    // only the priority goes from 0 to 5, the result is `{ priority: 5 }`.
    const fields: JsonObject = Object.fromEntries(Object.entries(desired).filter(([name]) => name in changedMembers))
    // A new start in `fields` replaces the one added for reminders, because it is spread later.
    // `progressUpdated` is not compared by `taskCanonical`, so its time affects neither a repeated
    // request nor the check after writing.
    return {
      // Some servers drop an exception that changes only reminders, so the start is included.
      ...('alerts' in fields && { start: occurrence.start }),
      ...fields,
      ...('progress' in fields && { progressUpdated: utcNow() }),
    }
  }

  /** Throws unless the calendar still lists the occurrence as the page has shown it. */
  async #checkListed({
    selectionId,
    uid,
    expectedDue,
    expectedStart,
    recurrenceId,
    displayZone,
    id,
    revision,
  }: Change) {
    // The page's own time zone is used, because the expected times were shown in it.
    const expected = { uid, due: expectedDue, start: expectedStart, recurrenceId, timeZone: displayZone }
    const item = await this.#tasks.task(selectionId, expected)
    if (item.baseId !== id || item.revision !== revision || !item.canEditOccurrence) throw changed()
  }

  async #write(
    series: JsonObject,
    occurrence: JsonObject,
    fields: JsonObject,
    snapshot: Snapshot,
  ): Promise<EventActionResult> {
    const id = String(series.id)
    const { isStalwart } = this.#actions.calendars
    const patch = changeOfTaskOccurrence(series, occurrence, fields, isStalwart)
    const writeTarget = this.#actions.writeTarget(snapshot, { sendSchedulingMessages: false })
    await this.#actions.update(writeTarget, id, patch, WRITE_FAILURES)
    const { saved } = await this.#actions.readBack(id)
    // The expected series is built from the version before the write plus the patch. Comparing
    // canonical forms ignores members that the server sets, such as `updated` and `sequence`.
    const expected = taskCanonical({ ...series, ...patch })
    if (!saved || !this.#actions.holds(taskCanonical(saved), expected)) throw unverified()
    return { id }
  }
}
