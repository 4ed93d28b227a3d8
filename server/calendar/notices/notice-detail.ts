import type { EventSummary, TaskSummary } from '../../../shared/calendar/calendar.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { AlertDetail, CalendarAlertNotice } from '../../../shared/calendar/reminders.ts'
import { type JsonObject, text, trueKeys } from '../../../shared/lib/json.ts'
import { foundObjects } from '../../jmap/answers.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { isShownAlert } from '../entries/calendar-alerts.ts'
import { eventSummary, repeats, taskSummary } from '../entries/calendar-records.ts'
import { isZone } from '../local-time.ts'
import { dateMeant } from '../reading/listed-events.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { alertInstant } from './alert-instant.ts'
import { calendarNotice } from './calendar-notices.ts'
import { alertOf, snoozedBy, snoozedDate } from './snoozed-date.ts'

/** In milliseconds: clocks differ a little. */
const EARLY = 1000
const CALENDAR_PROPERTIES = ['id', 'name', 'timeZone', 'isSubscribed', 'myRights']
const DEFAULTS = ['defaultAlertsWithTime', 'defaultAlertsWithoutTime']

/** Which reminder the page asks about, before anybody has checked it. */
export type AskedNotice = { [Field in 'id' | 'uid' | 'recurrenceId' | 'alertId']?: unknown }

/** A reminder that is due, with the zone in which it counts. */
type ActiveAlert = JsonObject & { zone: string }

export interface AlertInspection {
  /** The event or the whole series. */
  base: JsonObject
  /** The date that is meant, or the same. */
  event: JsonObject
  /** With the name that the date has in its series. */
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

/** Finds what a reminder is about, and whether it is still to be shown. */
export class CalendarNoticeDetail {
  readonly actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.actions = new CalendarActions(connection, accountId, { looking: true })
  }

  /** To notify of a reminder it has to be active; to open what it was about it need not. */
  async resolve(asked: AskedNotice, purpose = 'notify', zone = 'UTC'): Promise<AlertDetail> {
    if (purpose !== 'notify' && purpose !== 'open') throw invalidAlert()
    const { event, active } = await this.inspect(asked, zone)
    return active || purpose === 'open' ? summaryOf(event) : { item: null }
  }

  async inspect({ id, uid, recurrenceId, alertId }: AskedNotice, zone = 'UTC'): Promise<AlertInspection> {
    const { calendars } = this.actions
    const { accountId } = calendars
    const alert = { '@type': 'CalendarAlert', accountId, calendarEventId: id, uid, alertId }
    const told = calendarNotice({ ...alert, recurrenceId: recurrenceId || null }, [accountId])
    if (!told) throw invalidAlert()
    if (!isZone(zone)) throw new Failure(400, 'INVALID_TIME_ZONE', 'Choose a valid time zone.')
    const { state, list } = await calendars.readEvents([told.id], zone)
    const base = list.find((event) => event.id === told.id)
    if (base?.uid !== told.uid) throw gone()

    // A date that is stored without its series is told as one, too.
    const named = repeats(base) || (calendars.isMainPeer && told.recurrenceId !== base.start) ? told.recurrenceId : null
    const meant = named !== null && calendars.isMainPeer ? dateMeant(base, named) : named
    const notice = { ...told, recurrenceId: snoozedDate(base, told.alertId, zone) ?? meant }
    const event = notice.recurrenceId ? await this.#date(base, notice.recurrenceId, zone, state) : base
    const holders = await this.#calendars(event, state)
    const subscribed = holders.filter(
      ({ myRights, isSubscribed }) => trueKeys(myRights).includes('mayReadItems') && isSubscribed !== false,
    )
    // This server counts in UTC what has no zone. West of there, its notice would come too early and then never again.
    const holding = calendars.isMainPeer ? subscribed.map((calendar) => ({ ...calendar, timeZone: 'UTC' })) : subscribed
    const alerts = candidates(event, notice.alertId, holding, zone).filter((each) => isDue(event, each))
    const isOver = ['completed', 'cancelled'].includes(String(event.progress)) || event.status === 'cancelled'
    const active = !isOver && event.isDraft !== true && subscribed.length > 0 && alerts.length > 0
    return { base, event, notice, calendars: holders, state, alerts, active }
  }

  async #date(base: JsonObject, recurrenceId: string, zone: string, state: string): Promise<JsonObject> {
    const day = String(overrideAt(base, recurrenceId)?.start ?? recurrenceId).slice(0, 10)
    const shownIn = base.timeZone ? String(base.timeZone) : zone
    for await (const date of this.actions.dates(base, [day, day], shownIn, state, changed))
      if (date.recurrenceId === recurrenceId) return date
    throw gone()
  }

  /** The calendars that hold an event, read after it: an event that has changed since then does not count. */
  async #calendars(event: JsonObject, state: string): Promise<JsonObject[]> {
    const { call, isMainPeer } = this.actions.calendars
    const ids = trueKeys(event.calendarIds)
    if (ids.length === 0) throw gone()
    const properties = [...CALENDAR_PROPERTIES, ...(isMainPeer ? [] : DEFAULTS)]
    const [read, events] = await Promise.all([
      call('Calendar/get', { ids, properties }),
      call('CalendarEvent/get', { ids: [], properties: ['id'] }),
    ])
    const calendars = foundObjects(read, 'The calendar list could not load.')
    const isSame = await this.actions.calendars.areSame([String(event.baseEventId ?? event.id)], state, events.state)
    if (!isSame || !calendars.every(({ id }) => ids.includes(String(id)))) throw changed()
    if (!calendars.some(({ myRights }) => trueKeys(myRights).includes('mayReadItems'))) throw gone()
    return calendars
  }
}

/** What the reminder may be: the event's own, or one of the calendars that hold the event. */
function candidates(event: JsonObject, alertId: string, calendars: JsonObject[], zone: string): ActiveAlert[] {
  const own = alertOf(event.alerts, alertId)
  const zoneOf = (calendar: JsonObject | undefined) => (text(calendar?.timeZone) ? calendar.timeZone : zone)
  if (!event.useDefaultAlerts) return own ? [{ ...own, zone: zoneOf(calendars[0]) }] : []
  return calendars.flatMap((calendar) => {
    const defaults = event.showWithoutTime === true ? calendar.defaultAlertsWithoutTime : calendar.defaultAlertsWithTime
    const usual = alertOf(defaults, alertId)
    const { acknowledged } = own ?? {}
    if (usual) return [{ ...usual, ...(acknowledged !== undefined && { acknowledged }), zone: zoneOf(calendar) }]
    const isOfThese = snoozedBy(own).some((parent) => alertOf(defaults, parent))
    return own && isOfThese ? [{ ...own, zone: zoneOf(calendar) }] : []
  })
}

function isDue(event: JsonObject, alert: ActiveAlert): boolean {
  const instant = alertInstant(event, alert, alert.zone)
  if (!isShownAlert(alert) || instant === undefined || instant > Date.now() + EARLY) return false
  // Of a time that cannot be read nothing is known.
  return !(Date.parse(String(alert.acknowledged)) >= instant)
}
