import { isDeepStrictEqual } from 'node:util'
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import type { Account } from '../store/account.ts'
import type { CalendarEvent } from '../store/calendars.ts'
import { formatTime } from '../store/clock.ts'
import type { Store } from '../store/store.ts'
import {
  contentForGuests,
  findChangedExceptions,
  isOutdated,
  needsNewVersion,
  withNextSequence,
} from './event-versions.ts'
import { repliesBetween, replyContent, withGuestReply, withStatus } from './guest-replies.ts'
import { invitationMail } from './invitation-mail.ts'
import { occurrencesOf, spanOf, toZonedTime } from './occurrences.ts'
import { findParticipant, isOrganizedBy, participantsOf, toLogin } from './participants.ts'

type ScheduledEvent = Pick<CalendarEvent, 'content' | 'isOrigin'>

const MAX_RECIPIENTS = 100
/** How the subject of a reply begins, by participation status. */
const OUTCOMES: Record<string, string> = { accepted: 'Accepted', declined: 'Declined', tentative: 'Tentative' }

/** Informs the other participants about a change: by mail, and immediately in the calendars of this server. */
export class Scheduling {
  readonly #store: Store
  readonly #account: Account
  readonly #isStandard: boolean
  /** Participants who are never notified. On Stalwart, this includes a guest who changes the event. */
  readonly #uninformed: string[]

  constructor(store: Store, account: Account, isStandard: boolean, user: Account) {
    this.#store = store
    this.#account = account
    this.#isStandard = isStandard
    this.#uninformed = [account.login, ...(isStandard ? [] : [user.login])]
  }

  /**
   * Invites the guests of an event and increases its `sequence`. Returns whether anybody was invited. Stalwart doesn't
   * invite guests who already have a participation status.
   */
  invite(event: ScheduledEvent): boolean {
    const guests = this.#getGuests(event)
    if (guests.length === 0 || !this.#isUpcoming(event)) return false
    const { sequence, ...content } = event.content
    event.content = { ...content, sequence: Number(sequence ?? 0) + 1 }
    const loginsWithStatus = participantsOf(content)
      .filter(([, { participationStatus = 'needs-action' }]) => participationStatus !== 'needs-action')
      .map(([, { calendarAddress }]) => toLogin(calendarAddress))
    const invited = this.#getNotifiedGuests(event).filter(
      (guest) => this.#isStandard || !loginsWithStatus.includes(guest),
    )
    this.#notifyGuests(invited, event.content, 'REQUEST', 'Invitation')
    return invited.length > 0
  }

