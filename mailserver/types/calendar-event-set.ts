import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { applyPointerPatch } from '../../server/jmap-host/pointer-patch.ts'
import { overrideAt, overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject, trueKeys } from '../../shared/lib/json.ts'
import { isOccurrenceId } from '../calendar/occurrence-id.ts'
import { isOrganizedBy, Scheduling } from '../calendar/scheduling.ts'
import { accountOf, type Context } from '../protocol/context.ts'
import { setObjects } from '../protocol/set.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { timeText } from '../store/clock.ts'
import { hidingDate, shownEvent, storedEvent, withoutDays, withWrittenRanges } from '../store/stored-event.ts'

export function setEvents(args: JsonObject, context: Context): JsonObject {
  const account = accountOf(args, context)
  const writer = new EventWriter(account, context, args.sendSchedulingMessages === true)
  return setObjects(args, context, account, {
    type: 'CalendarEvent',
    ignoresKeys: true,
    create: (given) => ({ id: writer.create(given).id }),
    update: (id, patch) => writer.update(id, patch),
    destroy: (id) => writer.destroy(id),
  })
}

/** What is kept beside the JSCalendar object. */
interface Place {
  calendarIds: Set<string>
  isDraft: boolean
}

class EventWriter {
  readonly #account: Account
  readonly #context: Context
  readonly #scheduling: Scheduling | undefined

  constructor(account: Account, context: Context, sends: boolean) {
    this.#account = account
    this.#context = context
    this.#scheduling = sends ? new Scheduling(context.store, account, context.standard) : undefined
  }

