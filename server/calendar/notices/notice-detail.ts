import type { EventSummary, TaskSummary } from '../../../shared/calendar/calendar.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { AlertDetail, CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { isNonEmptyString, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isDisplayAlert } from '../entries/calendar-alerts.ts'
import { eventSummary, isSeries, taskSummary } from '../entries/calendar-records.ts'
import { findDeclinedEvents } from '../events/declined-events.ts'
import { isZone } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { findRecurrenceId } from '../reading/occurrence-matcher.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { alertInstant } from './alert-instant.ts'
import { calendarNotice } from './calendar-notices.ts'
import { isLeftOut } from './computed-reminders.ts'
import { alertOf, findSnoozedOccurrence, snoozedAlertIds } from './snoozed-occurrence.ts'

/** The clock of the mail server may be a little ahead. */
const CLOCK_TOLERANCE_MS = 1000
const CALENDAR_PROPERTIES = ['id', 'name', 'timeZone', 'isSubscribed', 'myRights']
const AT_START = { trigger: { '@type': 'OffsetTrigger', offset: 'PT0S' } }
const DEFAULT_ALERT_PROPERTIES = ['defaultAlertsWithTime', 'defaultAlertsWithoutTime']

/** The reminder that a request is about, before validation. */
export type NoticeRequest = { [Field in 'id' | 'uid' | 'recurrenceId' | 'alertId']?: unknown }

/** A reminder with the time zone for floating times. */
type ActiveAlert = JsonObject & { zone: string }

export interface AlertInspection {
  /** The event or the whole series. */
  base: JsonObject
  /** The occurrence that the reminder is for, or the same as `base`. */
  event: JsonObject
  /** With the recurrence id that the occurrence has in its series. */
  notice: CalendarAlertNotice
  calendars: JsonObject[]
  state: string
  alerts: ActiveAlert[]
  active: boolean
}

const invalidAlert = () => new Failure(400, 'INVALID_CALENDAR_ALERT', 'Choose a valid calendar reminder.')
const gone = () => new Failure(404, 'CALENDAR_ALERT_GONE', 'This reminder no longer points to an available event.')
const changed = () =>
  new Failure(409, 'CALENDAR_CHANGED', 'This calendar changed while opening the reminder. Try again.')

export function summaryOf(
  event: JsonObject,
): { item: EventSummary; kind: 'event' } | { item: TaskSummary; kind: 'task' } {
  return event['@type'] === 'Task'
    ? { item: taskSummary(event), kind: 'task' }
    : { item: eventSummary(event), kind: 'event' }
}

