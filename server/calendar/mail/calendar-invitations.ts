import type { EventScope } from '../../../shared/calendar/calendar.ts'
import type {
  InvitationAction,
  InvitationParticipant,
  InvitationResult,
  InvitationView,
} from '../../../shared/calendar/calendar-mail.ts'
import { applyOverride, overrideAt, overridesOf, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type Check, exactRecord, isAnything, oneOf } from '../../../shared/lib/record.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, isSameJson } from '../../lib/revision.ts'
import { LOCAL_TIME } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { normalizeCalendarAddress } from '../scheduling/calendar-address.ts'
import { ownAddresses, ownParticipants, statusOf } from '../scheduling/own-participants.ts'
import { isUnscheduled, replyMessage } from '../scheduling/scheduling-mail.ts'
import type { SchedulingMessage } from '../scheduling/scheduling-message.ts'
import { CalendarActions, isReplyRejected, memberIds, type Snapshot } from '../writing/calendar-actions.ts'
import { withoutMembers } from '../writing/stored-copies.ts'

/** What is to be answered, as it was listed. */
type Expected = Record<'uid' | 'scope' | 'recurrenceId', unknown>

const isAction = exactRecord<InvitationAction>({
  id: isCalendarId,
  selectionId: isAnything as Check<string>,
  uid: isAnything as Check<string>,
  revision: isRevision,
  scope: isAnything as Check<EventScope>,
  recurrenceId: isAnything as Check<string | null>,
  participantId: isCalendarId,
  status: oneOf('accepted', 'tentative', 'declined'),
})
/** What the mail server writes itself, and the reminders, which a guest or Tavro may set while an answer is on its way. */
const NOT_ANSWERED = ['@type', 'iCalendar', 'updated', 'sequence', 'alerts', 'useDefaultAlerts']

interface Invitation {
  snapshot: Snapshot
  series: JsonObject
  /** The date that is answered, or the series. */
  current: JsonObject
  participants: InvitationParticipant[]
  /** Why it cannot be answered. */
  reason: string
}

const A_DAY = 86_400_000
/** Answers that are in the calendar, but whose letter may not have left. */
const lettersOf = perSignIn(
  () => new ExpiringCache<{ status: string; letter: SchedulingMessage }>({ lifetimeMs: A_DAY, maxSize: 100 }),
)
/** Once the organizer has changed the event, another answer is due. */
const letterKey = ({ id, baseEventId, recurrenceId, sequence = 0, start }: JsonObject, participantId: string) =>
  JSON.stringify([baseEventId || id, recurrenceId, sequence, start, participantId])

const invalid = (message: string) => new Failure(400, 'INVALID_INVITATION', message)
const changed = () =>
  new Failure(409, 'INVITATION_CHANGED', 'This invitation changed elsewhere. Reload it before responding.')
const OTHER_DATE =
  'You were invited to several dates of this series one by one, and this server can answer only the first. Answer this one by email.'
const LOST = 'INVITATION_UNVERIFIED'
const unverified = () =>
  new Failure(
    409,
    LOST,
    'Your response could not be verified. Reload the invitation to check it. It will not be sent again automatically.',
  )

const WRITE_FAILURES: WriteFailures = {
  changed,
  noResponse: unverified,
  rejected: () =>
    new Failure(
      403,
      'INVITATION_REJECTED',
      'The server rejected this response. Reload the invitation before trying again.',
    ),
}

/** Answers what others invite to; the mail server tells the organizer. */
export class CalendarInvitations {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  async invitation(selectionId: unknown, expected: Expected): Promise<InvitationView> {
    const found = await this.#resolve(selectionId, expected)
    if (!found) return { available: false }
    const { series, participants, reason } = found
    const { organizerCalendarAddress: organizer } = series
    return {
      available: true,
      id: String(series.id),
      selectionId: String(selectionId),
      uid: String(series.uid),
      revision: revisionOf(series),
      scope: expected.scope === 'occurrence' ? 'occurrence' : 'series',
      recurrenceId: expected.recurrenceId ? String(expected.recurrenceId) : null,
      participants,
      organizer: typeof organizer === 'string' ? organizer : '',
      canRespond: reason === '',
      reason,
    }
  }