  /** Sends a change before it is stored: the organizer's to the guests, and a guest's reply to the organizer. */
  change(before: ScheduledEvent, after: ScheduledEvent): void {
    if (!after.content.participants) return
    if (!isOrganizedBy(after.content, this.#account)) {
      this.#sendReplies(before, after)
      return
    }
    const guests = this.#getGuests(after)
    if (guests.length === 0 || !this.#isUpcoming(after)) return
    if (!this.#isStandard && isDeepStrictEqual(contentForGuests(before.content), contentForGuests(after.content)))
      return
    const changedIds = this.#isStandard ? undefined : findChangedExceptions(before.content, after.content)
    const recipients = changedIds
      ? guests.filter((guest) => isAffected(guest, before, after, changedIds))
      : this.#getNotifiedGuests(after)
    const isNewVersion = this.#isStandard || changedIds !== undefined || needsNewVersion(before.content, after.content)
    const content = withoutForcedSending(after.content)
    const sentContent = isNewVersion ? withNextSequence(content, changedIds) : content
    // Stalwart doesn't store the `sequence` with which it has sent a single occurrence.
    after.content = changedIds ? content : sentContent
    this.#notifyGuests(recipients, sentContent, 'REQUEST', 'Updated invitation', { recurrenceIds: changedIds })
    const removedGuests = this.#getNotifiedGuests(before).filter((guest) => !guests.includes(guest))
    // Stalwart doesn't find the calendar of a removed guest whose address has capital letters.
    const writtenAddresses = participantsOf(before.content).map(([, { calendarAddress }]) => calendarAddress)
    const reachable = removedGuests.filter((guest) => this.#isStandard || writtenAddresses.includes(`mailto:${guest}`))
    this.#notifyGuests(removedGuests, before.content, 'CANCEL', 'Cancelled', { reachable })
  }

  cancel(event: ScheduledEvent): void {
    if (!event.content.participants || !this.#isUpcoming(event)) return
    if (isOrganizedBy(event.content, this.#account)) {
      this.#notifyGuests(this.#getNotifiedGuests(event), event.content, 'CANCEL', 'Cancelled')
    } else {
      const declined = withStatus(event.content, this.#account, 'declined')
      this.#sendReplies(event, { ...event, content: declined })
    }
  }

  #isUpcoming(event: ScheduledEvent): boolean {
    return occurrencesOf(event, false).some((occurrence) => spanOf(occurrence, 'Etc/UTC').to > this.#store.clock.now())
  }

  #getGuests({ content }: ScheduledEvent): string[] {
    const addresses = participantsOf(content).map(([, { calendarAddress }]) => String(calendarAddress))
    const guests = addresses.filter((address) => !this.#uninformed.includes(toLogin(address)))
    const invalid = guests.find((address) => !/^mailto:[^@\s]+@[^@\s]+\.[^@\s.]+$/i.test(address))
    if (invalid) {
      const description = `No supported scheduling method for calendar address ${invalid}.`
      throw new SetError('noSupportedScheduleMethods', description)
    }
    if (guests.length > MAX_RECIPIENTS) throw invalidProperties('Too many guests.', 'participants')
    return guests.map(toLogin)
  }

  /** Returns the guests who are notified. Stalwart leaves out those who have declined or don't have to reply. */
  #getNotifiedGuests(event: ScheduledEvent): string[] {
    const guests = this.#getGuests(event)
    if (this.#isStandard) return guests
    const unnotified = participantsOf(event.content)
      .filter((participant) => receivesNoUpdates(event.content, participant))
      .map(([, { calendarAddress }]) => toLogin(calendarAddress))
    return guests.filter((guest) => !unnotified.includes(guest))
  }

  /**
   * `reachable` are the guests whose calendars are updated. `recurrenceIds` are the changed occurrences, or undefined
   * for the whole event.
   */
  #notifyGuests(
    guests: string[],
    content: JsonObject,
    method: 'REQUEST' | 'CANCEL',
    subjectPrefix: string,
    { reachable = guests, recurrenceIds }: { reachable?: string[]; recurrenceIds?: string[] | undefined } = {},
  ): void {
    if (guests.length === 0) return
    // Stalwart doesn't send exceptions without participants.
    const relevantOverrides = Object.entries(overridesOf(content)).filter(
      ([, patch]) => this.#isStandard || patch.participants || patch.excluded || Object.keys(patch).length === 0,
    )
    const { alerts: _, color: __, recurrenceOverrides: ___, ...rest } = content
    const exceptions = relevantOverrides.map(([recurrenceId, { alerts: ____, ...patch }]) => [recurrenceId, patch])
    const now = this.#store.clock.now()
    const sentContent = {
      ...rest,
      // The message and the entries in calendars have the same time.
      updated: formatTime(now),
      ...(exceptions.length > 0 && { recurrenceOverrides: Object.fromEntries(exceptions) }),
    }
    this.#mail(guests, sentContent, method, subjectPrefix, now)
    for (const login of reachable) {
      const guest = this.#store.findByLogin(login)
      if (guest)
        this.#updateGuestCalendar(guest, method === 'CANCEL' ? toCanceled(sentContent) : sentContent, recurrenceIds)
    }
  }

  /** Updates a guest's calendar with what the organizer has sent. Alerts and the color remain the guest's own. */
  #updateGuestCalendar(guest: Account, organizerContent: JsonObject, recurrenceIds?: string[]): void {
    const { calendars } = guest
    const existing = calendars.events.all().find(({ content }) => content.uid === organizerContent.uid)
    const newContent =
      existing && recurrenceIds ? withExceptions(existing.content, organizerContent, recurrenceIds) : organizerContent
    if (existing && !this.#isStandard && isOutdated(newContent, existing.content)) return
    if (existing) {
      const { alerts, color } = existing.content
      const guestMembers = { ...(alerts !== undefined && { alerts }), ...(color !== undefined && { color }) }
      existing.content = {
        ...withGuestAlerts(this.#withGuestExpectReply(guest, existing.content, newContent), existing.content),
        ...guestMembers,
        ...(!this.#isStandard && knownStart(existing.content, newContent)),
      }
      existing.isUnscheduled = false
      calendars.events.recordUpdate(existing.id)
    }
    const calendarIds = new Set([calendars.defaultId])
    const event = existing ?? calendars.addEvent({ calendarIds, content: newContent, isOrigin: false })
    this.#addNotification(guest, existing ? 'updated' : 'created', event, newContent)
  }

  /** A guest's own `expectReply` remains until the event is canceled. */
  #withGuestExpectReply(guest: Account, existing: JsonObject, newContent: JsonObject): JsonObject {
    const [participant, existingParticipant] = [findParticipant(newContent, guest), findParticipant(existing, guest)]
    if (
      this.#isStandard ||
      newContent.status === 'cancelled' ||
      !participant ||
      existingParticipant?.[1].expectReply === undefined
    )
      return newContent
    const { participants } = newContent as { participants: JsonObject }
    return {
      ...newContent,
      participants: {
        ...participants,
        [participant[0]]: { ...participant[1], expectReply: existingParticipant[1].expectReply },
      },
    }
  }

  #sendReplies(before: ScheduledEvent, after: ScheduledEvent): void {
    // An exception without an organizer makes the whole event the guest's own.
    if (after.isOrigin) throw invalidProperties('Only a guest can reply.', 'participants')
    // Stalwart sends no replies if an exception has other participants, but not this guest.
    const lacksGuest = (patch: JsonObject) => isObject(patch.participants) && !findParticipant(patch, this.#account)
    if (!this.#isStandard && Object.values(overridesOf(after.content)).some(lacksGuest))
      throw invalidProperties('An exception has other participants, but not this one.', 'participants')
    if (!this.#isStandard && replacesEnd(before.content, after.content))
      throw invalidProperties('Cannot modify property DURATION', 'participants')
    // If somebody is invited under two addresses, Stalwart picks one at random. This is always the one without a reply.
    const own = this.#account.calendars.identities.all().map((identity) => toLogin(identity.calendarAddress))
    const invited = participantsOf(after.content).filter(([, guest]) => own.includes(toLogin(guest.calendarAddress)))
    if (!this.#isStandard && invited.length > 1) return
    const organizerLogin = toLogin(after.content.organizerCalendarAddress)
    const organizer = this.#store.findByLogin(organizerLogin)
    const { uid } = after.content
    const event = organizer?.calendars.events.all().find(({ content }) => content.uid === uid)
    for (const reply of repliesBetween(before.content, after.content, this.#account)) {
      const content = replyContent(after.content, reply)
      this.#mail([organizerLogin], content, 'REPLY', OUTCOMES[String(reply.guest.participationStatus)] ?? 'Reply')
      if (!organizer || !event) continue
      event.content = withGuestReply(event.content, reply)
      organizer.calendars.events.recordUpdate(event.id)
      this.#addNotification(organizer, 'updated', event, content)
    }
  }

  #addNotification(user: Account, type: 'created' | 'updated', event: CalendarEvent, content: JsonObject): void {
    const { notifications } = user.calendars
    notifications.add({
      id: notifications.newId(),
      created: formatTime(this.#store.clock.now()),
      type,
      changedBy: this.#account,
      calendarEventId: event.id,
      event: content,
    })
  }

  #mail(
    to: string[],
    content: JsonObject,
    method: 'REQUEST' | 'CANCEL' | 'REPLY',
    subjectPrefix: string,
    now = this.#store.clock.now(),
  ): void {
    const envelope = {
      mailFrom: { email: this.#account.login, parameters: null },
      rcptTo: to.map((email) => ({ email, parameters: null })),
    }
    const emptyIds = { id: '', identityId: '', emailId: '', threadId: '' }
    const submission = { ...emptyIds, envelope, sendAt: now, undoStatus: 'pending' as const, refused: new Map() }
    this.#store.outbox.add(
      this.#account,
      submission,
      invitationMail({ from: this.#account, to, content, method, subjectPrefix, now }),
    )
  }
}

/** Adds the guest's own alerts to the organizer's exceptions. */
function withGuestAlerts(newContent: JsonObject, existing: JsonObject): JsonObject {
  const guestOverrides = overridesOf(existing)
  const overrides = Object.entries(overridesOf(newContent)).map(([recurrenceId, patch]) => {
    const alerts = patch.excluded ? undefined : guestOverrides[recurrenceId]?.alerts
    return [recurrenceId, alerts === undefined ? patch : { ...patch, alerts }]
  })
  return overrides.length > 0 ? { ...newContent, recurrenceOverrides: Object.fromEntries(overrides) } : newContent
}

function receivesNoUpdates(
  event: JsonObject,
  [id, { expectReply, participationStatus }]: [string, JsonObject],
): boolean {
  return expectReply === false || (participationStatus === 'declined' && !forcedParticipantIds(event).includes(id))
}

const FORCED_PATH = /^participants\/(.*)\/calendarAddress$/

/** Returns the ids of participants who are notified in any case, because the file form has SCHEDULE-FORCE-SEND. */
function forcedParticipantIds(event: JsonObject): string[] {
  return convertedPropertyEntries(event).flatMap(([name, conversion]) =>
    isForcedSending(conversion) ? [unescapePointer(FORCED_PATH.exec(name)?.[1] ?? '')] : [],
  )
}

/** Removes SCHEDULE-FORCE-SEND, which applies to only one change. */
function withoutForcedSending(event: JsonObject): JsonObject {
  const { iCalendar, ...content } = event
  const remaining = Object.fromEntries(
    convertedPropertyEntries(event).filter(([, conversion]) => !isForcedSending(conversion)),
  )
  const overrides = Object.entries(overridesOf(content)).map(([recurrenceId, patch]) => [
    recurrenceId,
    withoutForcedSending(patch),
  ])
  return {
    ...content,
    ...(isObject(iCalendar) && { iCalendar: { ...iCalendar, convertedProperties: remaining } }),
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
  }
}

function convertedPropertyEntries({ iCalendar }: JsonObject): [string, unknown][] {
  const { convertedProperties } = objectOf(iCalendar)
  return Object.entries(objectOf(convertedProperties))
}

/** Whether an exception gets a duration instead of an end in its file. Stalwart takes that for a change of the meeting. */
function replacesEnd(before: JsonObject, after: JsonObject): boolean {
  const hasEnd = (patch: JsonObject) =>
    convertedPropertyEntries(patch).some(
      ([name, conversion]) => name === 'duration' && objectOf(conversion).name === 'dtend',
    )
  return Object.entries(overridesOf(after)).some(
    ([recurrenceId, patch]) => patch.duration && !hasEnd(patch) && hasEnd(overridesOf(before)[recurrenceId] ?? {}),
  )
}

const isForcedSending = (conversion: unknown) =>
  isObject(conversion) && isObject(conversion.parameters) && conversion.parameters['schedule-force-send'] !== undefined

/**
 * Whether a guest is notified of changed exceptions. New ones are only sent to guests who haven't replied to that
 * occurrence.
 */
function isAffected(login: string, before: ScheduledEvent, after: ScheduledEvent, recurrenceIds: string[]): boolean {
  return recurrenceIds.some((recurrenceId) =>
    participantsOf(overridesOf(after.content)[recurrenceId] ?? {}).some(
      ([id, guest]) =>
        toLogin(guest.calendarAddress) === login &&
        !receivesNoUpdates(overridesOf(after.content)[recurrenceId] ?? {}, [id, guest]) &&
        (overridesOf(before.content)[recurrenceId] !== undefined ||
          (guest.participationStatus ?? 'needs-action') === 'needs-action'),
    ),
  )
}

/** Returns a guest's event with the organizer's changes of single occurrences. */
function withExceptions(existing: JsonObject, newContent: JsonObject, recurrenceIds: string[]): JsonObject {
  const changed = Object.entries(overridesOf(newContent)).filter(([recurrenceId]) =>
    recurrenceIds.includes(recurrenceId),
  )
  return { ...existing, recurrenceOverrides: { ...overridesOf(existing), ...Object.fromEntries(changed) } }
}

function toCanceled({ sequence: _, ...content }: JsonObject): JsonObject {
  const overrides = Object.entries(overridesOf(content)).map(([recurrenceId, patch]) => [
    recurrenceId,
    patch.participants ? { ...patch, participants: content.participants, status: 'cancelled' } : patch,
  ])
  return {
    ...content,
    status: 'cancelled',
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
  }
}

/** Stalwart compares only the moments, so a guest keeps the old time zone of an event that still starts then. */
function knownStart({ start, timeZone }: JsonObject, newContent: JsonObject): JsonObject {
  if (!timeZone || !newContent.timeZone) return {}
  const [known, received] = [{ start, timeZone }, newContent].map((content) =>
    toZonedTime(String(content.start), String(content.timeZone)),
  )
  return known!.epochMilliseconds === received!.epochMilliseconds ? { start, timeZone } : {}
}
