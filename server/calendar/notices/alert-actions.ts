import {
  mergeOverride,
  type OverridePatch,
  overrideAt,
  overridesOf,
} from '../../../shared/calendar/calendar-overrides.ts'
import type { AlertActionResult, AlertOptions } from '../../../shared/calendar/reminders.ts'
import { type JsonObject, object, text, trueKeys, whole } from '../../../shared/lib/json.ts'
import { pointer } from '../../../shared/lib/json-pointer.ts'
import { type Check, exactRecord, isAnything, oneOf, optional } from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteWords } from '../../jmap/object-write.ts'
import { type Operation, OperationJournal } from '../../jmap/operation-journal.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { withoutAnswers } from '../entries/series-guests.ts'
import { calendarContentFingerprint, eventFingerprint } from '../reading/event-changes.ts'
import { dateOfSeries } from '../recurrence/series-dates.ts'
import { eventChanged, memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { type AlertInspection, type AskedNotice, CalendarNoticeDetail, summaryOf } from './notice-detail.ts'
import { SNOOZED, snoozedBy } from './snoozed-date.ts'

const MOST_OPERATIONS = 50
const LONGEST_SNOOZE = 24 * 60

interface Action extends AskedNotice {
  timeZone?: string
  revision: string
  operationId: string
  kind: 'dismiss' | 'snooze'
  minutes: unknown
}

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
  if (!isActionOf(value) || !text(value.id) || !text(value.uid) || !text(value.alertId)) return false
  const { kind, minutes } = value
  return kind === 'snooze' ? whole(minutes, 1, LONGEST_SNOOZE) : minutes === undefined || minutes === null
}

/** What an attempt has worked out. A later one does it again with what guests have answered since. */
interface Plan {
  /** When it was asked for. */
  time: number
  patch: JsonObject
  snoozeId: string | null
  /** What the event says once this is done. */
  expected: string
}

const changed = () =>
  new Failure(409, 'ALERT_CHANGED', 'This reminder changed elsewhere. Reload it before dismissing or snoozing.')
const unverified = () =>
  new Failure(
    409,
    'ALERT_UNVERIFIED',
    'The reminder change could not be confirmed. Retry the same action to check its result.',
  )
const WORDS: WriteWords = {
  changed: eventChanged,
  lost: unverified,
  rejected: () =>
    new Failure(
      403,
      'ALERT_REJECTED',
      'The server rejected this reminder change. Reload it to check your permissions.',
    ),
}
/** Kept with a sign-in, since a repeated request gets a service of its own. */
const journalOf = perSignIn(
  () =>
    new OperationJournal<Plan, AlertActionResult>({
      most: MOST_OPERATIONS,
      full: () => new Failure(429, 'ALERT_LIMIT', 'Wait before making more reminder changes.'),
      altered: changed,
      isFinal: () => false,
    }),
)
/** After one of these it is known what became of the change. */
const SETTLED = ['ALERT_CHANGED', 'ALERT_PERMISSION', 'ALERT_REJECTED', 'EVENT_CHANGED']

interface Inspected extends AlertInspection {
  /** `base` as a write has to know it. */
  snapshot: Snapshot
}