  /** Sends an answer once; the same answer again finds what it did before. */
  async respond(action: unknown): Promise<InvitationResult> {
    if (!isAction(action)) throw invalid('Choose Accept, Tentative or Decline for this invitation.')
    const { id, participantId, status, revision, scope } = action
    const found = await this.#resolve(action.selectionId, action)
    if (found?.series.id !== id) throw changed()
    const { snapshot, series, current, participants, reason } = found
    if (reason) throw new Failure(403, 'INVITATION_UNAVAILABLE', reason)
    const own = participants.find((participant) => participant.participantId === participantId)
    if (!own) throw new Failure(403, 'INVITATION_IDENTITY', 'Choose one of your invited calendar identities.')
    if (own.status === status && !own.hasOpenDates) return { id, unchanged: true }
    if (revisionOf(series) !== revision) throw changed()

    const patch =
      scope === 'occurrence'
        ? await this.#answeredDate(series, current, action, snapshot)
        : await this.#answeredSeries(series, action, snapshot)
    const isOurs = await this.#keep(action, found, patch)
    const { organizerCalendarAddress } = series
    if (isOurs) await this.#mail(action, { ...current, organizerCalendarAddress })
    await this.#verify(applyOverride(series, patch), current, action)
    return { id, notification: 'requested' }
  }

