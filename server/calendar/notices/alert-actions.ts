/*
 * Dismisses and snoozes reminders by rewriting the alerts stored in a calendar event. Reading the
 * options yields a revision, which the caller sends back with the action. Saving then reads the
 * event again, compares the revision, computes a plan, writes it and reads the event back to
 * confirm it. The plan stays with the journaled operation, so that a retry under the same
 * operation id can tell whether an earlier write has succeeded.
 */
import {
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import type { AlertActionResult, AlertOptions } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type Check, exactRecord, isAnything, oneOf, optional } from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { type Operation, OperationJournal } from '../../jmap/operation-journal.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { withoutReplies } from '../entries/series-guests.ts'
import { calendarContentFingerprint, eventFingerprint } from '../reading/event-changes.ts'
import { isReply, occurrenceAt } from '../recurrence/series-occurrences.ts'
import { memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { eventChanged } from '../writing/event-failures.ts'
import { type AlertInspection, CalendarNoticeDetail, type NoticeRequest, summaryOf } from './notice-detail.ts'
import { SNOOZED_PREFIX, snoozedAlertIds } from './snoozed-occurrence.ts'

const MAX_OPERATIONS = 50
const MAX_SNOOZE_MINUTES = 24 * 60

/**
 * `revision` comes from the options that the user saw. `operationId` has to stay the same on a
 * retry, and becomes part of the id of a snoozed reminder.
 */
interface Action extends NoticeRequest {
  timeZone?: string
  revision: string
  operationId: string
  kind: 'dismiss' | 'snooze'
  minutes: unknown
}

/**
 * Checks the shape first. The ids that must not be empty and the minutes, whose range depends on
 * `kind`, are left to isAction.
 */
const isActionOf = exactRecord<Action>({
  id: isAnything,
  uid: isAnything,
  recurrenceId: isAnything,
  alertId: isAnything,
  timeZone: optional((value): value is string => typeof value === 'string') as Check<string | undefined>,
  revision: isRevision,
  operationId: isUuid,
  kind: oneOf('dismiss', 'snooze'),
  minutes: isAnything,
})

function isAction(value: unknown): value is Action {
  if (
    !isActionOf(value) ||
    !isNonEmptyString(value.id) ||
    !isNonEmptyString(value.uid) ||
    !isNonEmptyString(value.alertId)
  )
    return false
  const { kind, minutes } = value
  // Snoozing takes 1 to 1440 whole minutes. Dismissing takes none, so a number there makes the
  // action invalid.
  return kind === 'snooze' ? isWholeNumber(minutes, 1, MAX_SNOOZE_MINUTES) : minutes === undefined || minutes === null
}

/** The change that an attempt has computed. Later attempts compute it again, since guests may have responded. */
interface Plan {
  /** When the action was first requested. */
  time: number
  /**
   * Holds either the new `alerts` of the event or its complete `recurrenceOverrides`.
   */
  patch: JsonObject
  snoozeId: string | null
  /** The fingerprint of the event after the change. */
  expected: string
}

const changed = () =>
  new Failure(409, 'ALERT_CHANGED', 'This reminder changed elsewhere. Reload it before dismissing or snoozing.')
/**
 * Unlike the error above, this one leaves open whether the write took effect, so repeating the
 * same action is the way to find out.
 */
const unverified = () =>
  new Failure(
    409,
    'ALERT_UNVERIFIED',
    'The reminder change could not be confirmed. Retry the same action to check its result.',
  )
const WRITE_FAILURES: WriteFailures = {
  changed: eventChanged,
  noResponse: unverified,
  rejected: () =>
    new Failure(
      403,
      'ALERT_REJECTED',
      'The server rejected this reminder change. Reload it to check your permissions.',
    ),
}
/** Stored per sign-in, since each request creates a new service. */
const journalOf = perSignIn(
  () =>
    new OperationJournal<Plan, AlertActionResult>({
      maxOperations: MAX_OPERATIONS,
      full: () => new Failure(429, 'ALERT_LIMIT', 'Wait before making more reminder changes.'),
      contentChanged: changed,
      isFinal: () => false,
    }),
)
/** Errors after which the outcome of a change is known. */
const KNOWN_OUTCOMES = ['ALERT_CHANGED', 'ALERT_PERMISSION', 'ALERT_REJECTED', 'EVENT_CHANGED']

interface InspectedAlert extends AlertInspection {
  /** `base` in the form that a write needs. */
  snapshot: Snapshot
}

/** Dismisses and snoozes reminders on all devices of the user. */
export class CalendarAlertActions {
  readonly #detail: CalendarNoticeDetail

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#detail = new CalendarNoticeDetail(connection, accountId)
  }

  async options(request: NoticeRequest, zone: string): Promise<AlertOptions> {
    const inspected = await this.#inspect(request, zone)
    const { active, event } = inspected
    return {
      active,
      canChange: active && this.#detail.actions.isWritable && this.#isPermitted(inspected),
      revision: this.#revisionOf(inspected),
      title: summaryOf(event).item.title,
    }
  }

  /** Performs each action only once, even if the request is repeated. */
  async save(action: unknown): Promise<AlertActionResult> {
    this.#detail.actions.checkWritable()
    if (!isAction(action))
      throw new Failure(400, 'INVALID_ALERT_ACTION', 'Choose a reminder action and reload its current state.')
    const { accountId, connection } = this.#detail.actions.calendars
    // The account belongs to the content of the operation, since the journal is kept per sign-in
    // and not per account.
    return journalOf(connection.session).run(action.operationId, [accountId, action], async (operation) => {
      try {
        return await this.#attempt(action, operation)
      } catch (error) {
        // Once there is a plan, a write may have reached the server, so an error such as a failed
        // read doesn't tell the outcome and is reported as unverified. Without a plan, errors pass
        // unchanged.
        const isKnown = error instanceof Failure && (error.status === 401 || KNOWN_OUTCOMES.includes(error.code))
        throw operation.plan && !isKnown ? unverified() : error
      }
    })
  }

  async #attempt(action: Action, operation: Operation<Plan>): Promise<AlertActionResult> {
    const { actions } = this.#detail
    const { isStalwart } = actions.calendars
    const inspected = await this.#inspect(action, action.timeZone || 'UTC')
    const { base, snapshot } = inspected
    const id = String(base.id)
    if (!this.#isPermitted(inspected))
      throw new Failure(403, 'ALERT_PERMISSION', 'This calendar does not allow changing your reminders.')
    const { kind } = action
    const isDone = (event: JsonObject, { expected }: Plan) => contentFingerprint(event, isStalwart) === expected
    // This has to come before the revision check: a write that succeeded has changed the revision,
    // so a retry with the old one would be refused although its change is stored.
    if (operation.plan && isDone(base, operation.plan))
      return { id, kind, snoozeId: operation.plan.snoozeId, unchanged: true }
    if (this.#revisionOf(inspected) !== action.revision || !inspected.active) throw changed()

    const exceptions = await actions.withExceptions(base, {}, snapshot)
    // A retry keeps the time of the first attempt. A reminder snoozed at 10:00 for 10 minutes and
    // retried at 10:03 still returns at 10:10.
    const plan = alertChange(inspected, exceptions, action, isStalwart, operation.plan?.time)
    // Set before the write, since a lost response would otherwise leave nothing to compare the
    // event with.
    operation.plan = plan
    await actions.update(
      actions.writeTarget(snapshot, { sendSchedulingMessages: false }),
      id,
      plan.patch,
      WRITE_FAILURES,
    )
    // An accepted write is not enough: the stored event must have the expected fingerprint.
    const { saved } = await actions.readBack(id)
    if (!saved || saved.uid !== base.uid || !isDone(saved, plan)) throw unverified()
    return { id, kind, snoozeId: plan.snoozeId }
  }

  async #inspect(request: NoticeRequest, zone: string): Promise<InspectedAlert> {
    const { actions } = this.#detail
    const inspection = await this.#detail.inspect(request, zone)
    const { id, uid } = inspection.notice
    const snapshot = await actions.snapshot(id)
    const [base] = snapshot.list
    // The notice and the snapshot are read separately. Comparing their states ensures that the
    // alerts of one fit the event of the other.
    const isSame = await actions.calendars.areSame([id], inspection.state, snapshot.state)
    if (base?.uid !== uid || !isSame) throw changed()
    return { ...inspection, base, snapshot }
  }

  /**
   * Includes the calendars, so a change to them also invalidates the options, while a guest's
   * response does not.
   */
  #revisionOf({ base, calendars }: AlertInspection): string {
    return eventFingerprint([contentFingerprint(base, this.#detail.actions.calendars.isStalwart), calendars])
  }

  #isPermitted({ base, calendars }: AlertInspection): boolean {
    // An event may be in several calendars, and all of them have to allow the change.
    const isAllowed = (id: string) => {
      const rights = trueKeys(calendars.find((calendar) => calendar.id === id)?.myRights)
      return rights.includes('mayReadItems') && (rights.includes('mayUpdatePrivate') || rights.includes('mayWriteAll'))
    }
    return this.#detail.actions.hasOwnReminders && memberIds(base).every(isAllowed)
  }
}

/** Changes with everything in an event, except with the responses of guests. */
const contentFingerprint = (event: JsonObject, isStalwart: boolean) =>
  calendarContentFingerprint(withoutReplies(event), isStalwart)

/**
 * Computes the change that dismisses or snoozes a reminder: it is marked as acknowledged, and snoozing adds another
 * reminder. `exceptions` has to be written with every change to the series.
 */
function alertChange(
  { base, notice, alerts }: Pick<AlertInspection, 'base' | 'notice' | 'alerts'>,
  exceptions: JsonObject,
  { kind, operationId, minutes }: Pick<Action, 'kind' | 'operationId' | 'minutes'>,
  isStalwart: boolean,
  time = Date.now(),
): Plan {
  const { alertId, recurrenceId } = notice
  const series: JsonObject = { ...base, ...exceptions }
  const patch = overrideAt(series, recurrenceId)
  // Dismissing a reminder does not turn an occurrence into an exception.
  const isOfException =
    recurrenceId !== null && patch !== undefined && (changesAlert(patch, alertId) || (isStalwart && isReply(patch)))
  // An exception that changes this reminder has alerts of its own, so these are edited. Otherwise
  // the change goes to the series.
  const source = isOfException ? occurrenceAt(series, recurrenceId, patch, isStalwart) : series
  const storedAlerts: JsonObject = isObject(source.alerts) ? { ...source.alerts } : {}
  const current = isObject(storedAlerts[alertId]) ? storedAlerts[alertId] : undefined
  const parents = snoozedAlertIds(current)
  const { zone: _, ...definition } = alerts[0]!
  // A reminder that is itself a snooze is removed instead of acknowledged. For others,
  // `definition` fills in what the event doesn't store, and stored members take precedence.
  if (parents.length > 0) delete storedAlerts[alertId]
  else storedAlerts[alertId] = { ...definition, ...current, acknowledged: toUtcTime(time) }

  // Derived from the operation, so a retry computes the same id.
  const snoozeId = kind === 'snooze' ? SNOOZED_PREFIX + operationId : null
  if (snoozeId !== null) {
    if (Object.hasOwn(storedAlerts, snoozeId)) throw changed()
    // Snoozing again refers to the original reminder: if s1 postponed a, its successor s2 also
    // names a, since s1 has just been deleted.
    storedAlerts[snoozeId] = snoozeAlert(time + Number(minutes) * 60_000, parents.length > 0 ? parents : [alertId])
  }
  // Null clears the property when the last reminder is gone.
  const fields = { alerts: Object.keys(storedAlerts).length > 0 ? storedAlerts : null }
  const change: JsonObject = isOfException
    ? { recurrenceOverrides: { ...overridesOf(series), [recurrenceId]: mergeOverride(patch, fields) } }
    : { ...exceptions, ...fields }
  // `change` replaces whole properties, so spreading it over `base` gives the event as it should
  // be read back.
  return { time, patch: change, snoozeId, expected: contentFingerprint({ ...base, ...change }, isStalwart) }
}

/** Whether an exception changes a reminder. */
function changesAlert(patch: OverridePatch, alertId: string): boolean {
  // Escaping keeps an id with a slash in one segment: a/b becomes alerts/a~1b.
  const path = `alerts/${escapePointer(alertId)}`
  // The slash after the path keeps alert 1 from matching alerts/10.
  const hasPointer = Object.keys(patch).some((name) => name === path || name.startsWith(`${path}/`))
  return hasPointer || (isObject(patch.alerts) && Object.hasOwn(patch.alerts, alertId))
}

/**
 * The trigger is a fixed moment, so moving the event later doesn't move the snoozed reminder.
 */
function snoozeAlert(time: number, parents: string[]): JsonObject {
  const relation = { '@type': 'Relation', relation: { snooze: true } }
  return {
    '@type': 'Alert',
    action: 'display',
    trigger: { '@type': 'AbsoluteTrigger', when: toUtcTime(time) },
    relatedTo: Object.fromEntries(parents.map((id) => [id, relation])),
  }
}

/**
 * Fractions are cut off, not rounded: 10:00:00.900 becomes 10:00:00Z.
 */
const toUtcTime = (time: number) => Temporal.Instant.fromEpochMilliseconds(time).toString({ smallestUnit: 'second' })
