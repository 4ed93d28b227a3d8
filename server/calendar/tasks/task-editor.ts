/*
 * Loads a whole task or series for the editor, and creates, changes or deletes it. Saving
 * validates the request, reads a snapshot of the stored task and picks one of the three operations
 * from what it finds. Changes and deletions compare the fingerprint of that snapshot with the
 * revision the page had loaded, and write against the same snapshot. Afterwards the task is read
 * back, and a result that does not match is reported as unverified. A request without an id is
 * looked up by its UID, so sending a creation twice does not add a second task.
 */
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { type Check, isAnything, oneOf, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { destroyObject, type WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { hasGuests } from '../entries/series-guests.ts'
import { isCalendarId, isNewUid } from '../reading/calendars.ts'
import { differences, eventFingerprint } from '../reading/event-changes.ts'
import { reducedSource } from '../reading/task-source.ts'
import { CalendarActions, memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { eventChanged, isUidRejected } from '../writing/event-failures.ts'
import { withDueTimes } from './task-exceptions.ts'
import { editableTask, statusMembers, TAKES_NO_TIME, taskCanonical, taskFields } from './task-fields.ts'
import { tasksChanged } from './task-list.ts'
import { keepsReminders } from './task-reminders.ts'

/**
 * A request with any other member is refused as a whole, so a misspelled or unsupported field
 * can't be dropped silently.
 */
const ALLOWED_MEMBERS = [
  'kind',
  'id',
  'uid',
  'revision',
  'title',
  'due',
  'timeZone',
  'allDay',
  'done',
  'priority',
  'calendarIds',
  'description',
  'labels',
  'reminder',
  'start',
  'repeat',
  'clearOverrides',
  'scope',
]

interface Change {
  kind: 'save' | 'delete'
  id?: string
  uid: string
  /**
   * Stays unknown because a new task has no revision. It is checked in isChange once there is an
   * id.
   */
  revision: unknown
  scope?: 'series'
}

const isChangeOf = record<Change>({
  kind: oneOf('save', 'delete'),
  id: optional(isCalendarId),
  uid: isCalendarId,
  revision: isAnything,
  scope: optional(oneOf('series')) as Check<'series' | undefined>,
})

/**
 * Without an id, only saving under a new UID is allowed. With an id, both kinds need a valid
 * revision, so nothing can be deleted without naming the state that was seen.
 */
function isChange(action: unknown): action is Change & JsonObject {
  if (!isChangeOf(action) || !Object.keys(action).every((name) => ALLOWED_MEMBERS.includes(name))) return false
  const { id, kind, uid, revision } = action
  return id === undefined ? kind === 'save' && isNewUid(uid) : isRevision(revision)
}

const unverified = () =>
  new Failure(
    409,
    'TASK_UNVERIFIED',
    'The task change could not be verified. Reload to check its status before trying again.',
  )
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  // A rejected UID is reported as unverified, so the user is told to reload. Advice to check the
  // settings would not help there.
  rejected: (error) =>
    isUidRejected(error)
      ? unverified()
      : new Failure(
          400,
          'TASK_REJECTED',
          'The server rejected this task change. Check its settings and calendar permissions. Your edits are kept here.',
        ),
}

/** Participants are not notified about tasks, so the details of a shared one can't be changed. */
const SHARED_REASON =
  'This task has participants. Shared task scheduling is not available in this editor yet. You can complete or delete it in your own calendar.'

/**
 * A baseEventId equal to the task's own id does not make it an occurrence. With id a and base a it
 * is the whole task; with id a1 and base a it is an occurrence.
 */
const isOccurrence = ({ id, baseEventId, recurrenceId }: JsonObject) =>
  Boolean(recurrenceId || (baseEventId && baseEventId !== id))

/** Edits a whole task or the series of a repeating one. */
export class TaskEditor {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  }

  /** `requestedId` is empty for a task that was just created, since the page only knows its UID. */
  async taskEditor(requestedId: unknown, uid: unknown): Promise<TaskEditorView> {
    const isNew = requestedId === '' && isNewUid(uid)
    const id = isNew ? await this.#actions.idOf(uid, tasksChanged) : requestedId
    if (id === undefined) throw new Failure(404, 'TASK_MISSING', 'This task is not in the calendar yet. Save it again.')
    if (!isCalendarId(id) || !isCalendarId(uid)) throw new Failure(400, 'INVALID_TASK', 'Choose a task.')
    const { list } = await this.#actions.snapshot(id)
    const task = list.find((each) => each.id === id)
    if (!task) throw new Failure(404, 'TASK_GONE', 'This task is no longer available. Refresh the calendar.')
    if (task['@type'] !== 'Task' || task.uid !== uid) throw tasksChanged()
    const readOnlyReason = await this.#readOnlyReason(task)
    const isShared = hasGuests(task)
    return {
      id,
      uid,
      recurring: isSeries(task),
      revision: eventFingerprint(task),
      canEdit: readOnlyReason === '',
      reason: readOnlyReason || (isShared ? SHARED_REASON : ''),
      ...(isShared && { isShared }),
      fields: editableTask(task),
    }
  }

  async #readOnlyReason(task: JsonObject): Promise<string> {
    if (isOccurrence(task)) return 'Open the original task to edit its series.'
    return (await this.#actions.mayChange(task, hasGuests(task))) ? '' : 'This task is read-only for this connection.'
  }

  /** Creates, changes or deletes a task or a whole series. A repeated request finds what the first one did. */
  async saveTask(action: unknown): Promise<EventActionResult> {
    this.#actions.checkWritable()
    if (!isChange(action)) throw new Failure(400, 'INVALID_TASK', 'Reload the task before changing it.')
    const isNew = action.id === undefined
    // Called only for its checks, and the result is discarded. Invalid fields of a new task are
    // refused before anything is read from the server.
    if (isNew) this.#desired(action, {})
    const id = action.id ?? (await this.#actions.idOf(action.uid, tasksChanged))
    const snapshot = await this.#actions.snapshot(...(id === undefined ? [] : [id]))
    const stored = snapshot.list.find((task) => task.id === id)
    // A missing task means something different for each request: a new one is created, a save has
    // lost its target, and a deletion has nothing left to do.
    if (!stored) {
      if (isNew) return this.#create(action)
      if (action.kind === 'save') throw tasksChanged()
      return { id: action.id!, unchanged: true }
    }
    if (stored.uid !== action.uid || stored['@type'] !== 'Task') throw tasksChanged()
    if (isOccurrence(stored)) throw notEditable()
    // A request without an id is exempt. If it finds a series, that may be the one its first
    // attempt created, and the comparison in #change decides.
    if (!isNew && isSeries(stored) && action.scope !== 'series')
      throw wrongScope('Choose the entire task series before saving or deleting it.')
    return action.kind === 'delete' ? this.#delete(action, stored, snapshot) : this.#change(action, stored, snapshot)
  }

  #desired(action: JsonObject, stored: JsonObject): JsonObject {
    const { calendars } = this.#actions
    const fields = taskFields(action, stored, { needsStart: calendars.isStalwart })
    if (!calendars.isStalwart) return fields
    // On Stalwart this member is left out completely, so it is neither written nor expected when
    // the task is read back.
    const { useDefaultAlerts: _, ...kept } = fields
    return kept
  }

  async #create(action: Change & JsonObject): Promise<EventActionResult> {
    const desired = this.#desired(action, {})
    await this.#actions.checkRights(undefined, memberIds(desired))
    // A new task has nothing to clear, so empty members are not sent. The read-back still compares
    // with the full set, where taskCanonical treats a value such as null alerts like a missing
    // one.
    const filled = Object.entries(desired).filter(([, value]) => value !== null && value !== '')
    const task = { '@type': 'Task', uid: action.uid, ...TAKES_NO_TIME, ...Object.fromEntries(filled) }
    const { id } = await this.#actions.create(task, { sendSchedulingMessages: false }, WRITE_FAILURES)
    return this.#verify(id, action.uid, desired)
  }

  async #change(action: Change & JsonObject, stored: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const { calendars } = this.#actions
    const id = String(stored.id)
    const desired = this.#desired(action, stored)
    const isShared = hasGuests(stored)
    await this.#actions.checkRights(stored, memberIds(desired), isShared)
    const merged = { ...stored, ...desired }
    // Compares the canonical forms, so a default value is no change. If the stored task has no
    // priority and the editor sends 0, priority stays out of the patch.
    const changedMembers = differences(taskCanonical(stored), taskCanonical(merged), calendars.isStalwart)
    const patch = Object.fromEntries(Object.entries(desired).filter(([name]) => name in changedMembers))
    // Comes before the revision check, because a repeated save carries the old revision but finds
    // its own values already stored.
    if (Object.keys(patch).length === 0) return { id, unchanged: true }
    // For a task with participants, only the members of its status may differ. statusMembers is
    // used here for its names, not its values.
    if (isShared && !Object.keys(patch).every((name) => name in statusMembers(false))) throw notEditable()
    // A creation that gets this far has found a task with its UID but other content. It has no
    // revision to compare, so it must not overwrite that task.
    if (action.id === undefined || action.revision !== eventFingerprint(stored)) throw tasksChanged()
    if (!keepsReminders(action)) this.#actions.checkReminders(patch, stored)

    const withExceptions = await this.#actions.withExceptions(stored, { ...patch, ...TAKES_NO_TIME }, snapshot)
    // Exceptions on Stalwart have their own due times. If the series moves from 10:00 to 11:00, an
    // exception still due at 10:00 moves along, while one set to 14:00 stays.
    const change = calendars.isStalwart ? withDueTimes(stored, withExceptions) : withExceptions
    const expected: JsonObject = { ...stored, ...change }
    const iCalendar = reducedSource(stored)
    // The rule in the file form has to be removed, or the server would continue to use it.
    const { recurrenceRule = null, recurrenceOverrides = null } = expected
    // With a reduced file form, the rule and the exceptions are sent even if they did not change,
    // with null for those the task does not have.
    const update = iCalendar ? { ...change, iCalendar, recurrenceRule, recurrenceOverrides } : change
    await this.#actions.update(this.#writeTarget(snapshot), id, update, WRITE_FAILURES)
    return this.#verify(id, action.uid, expected)
  }

  async #delete(action: Change, stored: JsonObject, snapshot: Snapshot): Promise<EventActionResult> {
    const id = String(stored.id)
    await this.#actions.checkRights(stored, memberIds(stored), hasGuests(stored))
    if (action.revision !== eventFingerprint(stored)) throw tasksChanged()
    await destroyObject(this.#actions.calendars.connection, this.#writeTarget(snapshot), id, WRITE_FAILURES)
    // The deletion counts only once the id can no longer be read.
    const { saved } = await this.#actions.readBack(id, unverified)
    if (saved) throw unverified()
    return { id }
  }

  #writeTarget(snapshot: Snapshot) {
    return this.#actions.writeTarget(snapshot, { sendSchedulingMessages: false })
  }

  /**
   * Compares canonical forms, so members that the server adds or fills with defaults do not make a
   * correct write look failed.
   */
  async #verify(id: string, uid: string, expected: JsonObject): Promise<EventActionResult> {
    const { saved } = await this.#actions.readBack(id, unverified)
    if (saved?.uid !== uid || saved['@type'] !== 'Task') throw unverified()
    if (!this.#actions.holds(taskCanonical(saved), taskCanonical(expected))) throw unverified()
    return { id }
  }
}

/**
 * Uses wrongScope before its declaration. That works because the function runs only when a request
 * is handled, after the whole module has loaded.
 */
const notEditable = () =>
  wrongScope('Open the original task. Participant scheduling is not available in this editor yet.')
const wrongScope = (message: string) => new Failure(422, 'TASK_SCOPE', message)