/** Finds the event of a reminder, and whether the reminder should still be shown. */
export class CalendarNoticeDetail {
  readonly actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  }

  /** Returns the event of a reminder. To notify the user, the reminder has to be active, but not to open the event. */
  async resolve(request: NoticeRequest, purpose = 'notify', zone = 'UTC'): Promise<AlertDetail> {
    if (purpose !== 'notify' && purpose !== 'open') throw invalidAlert()
    const { event, active } = await this.inspect(request, zone)
    return active || purpose === 'open' ? summaryOf(event) : { item: null }
  }

  async inspect({ id, uid, recurrenceId, alertId }: NoticeRequest, zone = 'UTC'): Promise<AlertInspection> {
    const { calendars } = this.actions
    const { accountId } = calendars
    const alert = { '@type': 'CalendarAlert', accountId, calendarEventId: id, uid, alertId }
    const requested = calendarNotice({ ...alert, recurrenceId: recurrenceId || null }, [accountId])
    if (!requested) throw invalidAlert()
    if (!isZone(zone)) throw new Failure(400, 'INVALID_TIME_ZONE', 'Choose a valid time zone.')
    const { state, list } = await calendars.readEvents([requested.id], zone)
    const base = list.find((event) => event.id === requested.id)
    if (base?.uid !== requested.uid) throw gone()

    // Stalwart also sends a recurrence id for an occurrence that is stored without its series.
    const listedId =
      isSeries(base) || (calendars.isStalwart && requested.recurrenceId !== base.start) ? requested.recurrenceId : null
    const storedId = listedId !== null && calendars.isStalwart ? findRecurrenceId(base, listedId) : listedId
    const notice = { ...requested, recurrenceId: findSnoozedOccurrence(base, requested.alertId, zone) ?? storedId }
    const event = notice.recurrenceId ? await this.#findOccurrence(base, notice.recurrenceId, zone, state) : base
    const eventCalendars = await this.#readCalendars(event, state)
    const subscribed = eventCalendars.filter(
      ({ myRights, isSubscribed }) => trueKeys(myRights).includes('mayReadItems') && isSubscribed !== false,
    )
    const alerts = alertsWithId(event, notice.alertId, subscribed, zone).filter((each) => isDue(event, each, calendars))
    const isOver = ['completed', 'cancelled'].includes(String(event.progress)) || event.status === 'cancelled'
    const isPlanned = !isOver && event.isDraft !== true && !(await findDeclinedEvents(calendars, [event])).has(event)
    const active = isPlanned && subscribed.length > 0 && alerts.length > 0
    return { base, event, notice, calendars: eventCalendars, state, alerts, active }
  }

  async #findOccurrence(base: JsonObject, recurrenceId: string, zone: string, state: string): Promise<JsonObject> {
    const day = String(overrideAt(base, recurrenceId)?.start ?? recurrenceId).slice(0, 10)
    const listedZone = base.timeZone ? String(base.timeZone) : zone
    for await (const occurrence of this.actions.occurrencesBetween(base, [day, day], listedZone, state, changed))
      if (occurrence.recurrenceId === recurrenceId) return occurrence
    throw gone()
  }

  /** Reads the calendars that contain an event. Throws if the event has changed since it was read. */
  async #readCalendars(event: JsonObject, state: string): Promise<JsonObject[]> {
    const { call, isStalwart } = this.actions.calendars
    const ids = trueKeys(event.calendarIds)
    if (ids.length === 0) throw gone()
    const properties = [...CALENDAR_PROPERTIES, ...(isStalwart ? [] : DEFAULT_ALERT_PROPERTIES)]
    const [response, eventState] = await Promise.all([
      call('Calendar/get', { ids, properties }),
      call('CalendarEvent/get', { ids: [], properties: ['id'] }),
    ])
    const calendars = objectsIn(response, 'The calendar list could not load.')
    const isSame = await this.actions.calendars.areSame(
      [String(event.baseEventId ?? event.id)],
      state,
      eventState.state,
    )
    if (!isSame || !calendars.every(({ id }) => ids.includes(String(id)))) throw changed()
    if (!calendars.some(({ myRights }) => trueKeys(myRights).includes('mayReadItems'))) throw gone()
    return calendars
  }
}

/** The reminders with an id: that of the event, or those among the defaults of its calendars. */
function alertsWithId(event: JsonObject, alertId: string, calendars: JsonObject[], zone: string): ActiveAlert[] {
  const eventAlert = alertOf(event.alerts, alertId)
  const zoneOf = (calendar: JsonObject | undefined) => (isNonEmptyString(calendar?.timeZone) ? calendar.timeZone : zone)
  if (!event.useDefaultAlerts) return eventAlert ? [{ ...eventAlert, zone: zoneOf(calendars[0]) }] : []
  return calendars.flatMap((calendar) => {
    const defaults = event.showWithoutTime === true ? calendar.defaultAlertsWithoutTime : calendar.defaultAlertsWithTime
    const defaultAlert = alertOf(defaults, alertId)
    const { acknowledged } = eventAlert ?? {}
    if (defaultAlert)
      return [{ ...defaultAlert, ...(acknowledged !== undefined && { acknowledged }), zone: zoneOf(calendar) }]
    const isSnoozedDefault = snoozedAlertIds(eventAlert).some((parent) => alertOf(defaults, parent))
    return eventAlert && isSnoozedDefault ? [{ ...eventAlert, zone: zoneOf(calendar) }] : []
  })
}

function isDue(event: JsonObject, alert: ActiveAlert, { connection, accountId, isStalwart }: CalendarsJmap): boolean {
  // Stalwart may take floating times for UTC. West of there, its notice would seem too early, and is not sent again.
  const zones = isStalwart ? [alert.zone, 'UTC'] : [alert.zone]
  const instant = Math.min(...zones.map((zone) => alertInstant(event, alert, zone) ?? Number.NaN))
  if (!isDisplayAlert(alert) || !(instant <= Date.now() + CLOCK_TOLERANCE_MS)) return false
  // A missing or invalid time means that the reminder was not acknowledged.
  if (!(Date.parse(String(alert.acknowledged)) >= instant)) return true
  // Whoever shares the calendar has dismissed it for everyone. Others may not have seen it yet.
  return isLeftOut(connection, accountId) && Date.now() < (alertInstant(event, AT_START, alert.zone) ?? 0)
}
