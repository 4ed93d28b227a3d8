import { isDeepStrictEqual } from 'node:util'
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { applyOverride, overridesOf, rootOf } from '../../shared/calendar/calendar-overrides.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { timeText } from '../store/clock.ts'
import type { Store } from '../store/store.ts'
import { namedByTime } from '../store/stored-event.ts'
import { invitationMail } from './invitation-mail.ts'
import { occurrencesOf, spanOf } from './occurrences.ts'

type Scheduled = Pick<CalendarEvent, 'content' | 'isOrigin'>

/** What a guest says of the whole event, or of one date with the version of the event that this guest has of it. */
interface Answer {
  guest: JsonObject
  date?: string
  sequence?: number
}

const MOST_RECIPIENTS = 100

const loginOf = (address: unknown) =>
  String(address)
    .toLowerCase()
    .replace(/^mailto:/, '')

export function isOrganizedBy({ organizerCalendarAddress }: JsonObject, { login }: Account): boolean {
  return loginOf(organizerCalendarAddress) === login
}

/** Tells the others of an event what one of them did to it: by mail, and at once in the calendars of this server. */
export class Scheduling {
  readonly #store: Store
  readonly #account: Account

  readonly #standard: boolean

  constructor(store: Store, account: Account, standard: boolean) {
    this.#store = store
    this.#account = account
    this.#standard = standard
  }