  /** Writes an answer into the calendar; gives whether it is left to us to tell the organizer. */
  async #keep(
    action: InvitationAction,
    { snapshot, series, current }: Invitation,
    patch: JsonObject,
  ): Promise<boolean> {
    const isUntold = awaitLater(isUnscheduled(this.#actions, series))
    const write = (sendSchedulingMessages: boolean, words: WriteFailures, isOurs: Promise<boolean> | true) => {
      const written = {
        ...this.#actions.written(snapshot, { sendSchedulingMessages }),
        basis: { reread: () => this.#stillHolds(series, patch) },
      }
      return this.#actions.update(written, action.id, patch, words).catch(async (error) => {
        // Who answers again finds the answer there, and the organizer would never hear of it.
        if (!(error instanceof Failure) || error.code !== LOST || !(await isOurs)) throw error
        await this.#verify(applyOverride(series, patch), current, action)
      })
    }
    let isBarred = false
    const rejected = (error: JsonObject) => {
      isBarred = isReplyRejected(error)
      return WRITE_FAILURES.rejected(error)
    }
    await write(true, { ...WRITE_FAILURES, rejected }, isUntold).catch((error) => {
      if (!isBarred) throw error
      return write(false, WRITE_FAILURES, true)
    })
    return isBarred || isUntold
  }

  /** An answer that could not leave counts as none until it is given again: then the same letter goes on. */
  async #mail({ participantId, status }: InvitationAction, current: JsonObject): Promise<void> {
    const { session } = this.#actions.calendars.connection
    const key = letterKey(current, participantId)
    const known = lettersOf(session).get(key)
    const place = participantAt(current, participantId)
    const letter = known?.status === status ? known.letter : replyMessage(this.#actions, current, place, status)
    lettersOf(session).set(key, { status, letter })
    await letter.send()
    lettersOf(session).delete(key)
  }

  #asHeard(participant: InvitationParticipant, event: JsonObject): InvitationParticipant {
    const { session } = this.#actions.calendars.connection
    const waiting = lettersOf(session).get(letterKey(event, participant.participantId))
    return waiting?.status === participant.status ? { ...participant, status: 'needs-action' } : participant
  }

  async #resolve(selectionId: unknown, { uid, scope, recurrenceId }: Expected): Promise<Invitation | undefined> {
    const isDate = scope === 'occurrence'
    const isNamed = recurrenceId ? typeof recurrenceId === 'string' && LOCAL_TIME.test(recurrenceId) : !isDate
    if (!isCalendarId(selectionId) || !isCalendarId(uid) || !(isDate || scope === 'series') || !isNamed)
      throw invalid('Choose an invitation and response scope.')
    const { row, base: series, snapshot } = await this.#actions.selected(selectionId, { uid, recurrenceId })
    if (row?.uid !== uid || (row.recurrenceId || null) !== (recurrenceId || null) || series?.uid !== uid)
      throw changed()
    if (series['@type'] === 'Task' || series.isOrigin !== false) return undefined

    const current = isDate ? row : series
    const identities = await this.#actions.identities().catch(identitiesMissing)
    const named = ownParticipants(current, ownAddresses(identities))
    if (named.length === 0) return undefined
    const { isStalwart } = this.#actions.calendars
    const participants = named.map((one) => {
      const participant = this.#asHeard(one, current)
      if (isDate) return withOpenSeries(participant, series)
      return isStalwart ? withOpenDates(participant, series) : participant
    })
    // Of several dates without their series Stalwart changes the first alone.
    const isFirst = !series.recurrenceId || !row.recurrenceId
    const reason = isFirst ? await this.#reason(series, current, isDate) : OTHER_DATE
    return { snapshot, series, current, participants, reason }
  }

  async #reason(series: JsonObject, current: JsonObject, isDate: boolean): Promise<string> {
    const { calendars } = this.#actions
    const { sending, sendRecipientAllowlist: allowed } = calendars.connection.server
    if (current.status === 'cancelled') return 'This event has been cancelled.'
    if (series.isDraft) return 'This invitation is still a draft.'
    // It would show this one day in place of the whole series.
    if (calendars.isStalwart && isDate && (series.showWithoutTime === true || current.showWithoutTime === true))
      return 'This server cannot reliably send a response for one occurrence. You can still respond to the entire series.'
    const { items } = await calendars.calendars()
    const rights = memberIds(series).map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    if (rights.length === 0 || !rights.every((may) => may?.mayReadItems && (may.mayRSVP || may.mayWriteAll)))
      return 'This calendar does not allow invitation responses.'
    if (sending !== true) return 'Invitation responses are not enabled for this connection.'
    const organizer = normalizeCalendarAddress(series.organizerCalendarAddress)
    if (!organizer) return 'The invitation has no verified organizer reply address.'
    const ofDates = Object.values(overridesOf(series)).map((patch) => applyOverride(series, patch))
    if (ofDates.some((date) => normalizeCalendarAddress(date.organizerCalendarAddress) !== organizer))
      return 'This invitation has inconsistent organizer information. Reload it before responding.'
    if (allowed && !allowed.some((address) => normalizeCalendarAddress(`mailto:${address}`) === organizer))
      return 'This test connection can reply only to its configured disposable recipients.'
    return ''
  }

  /**
   * Where exceptions stand alone, one that did not name the organizer would make the guest the host of the whole event. In
   * one that is there already a guest may write nothing but the answer.
   */
  async #answeredDate(
    series: JsonObject,
    date: JsonObject,
    action: InvitationAction,
    { state }: Snapshot,
  ): Promise<JsonObject> {
    if (!this.#actions.calendars.isStalwart) return answeredDate(series, date, action)
    const { participantId } = action
    const own = participantAt(date, participantId)
    const placed = await this.#actions.inSingleZone(series, state)
    const known = withAnswer(overrideAt(placed, date.recurrenceId) ?? {}, own, action)
    const participants = { ...(date.participants as JsonObject), [participantId]: answered(own, action) }
    const { organizerCalendarAddress } = series
    const exception = known ?? exceptionWith(placed, date, { participants, organizerCalendarAddress }, true)
    return { recurrenceOverrides: { ...overridesOf(placed), [String(date.recurrenceId)]: exception } }
  }

  /**
   * The answer to all dates. Where exceptions stand alone, it also goes into each that had the same answer as the series,
   * or none yet: its organizer may have moved it since.
   */
  async #answeredSeries(series: JsonObject, action: InvitationAction, { state }: Snapshot): Promise<JsonObject> {
    const answer = answerMembers(action)
    if (!this.#actions.calendars.isStalwart || !series.recurrenceOverrides) return answer
    const own = participantAt(series, action.participantId)
    const isShared = (place: JsonObject) => [statusOf(own), 'needs-action'].includes(statusOf(place))
    const { recurrenceOverrides } = withOverrides(
      await this.#actions.inSingleZone(series, state),
      (exception) => withAnswer(exception, own, action, isShared) ?? exception,
    )
    return { ...answer, recurrenceOverrides }
  }

  /** The present state, if only reminders have changed since the invitation was read, and the answer leaves them alone. */
  async #stillHolds(before: JsonObject, { recurrenceOverrides }: JsonObject): Promise<string | undefined> {
    const { list, state } = await this.#actions.snapshot(String(before.id))
    const [now] = list
    const isKept = !recurrenceOverrides || isSameJson(now?.recurrenceOverrides, before.recurrenceOverrides)
    return now && isKept && revisionOf(now) === revisionOf(before) ? state : undefined
  }

  async #verify(expected: JsonObject, current: JsonObject, action: InvitationAction): Promise<void> {
    const { saved, state } = await this.#actions.readBack(action.id, unverified)
    if (saved?.uid !== action.uid) throw unverified()
    const [kept, wanted] = [withoutMembers(saved, NOT_ANSWERED), withoutMembers(expected, NOT_ANSWERED)]
    if (!this.#actions.holds(kept, wanted)) throw unverified()
    if (action.scope === 'series') return
    const date = await this.#actions.verifyOccurrence(saved, current, state)
    if (statusOf(participantAt(date, action.participantId)) !== action.status) throw unverified()
  }
}

