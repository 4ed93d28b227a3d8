import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { TaskEditorView, TaskOccurrenceRef } from '../../../shared/calendar/tasks.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { type Check, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { hasGuests } from '../entries/series-guests.ts'
import { isLocalTime, utcNow } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { differences, eventFingerprint } from '../reading/event-changes.ts'
import { inZoneOf } from '../recurrence/series-exceptions.ts'
import { CalendarActions, eventChanged, type Snapshot } from '../writing/calendar-actions.ts'
import { type AskedTask, CalendarTasks } from './calendar-tasks.ts'
import { dateOfTask, exceptionOfTask } from './task-exceptions.ts'
import { editableTask, taskCanonical, taskFields } from './task-fields.ts'

const ALLOWED = [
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

interface Change extends TaskOccurrenceRef {
  kind: 'save' | 'delete'
  scope: 'occurrence'
  id: string
  uid: string
  revision: string
}

const isShort =
  (longest: number): Check<string> =>
  (value): value is string =>
    typeof value === 'string' && value.length <= longest

const isChangeOf = record<Change>({
  kind: oneOf('save', 'delete'),
  scope: oneOf('occurrence'),
  id: isCalendarId,
  uid: isCalendarId,
  revision: isRevision,
  selectionId: isCalendarId,
  recurrenceId: isLocalTime,
  expectedDue: isShort(40),
  expectedStart: optional(isShort(40)),
  displayZone: isShort(100),
})

function isChange(action: unknown): action is Change & JsonObject {
  return (
    isChangeOf(action) &&
    action.selectionId !== action.id &&
    Object.keys(action).every((name) => ALLOWED.includes(name))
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
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  rejected: () =>
    new Failure(400, 'TASK_REJECTED', 'The server rejected this occurrence change. Your edits are kept here.'),
}

/** Edits or removes one date of a repeating task and leaves the series as it is. */
export class TaskOccurrenceEditor {
  readonly #actions: CalendarActions
  readonly #tasks: CalendarTasks

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId, { looking: true })
    this.#tasks = new CalendarTasks(connection, accountId)
  }

  async occurrenceEditor(selectionId: unknown, asked: AskedTask): Promise<TaskEditorView> {
    const item = await this.#tasks.task(selectionId, asked)
    if (!item.canEditOccurrence) throw unavailable('Open an editable task occurrence from the calendar.')
    const { list, state } = await this.#actions.snapshot(item.baseId)
    const [stored] = list
    if (!stored || eventFingerprint(stored) !== item.revision) throw changed()
    const date = dateOfTask(await this.#actions.inSingleZone(stored, state), item, this.#actions.calendars.isStalwart)
    if (!date) throw changed()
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
        displayZone: String(asked.timeZone),
      },
      fields: { ...editableTask(date), hasOverrides: false },
    }
  }

  /** A repeated request finds what it did before, even when the server lists the date under a new id since then. */
  async saveOccurrence(action: unknown): Promise<EventActionResult> {
    this.#actions.permitWriting()
    if (!isChange(action)) throw new Failure(400, 'INVALID_TASK', 'Choose an exact task occurrence before saving.')
    const { id, uid, kind, recurrenceId, selectionId, revision } = action
    const { isStalwart } = this.#actions.calendars
    const snapshot = await this.#actions.snapshot(id)
    const [stored] = snapshot.list
    if (stored?.uid !== uid || stored['@type'] !== 'Task') throw changed()
    await this.#actions.rights(stored)
    if (hasGuests(stored)) throw unavailable('Participant task updates need scheduling support.')
    if (isStalwart && (stored.showWithoutTime === true || action.allDay === true))
      throw unavailable('This server does not preserve all-day task exceptions.')
    const before = overrideAt(stored, recurrenceId)
    if (kind === 'delete' && before?.excluded === true) return { id, unchanged: true }
    const series = await this.#actions.inSingleZone(stored, snapshot.state)
    const date = dateOfTask(series, { id: selectionId, recurrenceId }, isStalwart)
    if (!date) throw changed()

    const fields = kind === 'delete' ? { excluded: true } : this.#fields(action, date)
    const isSame = Object.keys(fields).length === 0
    if (isSame && before) return { id, unchanged: true }
    if (eventFingerprint(stored) !== revision) throw changed()
    await this.#confirm(action)
    if (isSame) return { id, unchanged: true }
    this.#actions.permitReminders(fields, date)
    return this.#write(series, date, fields, snapshot)
  }

  /** What the save changes of the date. */
  #fields(action: JsonObject, date: JsonObject): JsonObject {
    const { isStalwart } = this.#actions.calendars
    const single = { ...date, recurrenceRule: null, recurrenceRules: null, recurrenceOverrides: null }
    const { useDefaultAlerts, ...others } = taskFields(action, single)
    const isKept = !isStalwart && useDefaultAlerts !== undefined
    // A date is shown on the clock of its series, so it is kept there too: else a repeated request would find another one.
    const desired = inZoneOf(date, { ...others, ...(isKept && { useDefaultAlerts }) })
    const altered = differences(taskCanonical(date), taskCanonical({ ...date, ...desired }), isStalwart)
    if ('calendarIds' in altered)
      throw new Failure(400, 'TASK_SERIES_FIELD', 'Calendar membership applies to the entire task series.')
    const fields: JsonObject = Object.fromEntries(Object.entries(desired).filter(([name]) => name in altered))
    return {
      // Some servers drop an exception that changes reminders alone; with its start it stays, and does not move.
      ...('alerts' in fields && { start: date.start }),
      ...fields,
      ...('progress' in fields && { progressUpdated: utcNow() }),
    }
  }

  /** The calendar still lists the date as the page has shown it. */
  async #confirm({ selectionId, uid, expectedDue, expectedStart, recurrenceId, displayZone, id, revision }: Change) {
    const shown = { uid, due: expectedDue, start: expectedStart, recurrenceId, timeZone: displayZone }
    const item = await this.#tasks.task(selectionId, shown)
    if (item.baseId !== id || item.revision !== revision || !item.canEditOccurrence) throw changed()
  }

  async #write(
    series: JsonObject,
    date: JsonObject,
    fields: JsonObject,
    snapshot: Snapshot,
  ): Promise<EventActionResult> {
    const id = String(series.id)
    const { isStalwart } = this.#actions.calendars
    const patch = exceptionOfTask(series, date, fields, isStalwart)
    const written = this.#actions.written(snapshot, { sendSchedulingMessages: false })
    await this.#actions.update(written, id, patch, WRITE_FAILURES)
    const { saved } = await this.#actions.readBack(id)
    const expected = taskCanonical({ ...series, ...patch })
    if (!saved || !this.#actions.holds(taskCanonical(saved), expected)) throw unverified()
    return { id }
  }
}