  /**
   * An event of which its guests have not heard yet. Changes its content: each message sent has a number. Tells whether
   * anybody was invited: here that is nobody who has answered elsewhere.
   */
  invite(event: Scheduled): boolean {
    const guests = this.#guestsOf(event)
    if (guests.length === 0 || !this.#isAhead(event)) return false
    const { sequence, ...content } = event.content
    event.content = { ...content, sequence: Number(sequence ?? 0) + 1 }
    const answered = participantsOf(content)
      .filter(([, { participationStatus = 'needs-action' }]) => participationStatus !== 'needs-action')
      .map(([, { calendarAddress }]) => loginOf(calendarAddress))
    const invited = this.#listenersOf(event).filter((guest) => this.#standard || !answered.includes(guest))
    this.#tell(invited, event.content, 'REQUEST', 'Invitation')
    return invited.length > 0
  }

  /** Somebody's change, before it is kept: the organizer's goes to the guests, a guest's answer to the organizer. */
  change(before: Scheduled, after: Scheduled): void {
    if (!after.content.participants) return
    if (!isOrganizedBy(after.content, this.#account)) {
      this.#reply(before, after)
      return
    }
    const guests = this.#guestsOf(after)
    if (guests.length === 0 || !this.#isAhead(after)) return
    if (!this.#standard && isDeepStrictEqual(heardOf(before.content), heardOf(after.content))) return
    const dates = this.#standard ? undefined : changedDates(before.content, after.content)
    const concerned = dates
      ? guests.filter((guest) => isConcerned(guest, before, after, dates))
      : this.#listenersOf(after)
    const isWeighty = this.#standard || dates !== undefined || hasWeight(before.content, after.content)
    const content = withoutForce(after.content)
    const told = isWeighty ? withNextSequence(content, dates) : content
    // Here the number under which a single date was told is not kept.
    after.content = dates ? content : told
    this.#tell(concerned, told, 'REQUEST', 'Updated invitation', { dates })
    const left = this.#listenersOf(before).filter((guest) => !guests.includes(guest))
    // Here the calendar of somebody who leaves is not found under an address with capital letters.
    const written = participantsOf(before.content).map(([, { calendarAddress }]) => calendarAddress)
    const found = left.filter((guest) => this.#standard || written.includes(`mailto:${guest}`))
    this.#tell(left, before.content, 'CANCEL', 'Cancelled', { found })
  }

  cancel(event: Scheduled): void {
    if (!event.content.participants || !this.#isAhead(event)) return
    if (isOrganizedBy(event.content, this.#account)) {
      this.#tell(this.#listenersOf(event), event.content, 'CANCEL', 'Cancelled')
    } else {
      const declined = withStatus(event.content, this.#account, 'declined')
      this.#reply(event, { ...event, content: declined })
    }
  }

  #isAhead(event: Scheduled): boolean {
    return occurrencesOf(event, false).some((date) => spanOf(date, 'Etc/UTC').to > this.#store.clock.now())
  }

  #guestsOf({ content }: Scheduled): string[] {
    const addresses = participantsOf(content).map(([, { calendarAddress }]) => String(calendarAddress))
    const guests = addresses.filter((address) => loginOf(address) !== this.#account.login)
    if (guests.some((address) => !/^mailto:[^@\s]+@[^@\s]+$/i.test(address))) {
      throw new SetError('noSupportedScheduleMethods', 'A guest cannot be reached by mail.')
    }
    if (guests.length > MOST_RECIPIENTS) throw invalidProperties('Too many guests.', 'participants')
    return guests.map(loginOf)
  }

  /** Here nothing is told to a guest of whom no reply is expected, nor to one who has declined. */
  #listenersOf(event: Scheduled): string[] {
    const guests = this.#guestsOf(event)
    if (this.#standard) return guests
    const deaf = participantsOf(event.content)
      .filter((place) => isDeaf(event.content, place))
      .map(([, { calendarAddress }]) => loginOf(calendarAddress))
    return guests.filter((guest) => !deaf.includes(guest))
  }

  /** `found` are those whose calendars it reaches, and `dates` those that it is about; the whole event where there are none. */
  #tell(
    guests: string[],
    content: JsonObject,
    method: 'REQUEST' | 'CANCEL',
    word: string,
    { found = guests, dates }: { found?: string[]; dates?: string[] | undefined } = {},
  ): void {
    if (guests.length === 0) return
    // Here guests do not hear of an exception that does not name them.
    const overrides = Object.entries(overridesOf(content)).filter(
      ([, patch]) => this.#standard || patch.participants || patch.excluded || Object.keys(patch).length === 0,
    )
    const { alerts: _, color: __, recurrenceOverrides: ___, ...rest } = content
    const exceptions = overrides.map(([date, { alerts: ____, ...patch }]) => [date, patch])
    const now = this.#store.clock.now()
    const told = {
      ...rest,
      // The letter and what it brings into calendars are of one moment.
      updated: timeText(now),
      ...(exceptions.length > 0 && { recurrenceOverrides: Object.fromEntries(exceptions) }),
    }
    this.#mail(guests, told, method, word, now)
    for (const login of found) {
      const guest = this.#store.byLogin(login)
      if (guest) this.#enter(guest, method === 'CANCEL' ? cancelled(told) : told, dates)
    }
  }

  /** Puts what the organizer says into a guest's calendar; alerts and colour there are the guest's own. */
  #enter(guest: Account, said: JsonObject, dates?: string[]): void {
    const { calendars } = guest
    const known = calendars.events.all().find(({ content }) => content.uid === said.uid)
    const told = known && dates ? withDates(known.content, said, dates) : said
    if (known && !this.#standard && isOlder(told, known.content)) return
    if (known) {
      const { alerts, color } = known.content
      const kept = { ...(alerts !== undefined && { alerts }), ...(color !== undefined && { color }) }
      known.content = { ...withOwnAlerts(this.#asGuestHasIt(guest, known.content, told), known.content), ...kept }
      known.isUnscheduled = false
      calendars.events.changed(known.id)
    }
    const calendarIds = new Set([calendars.defaultId])
    const event = known ?? calendars.addEvent({ calendarIds, content: told, isOrigin: false })
    this.#notify(guest, known ? 'updated' : 'created', event, told)
  }

  /** Whether a reply is expected stays as the guest has it, until the event is cancelled. */
  #asGuestHasIt(guest: Account, known: JsonObject, told: JsonObject): JsonObject {
    const [place, own] = [ownPlace(told, guest), ownPlace(known, guest)]
    if (this.#standard || told.status === 'cancelled' || !place || own?.[1].expectReply === undefined) return told
    const { participants } = told as { participants: JsonObject }
    return { ...told, participants: { ...participants, [place[0]]: { ...place[1], expectReply: own[1].expectReply } } }
  }

  #reply(before: Scheduled, after: Scheduled): void {
    // An exception without an organizer has made the whole event the guest's own.
    if (after.isOrigin) throw invalidProperties('Only a guest can answer.', 'participants')
    // Here nothing is passed on once an exception has no place for this guest.
    const isWithout = (patch: JsonObject) => isObject(patch.participants) && !ownPlace(patch, this.#account)
    if (!this.#standard && Object.values(overridesOf(after.content)).some(isWithout))
      throw invalidProperties('An exception names other guests alone.', 'participants')
    const organizer = this.#store.byLogin(loginOf(after.content.organizerCalendarAddress))
    const own = ownPlace(after.content, this.#account)
    const { uid } = after.content
    const event = organizer?.calendars.events.all().find(({ content }) => content.uid === uid)
    const answers: Answer[] = []
    if (own && statusOf(before.content, this.#account) !== own[1].participationStatus) answers.push({ guest: own[1] })
    for (const [date, patch] of Object.entries(overridesOf(after.content))) {
      const patched = overridesOf(before.content)[date]
      if (own && patch.excluded && !patched?.excluded)
        answers.push({ date, guest: { ...own[1], participationStatus: 'declined' } })
      const place = ownPlace(guestsOfDate(after.content, patch), this.#account)
      const earlier = statusOf(patched ? guestsOfDate(before.content, patched) : before.content, this.#account)
      if (place && place[1].participationStatus !== earlier) {
        answers.push({ date, guest: place[1], sequence: Number(patch.sequence ?? 0) })
      }
    }
    for (const { date, guest, sequence = 0 } of answers) {
      const word = { accepted: 'Accepted', declined: 'Declined', tentative: 'Tentative' }[
        String(guest.participationStatus)
      ]
      const said = date === undefined ? after.content : dateAlone(answered(after.content, guest), date)
      this.#mail([loginOf(after.content.organizerCalendarAddress)], said, 'REPLY', word ?? 'Reply')
      if (!organizer || !event) continue
      event.content =
        date === undefined ? answered(event.content, guest) : answeredDate(event.content, { date, guest, sequence })
      organizer.calendars.events.changed(event.id)
      this.#notify(organizer, 'updated', event, said)
    }
  }

  #notify(user: Account, type: 'created' | 'updated', event: CalendarEvent, told: JsonObject): void {
    const { notices } = user.calendars
    notices.add({
      id: notices.newId(),
      created: timeText(this.#store.clock.now()),
      type,
      changedBy: this.#account,
      calendarEventId: event.id,
      event: told,
    })
  }

  #mail(
    to: string[],
    content: JsonObject,
    method: 'REQUEST' | 'CANCEL' | 'REPLY',
    word: string,
    now = this.#store.clock.now(),
  ): void {
    const envelope = {
      mailFrom: { email: this.#account.login, parameters: null },
      rcptTo: to.map((email) => ({ email, parameters: null })),
    }
    const unlisted = { id: '', identityId: '', emailId: '', threadId: '' }
    const submission = { ...unlisted, envelope, sendAt: now, undoStatus: 'pending' as const, refused: new Map() }
    this.#store.outbox.add(
      this.#account,
      submission,
      invitationMail({ from: this.#account, to, content, method, word, now }),
    )
  }
}

/** What the organizer says of single dates, with the alerts that the guest has for them. */
function withOwnAlerts(told: JsonObject, known: JsonObject): JsonObject {
  const own = overridesOf(known)
  const dates = Object.entries(overridesOf(told)).map(([date, patch]) => {
    const alerts = patch.excluded ? undefined : own[date]?.alerts
    return [date, alerts === undefined ? patch : { ...patch, alerts }]
  })
  return dates.length > 0 ? { ...told, recurrenceOverrides: Object.fromEntries(dates) } : told
}

/** The dates that are all that has changed; nothing when the series itself has. */
function changedDates(before: JsonObject, after: JsonObject): string[] | undefined {
  if (!isDeepStrictEqual(seriesAlone(before), seriesAlone(after))) return undefined
  const known = overridesOf(before)
  const isChanged = ([date, patch]: [string, JsonObject]) =>
    !isDeepStrictEqual(withoutVersion(patch), withoutVersion(known[date] ?? {}))
  return Object.entries(overridesOf(after))
    .filter(isChanged)
    .map(([date]) => date)
}

function isDeaf(event: JsonObject, [id, { expectReply, participationStatus }]: [string, JsonObject]): boolean {
  return expectReply === false || (participationStatus === 'declined' && !forcedOf(event).includes(id))
}

const FORCED = /^participants\/(.*)\/calendarAddress$/

/** Who hears of this change all the same, as its form as a file asks for. */
function forcedOf(event: JsonObject): string[] {
  return formsOf(event).flatMap(([name, form]) =>
    isForced(form) ? [unescapePointer(FORCED.exec(name)?.[1] ?? '')] : [],
  )
}

/** That counts for one change alone. */
function withoutForce(event: JsonObject): JsonObject {
  const { iCalendar, ...content } = event
  const left = Object.fromEntries(formsOf(event).filter(([, form]) => !isForced(form)))
  const dates = Object.entries(overridesOf(content)).map(([date, patch]) => [date, withoutForce(patch)])
  return {
    ...content,
    ...(isObject(iCalendar) && { iCalendar: { ...iCalendar, convertedProperties: left } }),
    ...(dates.length > 0 && { recurrenceOverrides: Object.fromEntries(dates) }),
  }
}

function formsOf({ iCalendar }: JsonObject): [string, unknown][] {
  const { convertedProperties } = asObject(iCalendar)
  return Object.entries(asObject(convertedProperties))
}

const isForced = (form: unknown) =>
  isObject(form) && isObject(form.parameters) && form.parameters['schedule-force-send'] !== undefined

/** Only who has not answered yet hears of an exception that is new. What counts is the answer to that date. */
function isConcerned(login: string, before: Scheduled, after: Scheduled, dates: string[]): boolean {
  return dates.some((date) =>
    participantsOf(overridesOf(after.content)[date] ?? {}).some(
      ([id, guest]) =>
        loginOf(guest.calendarAddress) === login &&
        !isDeaf(overridesOf(after.content)[date] ?? {}, [id, guest]) &&
        (overridesOf(before.content)[date] !== undefined ||
          (guest.participationStatus ?? 'needs-action') === 'needs-action'),
    ),
  )
}

/** A guest's event with what was said of single dates. */
function withDates(known: JsonObject, told: JsonObject, dates: string[]): JsonObject {
  const changed = Object.entries(overridesOf(told)).filter(([date]) => dates.includes(date))
  return { ...known, recurrenceOverrides: { ...overridesOf(known), ...Object.fromEntries(changed) } }
}

/** Whether a message says something under an older number than the guest knows it: then nothing of it counts. */
function isOlder(told: JsonObject, known: JsonObject): boolean {
  const versions = ({ sequence }: JsonObject, { sequence: earlier }: JsonObject) =>
    sequence !== undefined && Number(sequence) < Number(earlier ?? 0)
  const dates = overridesOf(known)
  return (
    versions(told, known) ||
    Object.entries(overridesOf(told)).some(([date, patch]) => versions(patch, dates[date] ?? {}))
  )
}

const WEIGHTY = ['start', 'duration', 'timeZone', 'recurrenceRule', 'status', 'locations', 'participants', 'excluded']

/** Whether a change makes another version of an event; a mere title does not. */
function hasWeight(before: JsonObject, after: JsonObject): boolean {
  const differ = (one: JsonObject = {}, other: JsonObject = {}) =>
    WEIGHTY.some((name) => !isDeepStrictEqual(one[name] ?? null, other[name] ?? null))
  const [old, now] = [overridesOf(before), overridesOf(after)]
  const dates = new Set([...Object.keys(old), ...Object.keys(now)])
  return differ(before, after) || [...dates].some((date) => !old[date] || !now[date] || differ(old[date], now[date]))
}

/** Notes whose kind is stated stand here in a line of the file of which nobody is told. */
function heardOf(content: JsonObject): JsonObject {
  const { description, descriptionContentType: kind, ...rest } = withoutVersion(content)
  const dates = Object.entries(overridesOf(content)).map(([date, patch]) => [date, heardOf(patch)])
  return { ...rest, ...(!kind && { description }), recurrenceOverrides: Object.fromEntries(dates) }
}

const withoutVersion = ({ updated: _, sequence: __, ...content }: JsonObject) => content

/** A series without what its changed dates say; the days that are left out are its own. */
function seriesAlone(content: JsonObject): JsonObject {
  const left = Object.entries(overridesOf(content)).filter(
    ([, patch]) => patch.excluded || Object.keys(patch).length === 0,
  )
  return { ...withoutVersion(content), recurrenceOverrides: Object.fromEntries(left) }
}

function participantsOf({ participants }: JsonObject): [string, JsonObject][] {
  return isObject(participants) ? (Object.entries(participants) as [string, JsonObject][]) : []
}

function ownPlace(content: JsonObject, { login }: Account): [string, JsonObject] | undefined {
  return participantsOf(content).find(([, { calendarAddress }]) => loginOf(calendarAddress) === login)
}

/** Those that an exception names, also where it changes one of the series' guests by a pointer. */
function guestsOfDate(series: JsonObject, patch: JsonObject): JsonObject {
  return Object.keys(patch).some((pointer) => rootOf(pointer) === 'participants') ? applyOverride(series, patch) : {}
}

function dateAlone(series: JsonObject, recurrenceId: string): JsonObject {
  const { recurrenceRule: _, recurrenceOverrides, ...shared } = series
  return { ...applyOverride(shared, overridesOf({ recurrenceOverrides })[recurrenceId]), recurrenceId }
}

const statusOf = (content: JsonObject, user: Account) => ownPlace(content, user)?.[1].participationStatus

function withStatus(content: JsonObject, user: Account, participationStatus: string): JsonObject {
  const place = ownPlace(content, user)
  return place ? answered(content, { ...place[1], participationStatus }) : content
}

/** The list of guests with the answer of one of them, whatever key the organizer has for that guest. */
function answered(content: JsonObject, { calendarAddress, participationStatus, expectReply }: JsonObject): JsonObject {
  const answer = { participationStatus, ...(expectReply !== undefined && { expectReply }) }
  const participants = participantsOf(content).map(([key, one]) => {
    const isSame = loginOf(one.calendarAddress) === loginOf(calendarAddress)
    return [key, isSame ? { ...one, ...answer } : one]
  })
  return { ...content, participants: Object.fromEntries(participants) }
}

/** An answer for one date makes an exception of it that holds nobody but that guest and the organizer. */
function answeredDate(content: JsonObject, { date, guest, sequence }: Required<Answer>): JsonObject {
  const overrides = overridesOf(content)
  const known = overrides[date]
  const { organizerCalendarAddress, updated } = content
  const organizer = participantsOf(content).find(([, { roles }]) => trueKeys(roles).includes('owner'))?.[1]
  const key = participantsOf(content).find(([, one]) => loginOf(one.calendarAddress) === loginOf(guest.calendarAddress))
  const exception = known?.participants
    ? answered(known, guest)
    : {
        ...known,
        organizerCalendarAddress,
        participants: {
          [crypto.randomUUID()]: {
            '@type': 'Participant',
            calendarAddress: organizerCalendarAddress,
            ...(organizer?.name !== undefined && { name: organizer.name }),
            roles: { owner: true },
          },
          [key?.[0] ?? 'guest']: guest,
        },
        sequence,
        updated,
        ...(content.showWithoutTime === true && { iCalendar: namedByTime(date) }),
      }
  return { ...content, recurrenceOverrides: { ...overrides, [date]: exception } }
}

/** Another version of the event, or of those of its dates alone. */
function withNextSequence(content: JsonObject, dates?: string[]): JsonObject {
  const next = ({ sequence }: JsonObject) => Number(sequence ?? 0) + 1
  const overrides = Object.entries(overridesOf(content)).map(([date, patch]) => {
    const isException = !patch.excluded && Object.keys(patch).length > 0
    return [date, isException && (dates?.includes(date) ?? true) ? { ...patch, sequence: next(patch) } : patch]
  })
  return {
    ...content,
    ...(!dates && { sequence: next(content) }),
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
  }
}

function cancelled({ sequence: _, ...content }: JsonObject): JsonObject {
  const overrides = Object.entries(overridesOf(content)).map(([date, patch]) => [
    date,
    patch.participants ? { ...patch, participants: content.participants, status: 'cancelled' } : patch,
  ])
  return {
    ...content,
    status: 'cancelled',
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
  }
}
