/*
 * Shows one task, or one occurrence of a series, and changes its status on the mail server. The
 * view is built from two parallel reads, the selected entry with its stored task and the ids
 * listed near its date, and both have to fit the address in the request. Completing starts with
 * the same view, then takes a fresh snapshot of the stored task and compares fingerprints, so a
 * change between the two reads stops the write. The patch is then written and read back, except
 * for an all-day occurrence on Stalwart, which is handed to completeAllDayOccurrence.
 */
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import type { TaskStatusAction, TaskView } from '../../../shared/calendar/tasks.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { type Check, isAnything, isBoolean, optional, record } from '../../../shared/lib/record.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { isIdList } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { isSeries, taskSummary } from '../entries/calendar-records.ts'
import { hasGuests } from '../entries/series-guests.ts'
import { formatLocalTime, isLocalTime, isZone, localTime, utcNow } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { CalendarActions, memberIds } from '../writing/calendar-actions.ts'
import { completeAllDayOccurrence, isAllDayOccurrenceCompleted } from './complete-all-day-occurrence.ts'
import { changeOfTaskOccurrence, findTaskOccurrence } from './task-exceptions.ts'
import { editableTask, progressOf, statusMembers, TAKES_NO_TIME, taskCanonical } from './task-fields.ts'

const MAX_OCCURRENCES = 100

/** The `TaskAddress` of a request, before validation. */
export type UncheckedTaskAddress = { [Field in 'uid' | 'due' | 'start' | 'recurrenceId' | 'timeZone']?: unknown }

/**
 * Limits only the type and length. Whether the text is a local time is decided in task, after it
 * has chosen between due and start.
 */
const isTime: Check<string> = (value): value is string => typeof value === 'string' && value.length <= 40
const isAddress = record<{ uid: string; due: string; start?: string; timeZone: string }>({
  uid: isCalendarId,
  due: isTime,
  start: optional(isTime),
  timeZone: (value): value is string => typeof value === 'string' && value.length <= 100,
})

/**
 * Checks only what a status change needs. The address in the same request is validated by task,
 * and scope stays unchecked here because complete compares it with the one value it accepts.
 */
const isStatus = record<
  Pick<TaskStatusAction, 'id' | 'uid' | 'selectionId' | 'revision' | 'done'> & { scope: unknown }
>({
  id: isCalendarId,
  uid: isCalendarId,
  selectionId: isCalendarId,
  revision: isRevision,
  done: isBoolean,
  scope: isAnything,
})

const invalid = (message: string) => new Failure(400, 'INVALID_TASK', message)
const changed = () =>
  new Failure(409, 'TASK_CHANGED', 'This task changed elsewhere. Reload it before changing its status.')
const notSaved = () =>
  new Failure(409, 'TASK_UNVERIFIED', 'The task status could not be saved. Reload it to check the current status.')
const unverified = () =>
  new Failure(409, 'TASK_UNVERIFIED', 'The task status could not be verified. Reload it before trying again.')
/**
 * A lost answer and a rejection get the same message, since in both cases the user has to reload
 * to learn the current status.
 */
const WRITE_FAILURES: WriteFailures = { changed, noResponse: notSaved, rejected: notSaved }