/** Dismisses and snoozes reminders, on all of the user's devices. */
export class CalendarAlertActions {
  readonly #detail: CalendarNoticeDetail

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#detail = new CalendarNoticeDetail(connection, accountId)
  }

  async options(asked: AskedNotice, zone: string): Promise<AlertOptions> {
    const inspected = await this.#inspect(asked, zone)
    const { active, event } = inspected
    return {
      active,
      canChange: active && this.#detail.actions.isWritable && this.#isPermitted(inspected),
      revision: this.#revisionOf(inspected),
      title: summaryOf(event).item.title,
    }
  }

  /** Does each action once, however often it is asked for. */
  async save(action: unknown): Promise<AlertActionResult> {
    this.#detail.actions.permitWriting()
    if (!isAction(action))
      throw new Failure(400, 'INVALID_ALERT_ACTION', 'Choose a reminder action and reload its current state.')
    const { accountId, connection } = this.#detail.actions.calendars
    return journalOf(connection.session).run(action.operationId, [accountId, action], async (operation) => {
      try {
        return await this.#attempt(action, operation)
      } catch (error) {
        const isKnown = error instanceof Failure && (error.status === 401 || SETTLED.includes(error.code))
        throw operation.plan && !isKnown ? unverified() : error
      }
    })
  }

  async #attempt(action: Action, operation: Operation<Plan>): Promise<AlertActionResult> {
    const { actions } = this.#detail
    const { isMainPeer } = actions.calendars
    const inspected = await this.#inspect(action, action.timeZone || 'UTC')
    const { base, snapshot } = inspected
    const id = String(base.id)
    if (!this.#isPermitted(inspected))
      throw new Failure(403, 'ALERT_PERMISSION', 'This calendar does not allow changing your reminders.')
    const { kind } = action
    const isDone = (event: JsonObject, { expected }: Plan) => contentOf(event, isMainPeer) === expected
    if (operation.plan && isDone(base, operation.plan))
      return { id, kind, snoozeId: operation.plan.snoozeId, unchanged: true }
    if (this.#revisionOf(inspected) !== action.revision || !inspected.active) throw changed()

    const kept = await actions.withExceptions(base, {}, snapshot)
    const plan = alertChange(inspected, kept, action, isMainPeer, operation.plan?.time)
    operation.plan = plan
    await actions.update(actions.written(snapshot, { sendSchedulingMessages: false }), id, plan.patch, WORDS)
    const [saved] = (await actions.snapshot(id)).list
    if (!saved || saved.uid !== base.uid || !isDone(saved, plan)) throw unverified()
    return { id, kind, snoozeId: plan.snoozeId }
  }

  async #inspect(asked: AskedNotice, zone: string): Promise<Inspected> {
    const { actions } = this.#detail
    const inspection = await this.#detail.inspect(asked, zone)
    const { id, uid } = inspection.notice
    const snapshot = await actions.snapshot(id)
    const [base] = snapshot.list
    const isSame = await actions.calendars.areSame([id], inspection.state, snapshot.state)
    if (base?.uid !== uid || !isSame) throw changed()
    return { ...inspection, base, snapshot }
  }

  #revisionOf({ base, calendars }: AlertInspection): string {
    return eventFingerprint([contentOf(base, this.#detail.actions.calendars.isMainPeer), calendars])
  }

  #isPermitted({ base, calendars }: AlertInspection): boolean {
    const isOpen = (id: string) => {
      const rights = trueKeys(calendars.find((calendar) => calendar.id === id)?.myRights)
      return rights.includes('mayReadItems') && (rights.includes('mayUpdatePrivate') || rights.includes('mayWriteAll'))
    }
    return this.#detail.actions.ownReminders && memberIds(base).every(isOpen)
  }
}

/** What a reminder is about, and all reminders. Guests who answer change nothing of it. */
const contentOf = (event: JsonObject, standsAlone: boolean) =>
  calendarContentFingerprint(withoutAnswers(event), standsAlone)

/**
 * The change that dismisses or snoozes a reminder: it is marked as seen, and a snoozed one gets a successor. `kept` is
 * what has to be written with any change of the series.
 */
function alertChange(
  { base, notice, alerts }: Pick<AlertInspection, 'base' | 'notice' | 'alerts'>,
  kept: JsonObject,
  { kind, operationId, minutes }: Pick<Action, 'kind' | 'operationId' | 'minutes'>,
  standsAlone: boolean,
  time = Date.now(),
): Plan {
  const { alertId, recurrenceId } = notice
  const series: JsonObject = { ...base, ...kept }
  const patch = overrideAt(series, recurrenceId)
  // No date becomes an exception just because its reminder was seen.
  const isOwn = recurrenceId !== null && patch !== undefined && touches(patch, alertId)
  const source = isOwn ? dateOfSeries(series, recurrenceId, patch, standsAlone) : series
  const all: JsonObject = object(source.alerts) ? { ...source.alerts } : {}
  const current = object(all[alertId]) ? all[alertId] : undefined
  const parents = snoozedBy(current)
  const { zone: _, ...definition } = alerts[0]!
  if (parents.length > 0) delete all[alertId]
  else all[alertId] = { ...definition, ...current, acknowledged: utc(time) }

  const snoozeId = kind === 'snooze' ? SNOOZED + operationId : null
  if (snoozeId !== null) {
    if (Object.hasOwn(all, snoozeId)) throw changed()
    all[snoozeId] = snoozeAlert(time + Number(minutes) * 60_000, parents.length > 0 ? parents : [alertId])
  }
  const fields = { alerts: Object.keys(all).length > 0 ? all : null }
  const change: JsonObject = isOwn
    ? { recurrenceOverrides: { ...overridesOf(series), [recurrenceId]: mergeOverride(patch, fields) } }
    : { ...kept, ...fields }
  return { time, patch: change, snoozeId, expected: contentOf({ ...base, ...change }, standsAlone) }
}

/** Whether an exception says anything of a reminder. */
function touches(patch: OverridePatch, alertId: string): boolean {
  const path = `alerts/${pointer(alertId)}`
  const isNamed = Object.keys(patch).some((name) => name === path || name.startsWith(`${path}/`))
  return isNamed || (object(patch.alerts) && Object.hasOwn(patch.alerts, alertId))
}

function snoozeAlert(time: number, parents: string[]): JsonObject {
  const relation = { '@type': 'Relation', relation: { snooze: true } }
  return {
    '@type': 'Alert',
    action: 'display',
    trigger: { '@type': 'AbsoluteTrigger', when: utc(time) },
    relatedTo: Object.fromEntries(parents.map((id) => [id, relation])),
  }
}

const utc = (time: number) => Temporal.Instant.fromEpochMilliseconds(time).toString({ smallestUnit: 'second' })