  create(given: JsonObject): CalendarEvent {
    const { calendars } = this.#account
    const { useDefaultAlerts, ...rest } = given
    const { place, content } = this.#parted({ uid: crypto.randomUUID(), ...rest })
    this.#permit(place)
    if (calendars.events.all().some((other) => other.content.uid === content.uid)) {
      throw invalidProperties('There is an event with this uid.', 'uid')
    }
    const alerts = useDefaultAlerts === true ? this.#defaultAlerts(place, content) : {}
    const event = { ...place, ...this.#stored({ ...content, ...alerts }) }
    this.#account.checkRoom(JSON.stringify(event.content).length)
    const isTold = event.isOrigin && this.#scheduling?.invite(event)
    return calendars.addEvent({ ...event, isUnscheduled: !this.#context.standard && !isTold })
  }

  update(id: string, given: JsonObject): undefined {
    const { events } = this.#account.calendars
    const event = this.#find(id)
    this.#permit(event)
    const { standard, switches } = this.#context
    const calendarIds = Object.fromEntries([...event.calendarIds].map((calendarId) => [calendarId, true]))
    const shown = shownEvent(event.content, standard)
    const { useDefaultAlerts: _, ...withoutFlag } = given
    const patch = standard ? given : withoutFlag
    const { place, content } = this.#parted(applyPointerPatch({ ...shown, calendarIds, isDraft: event.isDraft }, patch))
    this.#permit(place)
    if (content.uid !== event.content.uid) throw invalidProperties('A uid cannot change.', 'uid')
    const series = asSeries(event.content, content, standard)
    const changed = this.#stored(standard ? series : withWrittenRanges(withoutDays(series)))
    if (switches.dropsAlertOnlyExceptions) changed.content = withoutAlertOnlyExceptions(changed.content)
    // Stalwart finds the uid of a reminder first then, and takes it for that of the event.
    if (!standard && event.isFile && hasReminderUid(changed.content))
      throw invalidProperties('A uid cannot change.', 'uid')
    if (!event.isUnscheduled) this.#scheduling?.change(event, changed)
    else if (changed.isOrigin && this.#scheduling?.invite(changed)) event.isUnscheduled = false
    Object.assign(event, place, changed, { isFile: false })
    events.changed(id)
  }

  destroy(id: string): void {
    const event = this.#find(id)
    this.#permit(event)
    if (!event.isUnscheduled) this.#scheduling?.cancel(event)
    this.#account.calendars.events.remove(id)
  }

  #find(id: string): CalendarEvent {
    if (isOccurrenceId(id)) throw invalidProperties('One date of an event cannot be written.', 'id')
    const event = this.#account.calendars.eventsFor(this.#context.user).find((one) => one.id === id)
    if (!event) throw new SetError('notFound', 'No such event.')
    return event
  }

  #permit({ calendarIds }: Pick<CalendarEvent, 'calendarIds'>): void {
    if (this.#account.calendars.mayWriteIn(calendarIds, this.#context.user)) return
    throw new SetError('forbidden', 'You may not write in this calendar.')
  }

  #parted({ calendarIds, isDraft, ...content }: JsonObject): { place: Place; content: JsonObject } {
    const ids = trueKeys(calendarIds)
    if (ids.length === 0 || !ids.every((id) => this.#account.calendars.calendars.get(id))) {
      throw invalidProperties('An event lies in a calendar.', 'calendarIds')
    }
    return { place: { calendarIds: new Set(ids), isDraft: isDraft === true }, content }
  }

  /** The event as it is kept, and whose it is. Who invites without saying so is the organizer. */
  #stored(given: JsonObject): Pick<CalendarEvent, 'content' | 'isOrigin'> {
    const { standard, store, switches, user } = this.#context
    const own = `mailto:${this.#account.login}`
    const titled = switches.altersTitles && typeof given.title === 'string' ? `${given.title} (kept)` : given.title
    const now = timeText(store.clock.now())
    const content = storedEvent({ ...given, ...(titled === undefined ? {} : { title: titled }) }, now, standard)
    if (content.participants && !content.organizerCalendarAddress) {
      // Stalwart takes whoever writes for it, also in a calendar that somebody shares.
      const host = standard ? own : `mailto:${user.login}`
      content.organizerCalendarAddress = host
      if (!standard) content.participants = withOwner(content.participants as JsonObject, host)
    }
    for (const patch of Object.values(overridesOf(content))) {
      if (switches.exceptionCreated === 'kept' || patch.created === undefined) continue
      if (switches.exceptionCreated === 'refused')
        throw invalidProperties('An exception was not created.', 'recurrenceOverrides')
      delete patch.created
    }
    let isOrigin = !content.organizerCalendarAddress || isOrganizedBy(content, this.#account)
    for (const patch of Object.values(overridesOf(content))) {
      if (standard || !patch.participants || patch.organizerCalendarAddress) continue
      patch.organizerCalendarAddress = own
      isOrigin = true
    }
    return { content, isOrigin }
  }

  /** The calendar's alerts become the event's own; only a standard server remembers that they are the calendar's. */
  #defaultAlerts({ calendarIds }: Place, content: JsonObject): JsonObject {
    if (this.#context.standard) return { useDefaultAlerts: true }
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
  const isOwn = (one: unknown) => isObject(one) && String(one.calendarAddress).toLowerCase() === calendarAddress
  if (Object.values(participants).some(isOwn)) return participants
  return { ...participants, owner: { '@type': 'Participant', calendarAddress, roles: { owner: true } } }
}

/** Where an exception stands in place of its series, it is what a client has changed. */
function asSeries(before: JsonObject, written: JsonObject, standard: boolean): JsonObject {
  const date = standard ? undefined : hidingDate(before)
  if (date === undefined) return written
  const { '@type': _, uid: __, recurrenceId: ___, ...patch } = written
  return { ...before, recurrenceOverrides: { ...overridesOf(before), [date]: patch } }
}

function withoutAlertOnlyExceptions(content: JsonObject): JsonObject {
  const kept = Object.keys(overridesOf(content)).filter((date) => {
    const members = Object.keys(overrideAt(content, date) ?? {}).filter((name) => name !== 'updated')
    return members.length === 0 || members.some((name) => name !== 'alerts')
  })
  const { recurrenceOverrides, ...rest } = content
  if (!isObject(recurrenceOverrides) || kept.length === 0) return rest
  return { ...rest, recurrenceOverrides: Object.fromEntries(kept.map((date) => [date, recurrenceOverrides[date]])) }
}