/** Reads the tasks that a calendar shows, including single occurrences, and completes them. */
export class CalendarTasks {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  }

  async task(selectionId: unknown, address: UncheckedTaskAddress): Promise<TaskView> {
    if (!isCalendarId(selectionId) || !isAddress(address)) throw invalid('Choose a task to view.')
    if (!isZone(address.timeZone)) throw invalid('Choose a valid time zone.')
    // The recurrenceId has not been validated and is still unknown here. The comparison with the
    // returned item below decides whether it fits.
    const { uid, due, start, timeZone, recurrenceId } = address as UncheckedTaskAddress & typeof address
    const anchor = due || start
    if (!isLocalTime(anchor)) throw changed()
    // The query covers two days on either side of the anchor. For a task due on 10 March at 10:00
    // it runs from 8 March 10:00 to 12 March 10:00.
    const [{ row: item, base: stored }, occurrences] = await Promise.all([
      this.#actions.readSelected(selectionId, { uid, recurrenceId }, timeZone),
      this.#actions.calendars.call('CalendarEvent/query', {
        filter: {
          uid,
          after: formatLocalTime(localTime(anchor).subtract({ days: 2 })),
          before: formatLocalTime(localTime(anchor).add({ days: 2 })),
        },
        timeZone,
        expandRecurrences: true,
        limit: MAX_OCCURRENCES,
      }),
    ])
    // The item has to be the very one the page showed. With a due time, that time and the
    // recurrenceId must match; the start is compared only if there is no due time.
    const isExpected =
      item?.['@type'] === 'Task' &&
      item.uid === uid &&
      (item.due ?? '') === due &&
      (item.recurrenceId ?? '') === (recurrenceId ?? '') &&
      (due || item.start === start)
    if (!item || !isExpected || !isIdList(occurrences.ids)) throw changed()
    if (stored?.uid !== uid || stored['@type'] !== 'Task') throw changed()
    // Some servers return a series like one of its occurrences, but list only the ids of occurrences. Reminders refer
    // to a task that does not repeat by the id of the stored task.
    if (!occurrences.ids.includes(String(item.id)) && (item.id !== stored.id || isSeries(stored))) throw changed()
    return this.#view(item, stored)
  }

  /**
   * Times and progress come from the item, but baseId and revision from the stored task, because
   * complete compares them with a snapshot of that stored task.
   */
  async #view(item: JsonObject, stored: JsonObject): Promise<TaskView> {
    const summary = taskSummary(item)
    const { recurring, recurrenceId } = summary
    const isShared = hasGuests(stored)
    // The flag must be exactly false, so an item without it counts as unverified. An item with the
    // id of the stored task is the series itself and can't be completed as an occurrence.
    const isVerifiedOccurrence =
      item.taskRecurrenceUnverified === false && recurrenceId !== null && item.id !== stored.id
    const isWritable = await this.#actions.mayChange(stored, isShared)
    const { description, descriptionContentType, descriptionTruncated } = editableTask(item)
    const canComplete = isWritable && (!recurring || isVerifiedOccurrence)
    return {
      ...summary,
      baseId: String(stored.id),
      revision: eventFingerprint(stored),
      canComplete,
      canEditOccurrence: recurring && canComplete && !isShared && !this.#losesAllDayException(stored, item),
      canEditSeries: isWritable && isSeries(stored),
      ...{ description, descriptionContentType, descriptionTruncated },
    }
  }

  /** Whether the mail server cannot store the exception for an occurrence, because it is all-day. */
  #losesAllDayException(...tasks: { showWithoutTime?: unknown }[]): boolean {
    // One all-day task among those given is enough, so a series counts even if the selected
    // occurrence has a time, and the other way round.
    return this.#actions.calendars.isStalwart && tasks.some(({ showWithoutTime }) => showWithoutTime === true)
  }

  /** Marks a task or one occurrence as done or not done. A repeated request changes nothing. */
  async complete(action: unknown): Promise<EventActionResult> {
    this.#actions.checkWritable()
    if (!isObject(action) || !isStatus(action)) throw invalid('Reload the task before changing its status.')
    const { id, uid, selectionId, revision, done, scope } = action
    // A day completed earlier was excluded from its series, so task may no longer find it. Before
    // the error is passed on, the separate task of that day is looked up. This is done only for
    // requests to complete, since it answers just whether the day is completed.
    const view = await this.task(selectionId, action).catch(async (error: unknown) => {
      const isDone =
        done &&
        scope === 'occurrence' &&
        (await isAllDayOccurrenceCompleted(this.#actions, id, (action as UncheckedTaskAddress).recurrenceId, changed))
      if (isDone) return undefined
      throw error
    })
    if (!view) return { id, unchanged: true }
    // The selectionId may be that of an occurrence, while id has to name the stored task behind
    // it. Otherwise the patch would go to a different task than the one viewed.
    if (view.baseId !== id) throw changed()
    const snapshot = await this.#actions.snapshot(id)
    const [stored] = snapshot.list
    // Ties the view to this snapshot. Without it, the rights, the occurrence and the patch could
    // be based on different states of the task.
    if (stored?.uid !== uid || eventFingerprint(stored) !== view.revision) throw changed()
    await this.#actions.checkRights(stored, memberIds(stored), hasGuests(stored))
    const isRepeating = isSeries(stored)
    if (isRepeating && !(view.canComplete && scope === 'occurrence'))
      throw new Failure(422, 'RECURRING_TASK', 'Reload an exact occurrence before changing this repeating task.')

    // Checked before the revision, since a repeated request finds its own change.
    if (view.progress === progressOf(done)) return { id, unchanged: true }
    if (view.revision !== revision) throw changed()
    const { isStalwart } = this.#actions.calendars
    const series = isRepeating ? await this.#actions.inSingleZone(stored, snapshot.state) : stored
    // The result is false for a task that does not repeat, and undefined if no single occurrence
    // was found. The next line therefore tests for undefined and not for any falsy value.
    const occurrence = isRepeating && findTaskOccurrence(series, view, isStalwart)
    if (occurrence === undefined) throw changed()
    if (occurrence && this.#losesAllDayException(stored, view)) {
      await completeAllDayOccurrence(this.#actions, series, occurrence, snapshot, WRITE_FAILURES)
      return { id }
    }
    const status = statusMembers(done)
    const occurrenceStatus = { ...status, progressUpdated: utcNow() }
    // For an occurrence, the patch holds the whole map of overrides with one entry replaced, so
    // the other exceptions survive the write. For a task that does not repeat, it sets the status
    // on the task itself.
    const patch = occurrence
      ? changeOfTaskOccurrence(series, occurrence, occurrenceStatus, isStalwart)
      : { ...status, ...TAKES_NO_TIME }
    const writeTarget = this.#actions.writeTarget(snapshot, { sendSchedulingMessages: false })
    await this.#actions.update(writeTarget, id, patch, WRITE_FAILURES)

    const { saved } = await this.#actions.readBack(id)
    // Of a task that does not repeat, only the status is checked, since others may have changed the rest.
    const expected = occurrence ? taskCanonical({ ...stored, ...patch }) : patch
    // An accepted write is not taken as proof. The status counts as saved only if the task read
    // back has the same UID and holds the expected members.
    if (saved?.uid !== uid || !this.#actions.holds(taskCanonical(saved), expected)) throw unverified()
    return { id }
  }
}
