import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { applyPointerPatch } from '../../server/jmap-host/pointer-patch.ts'
import { overrideAt, overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { isOccurrenceId } from '../calendar/occurrence-id.ts'
import { isOrganizedBy } from '../calendar/participants.ts'
import { Scheduling } from '../calendar/scheduling.ts'
import { type Context, requireAccount } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { formatTime } from '../store/clock.ts'
import {
  findHidingException,
  toClientEvent,
  toStoredEvent,
  withAcceptedRanges,
  withImpliedTimes,
} from '../store/stored-event.ts'

export function setEvents(args: JsonObject, context: Context): JsonObject {
  const account = requireAccount(args, context)
  const writer = new EventWriter(account, context, args.sendSchedulingMessages === true)
  return setObjects(args, context, account, {
    type: 'CalendarEvent',
    ignoresCreationIds: true,
    create: (properties) => ({ id: writer.create(properties).id }),
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
}

/** The properties that aren't part of the JSCalendar object. */
interface Placement {
  calendarIds: Set<string>
  isDraft: boolean
}

class EventWriter {
  readonly #account: Account
  readonly #context: Context
  readonly #scheduling: Scheduling | undefined

  constructor(account: Account, context: Context, sendsMessages: boolean) {
    this.#account = account
    this.#context = context
    const { store, isStandard, user } = context
    this.#scheduling = sendsMessages ? new Scheduling(store, account, isStandard, user) : undefined
  }

  create(properties: JsonObject): CalendarEvent {
    const { calendars } = this.#account
    const { useDefaultAlerts, ...rest } = properties
    const { placement, content } = this.#split({ uid: crypto.randomUUID(), ...rest })
    this.#requireWriteAccess(placement)
    if (calendars.events.all().some((other) => other.content.uid === content.uid)) {
      throw invalidProperties('There is an event with this uid.', 'uid')
    }
    const alerts = useDefaultAlerts === true ? this.#toDefaultAlerts(placement, content) : {}
    const unknown = Object.keys(content).find((name) => name.includes(':'))
    if (unknown && !this.#context.isStandard) throw invalidProperties('Invalid property.', unknown)
    const event = { ...placement, ...this.#toStored({ ...content, ...alerts }) }
    this.#account.checkQuota(JSON.stringify(event.content).length)
    const hasInvited = event.isOrigin && this.#scheduling?.invite(event)
    return calendars.addEvent({ ...event, isUnscheduled: !this.#context.isStandard && !hasInvited })
  }

  update(id: string, input: JsonObject): undefined {
    const { events } = this.#account.calendars
    const event = this.#find(id)
    this.#requireWriteAccess(event)
    const { isStandard, switches } = this.#context
    const calendarIds = Object.fromEntries([...event.calendarIds].map((calendarId) => [calendarId, true]))
    const clientEvent = toClientEvent(event.content, isStandard)
    const { useDefaultAlerts: _, ...withoutFlag } = input
    const patch = isStandard ? input : withoutFlag
    const { placement, content } = this.#split(
      applyPointerPatch({ ...clientEvent, calendarIds, isDraft: event.isDraft }, patch),
    )
    this.#requireWriteAccess(placement)
    if (content.uid !== event.content.uid) throw invalidProperties('A uid cannot change.', 'uid')
    const series = mergeIntoSeries(event.content, content, isStandard)
    const changed = this.#toStored(isStandard ? series : withAcceptedRanges(withImpliedTimes(series)))
    if (switches.dropsAlertOnlyExceptions) changed.content = withoutAlertOnlyExceptions(changed.content)
    // In an event that was uploaded over CalDAV, Stalwart finds the uid of a reminder first, and mistakes it for that
    // of the event.
    if (!isStandard && event.isUnchangedFile && hasReminderUid(changed.content))
      throw invalidProperties('A uid cannot change.', 'uid')
    if (!event.isUnscheduled) this.#scheduling?.change(event, changed)
    else if (changed.isOrigin && this.#scheduling?.invite(changed)) event.isUnscheduled = false
    Object.assign(event, placement, changed, { isUnchangedFile: false })
    events.recordUpdate(id)
  }

  destroy(id: string): void {
    const event = this.#find(id)
    this.#requireWriteAccess(event)
    if (!event.isUnscheduled) this.#scheduling?.cancel(event)
    this.#account.calendars.events.remove(id)
  }

  #find(id: string): CalendarEvent {
    if (isOccurrenceId(id)) throw invalidProperties("An occurrence can't be changed by itself.", 'id')
    const event = this.#account.calendars.eventsFor(this.#context.user).find((one) => one.id === id)
    if (!event) throw new SetError('notFound', 'No such event.')
    return event
  }

  #requireWriteAccess({ calendarIds }: Pick<CalendarEvent, 'calendarIds'>): void {
    if (this.#account.calendars.canWriteIn(calendarIds, this.#context.user)) return
    throw new SetError('forbidden', 'You may not write in this calendar.')
  }

  #split({ calendarIds, isDraft, ...content }: JsonObject): { placement: Placement; content: JsonObject } {
    const ids = trueKeys(calendarIds)
    if (ids.length === 0 || !ids.every((id) => this.#account.calendars.calendars.get(id))) {
      throw invalidProperties('An event must be in a calendar.', 'calendarIds')
    }
    return { placement: { calendarIds: new Set(ids), isDraft: isDraft === true }, content }
  }

  /**
   * Returns the event as it is stored, and whether the user is its organizer. An event with participants but without an
   * organizer gets one.
   */
  #toStored(properties: JsonObject): Pick<CalendarEvent, 'content' | 'isOrigin'> {
    const { isStandard, store, switches, user } = this.#context
    const ownerAddress = `mailto:${this.#account.login}`
    const title =
      switches.altersTitles && typeof properties.title === 'string' ? `${properties.title} (kept)` : properties.title
    const now = formatTime(store.clock.now())
    const content = toStoredEvent({ ...properties, ...(title === undefined ? {} : { title }) }, now, isStandard)
    if (content.participants && !content.organizerCalendarAddress) {
      // Stalwart uses the signed-in user, even in a calendar that somebody else shares.
      const organizer = isStandard ? ownerAddress : `mailto:${user.login}`
      content.organizerCalendarAddress = organizer
      if (!isStandard) content.participants = withOwner(content.participants as JsonObject, organizer)
    }
    for (const patch of Object.values(overridesOf(content))) {
      if (switches.exceptionCreated === 'kept' || patch.created === undefined) continue
      if (switches.exceptionCreated === 'refused')
        throw invalidProperties('An exception can\'t have the property "created".', 'recurrenceOverrides')
      delete patch.created
    }
    let isOrigin = !content.organizerCalendarAddress || isOrganizedBy(content, this.#account)
    for (const patch of Object.values(overridesOf(content))) {
      if (isStandard || !patch.participants || patch.organizerCalendarAddress) continue
      patch.organizerCalendarAddress = ownerAddress
      isOrigin = true
    }
    return { content, isOrigin }
  }

  /**
   * Copies the default alerts of the calendar into the event. Only a standard server stores `useDefaultAlerts` instead.
   */
  #toDefaultAlerts({ calendarIds }: Placement, content: JsonObject): JsonObject {
    if (this.#context.isStandard) return { useDefaultAlerts: true }
    const { calendars } = this.#account
    const view = calendars.viewOf(calendars.calendars.get([...calendarIds][0]!)!, this.#account)
    const alerts = content.showWithoutTime === true ? view.defaultAlertsWithoutTime : view.defaultAlertsWithTime
    return { alerts: Object.fromEntries(Object.values(alerts).map((alert, index) => [`k${index + 1}`, alert])) }
  }
}

function hasReminderUid({ alerts, recurrenceOverrides }: JsonObject): boolean {
  return JSON.stringify([alerts, recurrenceOverrides]).includes('["uid",')
}

function withOwner(participants: JsonObject, calendarAddress: string): JsonObject {
  const isOrganizer = (one: unknown) => isObject(one) && String(one.calendarAddress).toLowerCase() === calendarAddress
  if (Object.values(participants).some(isOrganizer)) return participants
  return { ...participants, owner: { '@type': 'Participant', calendarAddress, roles: { owner: true } } }
}

/** If Stalwart has returned an exception instead of the series, the client's change applies to that exception. */
function mergeIntoSeries(before: JsonObject, clientEvent: JsonObject, isStandard: boolean): JsonObject {
  const hidingId = isStandard ? undefined : findHidingException(before)
  if (hidingId === undefined) return clientEvent
  const { '@type': _, uid: __, recurrenceId: ___, ...patch } = clientEvent
  return { ...before, recurrenceOverrides: { ...overridesOf(before), [hidingId]: patch } }
}

function withoutAlertOnlyExceptions(content: JsonObject): JsonObject {
  const keptIds = Object.keys(overridesOf(content)).filter((recurrenceId) => {
    const members = Object.keys(overrideAt(content, recurrenceId) ?? {}).filter((name) => name !== 'updated')
    return members.length === 0 || members.some((name) => name !== 'alerts')
  })
  const { recurrenceOverrides, ...rest } = content
  if (!isObject(recurrenceOverrides) || keptIds.length === 0) return rest
  return {
    ...rest,
    recurrenceOverrides: Object.fromEntries(
      keptIds.map((recurrenceId) => [recurrenceId, recurrenceOverrides[recurrenceId]]),
    ),
  }
}