/** The revision of what a guest is asked. */
const revisionOf = (event: JsonObject) => eventFingerprint(withoutMembers(event, NOT_ANSWERED))

function identitiesMissing(error: unknown): never {
  throw error instanceof Failure && error.code === 'EVENT_UNCERTAIN' ? unverified() : error
}

/** Where exceptions stand alone, the answer to the series has to be given again for those that changed. */
function withOpenDates(participant: InvitationParticipant, series: JsonObject): InvitationParticipant {
  const isOpen = (date: JsonObject) => date.excluded !== true && isUnanswered(participant, date)
  const hasOpenDates = participant.status !== 'needs-action' && Object.values(overridesOf(series)).some(isOpen)
  return { ...participant, ...(hasOpenDates && { hasOpenDates }) }
}

/** Who opens a new series in the calendar, and answers the date that is shown, has said nothing to the others. */
function withOpenSeries(participant: InvitationParticipant, series: JsonObject): InvitationParticipant {
  // Who was asked to single dates has no others.
  const isSeriesOpen = !series.recurrenceId && isUnanswered(participant, series)
  return { ...participant, ...(isSeriesOpen && { isSeriesOpen }) }
}

function isUnanswered({ address }: InvitationParticipant, { participants }: JsonObject): boolean {
  const own = normalizeCalendarAddress(address)
  return Object.values(asObject(participants)).some(
    (place) =>
      isObject(place) && normalizeCalendarAddress(place.calendarAddress) === own && statusOf(place) === 'needs-action',
  )
}

function participantAt({ participants }: JsonObject, id: string): JsonObject {
  const place = isObject(participants) && Object.hasOwn(participants, id) ? participants[id] : undefined
  return asObject(place)
}

/** That no further reply is expected stays unsaid: the mail server would tell this guest nothing more of the meeting. */
const answered = (participant: JsonObject, { status }: InvitationAction): JsonObject => ({
  ...participant,
  participationStatus: status,
})

/** An exception with the answer of a guest who has a place in it, under whatever key. */
function withAnswer(
  exception: JsonObject,
  { calendarAddress: own }: JsonObject,
  action: InvitationAction,
  isMeant: (place: JsonObject) => boolean = () => true,
): JsonObject | undefined {
  const places = Object.entries(asObject(exception.participants))
  const isOwn = (place: unknown): place is JsonObject =>
    isObject(place) &&
    normalizeCalendarAddress(place.calendarAddress) === normalizeCalendarAddress(own) &&
    isMeant(place)
  if (!places.some(([, place]) => isOwn(place))) return undefined
  const participants = places.map(([id, place]) => [id, isOwn(place) ? answered(place, action) : place])
  return { ...exception, participants: Object.fromEntries(participants) }
}

const placeOf = ({ participantId }: InvitationAction) => `participants/${escapePointer(participantId)}`

function answerMembers(action: InvitationAction): JsonObject {
  return { [`${placeOf(action)}/participationStatus`]: action.status }
}

/** An exception that holds the answer in the way in which it holds its guests, and all else as it was. */
function answeredDate(series: JsonObject, { start }: JsonObject, action: InvitationAction): JsonObject {
  const { participantId } = action
  const recurrenceId = String(action.recurrenceId)
  const before = overrideAt(series, recurrenceId)
  const guest = answered(participantAt(occurrenceAt(series, recurrenceId, before, false), participantId), action)
  const answer = isObject(before?.participants)
    ? { participants: { ...before.participants, [participantId]: guest } }
    : before && Object.hasOwn(before, placeOf(action))
      ? { [placeOf(action)]: guest }
      : answerMembers(action)
  return { recurrenceOverrides: { ...overridesOf(series), [recurrenceId]: { start, ...before, ...answer } } }
}
