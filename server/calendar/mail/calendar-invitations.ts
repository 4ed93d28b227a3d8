import type { EventScope } from '../../../shared/calendar/calendar.ts'
import type {
  InvitationAction,
  InvitationParticipant,
  InvitationResult,
  InvitationView,
} from '../../../shared/calendar/calendar-mail.ts'
import { applyOverride, overridesOf, takesPlace } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { type Check, exactRecord, isAnything, oneOf } from '../../../shared/lib/record.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { WriteFailures } from '../../jmap/object-write.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, same } from '../../lib/revision.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { changeZone, LOCAL_TIME } from '../local-time.ts'
import { isCalendarId } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { groupAddresses, isFromGroup, isGroupMember } from '../reading/group-meetings.ts'
import { calendarAddress } from '../scheduling/calendar-address.ts'
import { ownAddresses, ownParticipants, statusOf } from '../scheduling/own-participants.ts'
import { isUnscheduled, replyMessage } from '../scheduling/scheduling-mail.ts'
import type { SchedulingMessage } from '../scheduling/scheduling-message.ts'
import { CalendarActions, memberIds } from '../writing/calendar-actions.ts'
import { isReplyRejected, replyRejected } from '../writing/event-failures.ts'
import { withoutMembers } from '../writing/stored-copies.ts'
import { participantAt, type RespondedEvent, responsePatch } from './response-patch.ts'

/** The invitation as the user saw it. */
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
/** Members that the mail server sets itself, and reminders, which may change while a response is being sent. */
const IGNORED_MEMBERS = ['@type', 'iCalendar', 'updated', 'sequence', 'alerts', 'useDefaultAlerts']

interface Invitation extends RespondedEvent {
  participants: InvitationParticipant[]
  /** Why the user cannot respond; empty if they can. */
  reason: string
  /**
   * Whether Stalwart may send no reply, or a wrong one: it takes the user, their groups and the owner of a shared
   * calendar for one person. If several of these take part, for example because somebody is also invited with their team,
   * it picks one at random.
   */
  isAmbiguous: boolean
}

const DAY_MS = 86_400_000
/** Responses that are saved in the calendar, but whose reply to the organizer may not have been sent. */
const unsentRepliesOf = perSignIn(
  () => new ExpiringCache<{ status: string; message: SchedulingMessage }>({ lifetimeMs: DAY_MS, maxSize: 100 }),
)
/** Contains `sequence` and `start`, because the organizer expects a new reply after changing the event. */
const replyKey = ({ id, baseEventId, recurrenceId, sequence = 0, start }: JsonObject, participantId: string) =>
  JSON.stringify([baseEventId || id, recurrenceId, sequence, start, participantId])

const invalid = (message: string) => new Failure(400, 'INVALID_INVITATION', message)
const unavailable = (reason: string) => new Failure(403, 'INVITATION_UNAVAILABLE', reason)
const changed = () =>
  new Failure(409, 'INVITATION_CHANGED', 'This invitation changed elsewhere. Reload it before responding.')
const OTHER_OCCURRENCE_REASON =
  'You were invited to several single occurrences of this series, and this server can send a response only for the first. Respond to this one by email.'
const FORBIDDEN_REASON = 'This calendar does not allow invitation responses.'
const OWNER_REASON = 'Only the owner of this calendar can respond to this invitation.'
const UNVERIFIED = 'INVITATION_UNVERIFIED'
const unverified = () =>
  new Failure(
    409,
    UNVERIFIED,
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

/**
 * Responds to invitations. Usually, the mail server sends the reply to the organizer when the response is saved.
 * Otherwise, Tavro sends it.
 */
export class CalendarInvitations {
  readonly #actions: CalendarActions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#actions = new CalendarActions(connection, accountId)
  }

  async invitation(selectionId: unknown, expected: Expected): Promise<InvitationView> {
    const invitation = await this.#resolve(selectionId, expected)
    if (!invitation) return { available: false }
    const { series, participants, reason } = invitation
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

  /** Saves a response and informs the organizer. Repeating the same response changes and sends nothing. */
  async respond(action: unknown): Promise<InvitationResult> {
    if (!isAction(action)) throw invalid('Choose Accept, Tentative or Decline for this invitation.')
    const { id, participantId, status, revision, scope } = action
    const invitation = await this.#resolve(action.selectionId, action)
    if (invitation?.series.id !== id) throw changed()
    const { series, current, participants, reason } = invitation
    if (reason) throw unavailable(reason)
    const own = participants.find((participant) => participant.participantId === participantId)
    if (!own) throw new Failure(403, 'INVITATION_IDENTITY', 'Choose one of your invited calendar identities.')
    if (own.status === status && !own.hasOpenDates) return { id, unchanged: true }
    if (revisionOf(series) !== revision) throw changed()

    const patch = await responsePatch(this.#actions, action, invitation)
    const needsReply = await this.#save(action, invitation, patch)
    const answered = applyOverride(series, patch)
    const { organizerCalendarAddress, timeZone } = series
    if (needsReply)
      await this.#sendReply(
        action,
        { ...(scope === 'series' ? answered : current), organizerCalendarAddress },
        timeZone,
      )
    await this.#verify(answered, current, action)
    return { id, notification: 'requested' }
  }

  /** Saves a response in the calendar. Returns whether Tavro has to send the reply to the organizer. */
  async #save(
    action: InvitationAction,
    { snapshot, series, current, isAmbiguous }: Invitation,
    patch: JsonObject,
  ): Promise<boolean> {
    const needsReply = awaitLater(isAmbiguous ? Promise.resolve(true) : isUnscheduled(this.#actions, series))
    const write = (sendSchedulingMessages: boolean, willReply: Promise<boolean> | true) => {
      const writeTarget = {
        ...this.#actions.writeTarget(snapshot, { sendSchedulingMessages }),
        basis: { reread: () => this.#stateIfUnaffected(series, patch) },
      }
      const rejected = (error: JsonObject) => {
        if (!sendSchedulingMessages || !isReplyRejected(error)) return WRITE_FAILURES.rejected(error)
        // Tavro can't send the reply instead, and the organizer would never hear of a response that is only saved.
        return this.#isShared ? unavailable(OWNER_REASON) : replyRejected()
      }
      const failures = { ...WRITE_FAILURES, rejected }
      return this.#actions.update(writeTarget, action.id, patch, failures).catch(async (error) => {
        // Verify it here: a retry would find the response saved, and the organizer would never receive a reply.
        if (!(error instanceof Failure) || error.code !== UNVERIFIED || !(await willReply)) throw error
        await this.#verify(applyOverride(series, patch), current, action)
      })
    }
    try {
      await write(!isAmbiguous && !(await isFromGroup(this.#actions.calendars, series)), needsReply)
      return await needsReply
    } catch (error) {
      if (!(error instanceof Failure && error.code === replyRejected().code)) throw error
      await write(false, true)
      return true
    }
  }

  /**
   * Sends the reply to the organizer. If that fails, the invitation is shown without a response, and the next attempt
   * continues with the same message.
   */
  async #sendReply(
    { participantId, status }: InvitationAction,
    current: JsonObject,
    seriesZone: unknown,
  ): Promise<void> {
    const { session } = this.#actions.calendars.connection
    const key = replyKey(current, participantId)
    const unsent = unsentRepliesOf(session).get(key)
    const participant = participantAt(current, participantId)
    const isAnswered = (guest: JsonObject) => statusOf(guest) === status
    const event = withRecurrenceIdInOwnZone(current, seriesZone)
    const message =
      unsent?.status === status ? unsent.message : replyMessage(this.#actions, event, participant, status, isAnswered)
    unsentRepliesOf(session).set(key, { status, message })
    await message.send()
    unsentRepliesOf(session).delete(key)
  }

  /** Resets the status of a participant whose reply has not been sent. */
  #withSentStatus(participant: InvitationParticipant, event: JsonObject): InvitationParticipant {
    const { session } = this.#actions.calendars.connection
    const unsent = unsentRepliesOf(session).get(replyKey(event, participant.participantId))
    return unsent?.status === participant.status ? { ...participant, status: 'needs-action' } : participant
  }

  async #resolve(selectionId: unknown, { uid, scope, recurrenceId }: Expected): Promise<Invitation | undefined> {
    const isOccurrence = scope === 'occurrence'
    const hasValidId = recurrenceId ? typeof recurrenceId === 'string' && LOCAL_TIME.test(recurrenceId) : !isOccurrence
    if (!isCalendarId(selectionId) || !isCalendarId(uid) || !(isOccurrence || scope === 'series') || !hasValidId)
      throw invalid('Choose an invitation and response scope.')
    const { row, base: series, snapshot } = await this.#actions.readSelected(selectionId, { uid, recurrenceId })
    if (row?.uid !== uid || (row.recurrenceId || null) !== (recurrenceId || null) || series?.uid !== uid)
      throw changed()
    if (series['@type'] === 'Task' || series.isOrigin !== false) return undefined

    const current = isOccurrence ? row : series
    const { isStalwart } = this.#actions.calendars
    const [respondents, identities, groups] = await Promise.all([
      this.#respondents(current),
      this.#actions.identities.ofUser(),
      // Nobody else can see to which groups the owner belongs.
      isStalwart && this.#isShared ? this.#actions.identities.ofGroups() : [],
    ]).catch(identitiesUnavailable)
    const ownGroups = await groupAddresses(this.#actions.calendars)
    const invited = ownParticipants(current, ownAddresses(respondents), ownGroups)
    if (invited.length === 0) return undefined
    const participants = invited.map((each) => {
      const participant = this.#withSentStatus(each, current)
      if (isOccurrence) return withOpenSeries(participant, series)
      return isStalwart ? withOpenOccurrences(participant, series) : participant
    })
    const own = ownAddresses([...respondents, ...identities, ...groups])
    const isAmbiguous = isStalwart && own.intersection(involvedAddresses(series)).size > 1
    // If several occurrences are stored without their series, Stalwart can change only the first.
    const isFirst = !series.recurrenceId || !row.recurrenceId
    const reason = isFirst
      ? await this.#unavailableReason({ series, current, isAmbiguous }, isOccurrence)
      : OTHER_OCCURRENCE_REASON
    // People who may only read a shared calendar aren't asked to respond for its owner.
    if (reason === FORBIDDEN_REASON && this.#isShared) return undefined
    return { snapshot, series, current, participants, reason, isAmbiguous }
  }

  /** Returns the addresses that the user can respond for. The owner of a shared calendar may be invited with an alias. */
  async #respondents(event: JsonObject): Promise<JsonObject[]> {
    const owners = await this.#actions.identities.organizers()
    const isKnown = ownParticipants(event, ownAddresses(owners)).length > 0
    if (isKnown || !this.#isShared || !this.#actions.calendars.isStalwart) return owners
    return [...owners, ...(await this.#actions.identities.aliasesOfOwner(participantsOf(event)))]
  }

  /** Whether somebody else has shared this calendar with the user. */
  get #isShared(): boolean {
    const { connection, accountId } = this.#actions.calendars
    return accountId !== connection.session.primaryCalendarAccountId && !isGroupMember(connection, accountId)
  }

  async #unavailableReason(
    { series, current, isAmbiguous }: Pick<Invitation, 'series' | 'current' | 'isAmbiguous'>,
    isOccurrence: boolean,
  ): Promise<string> {
    const { calendars } = this.#actions
    const { sending, sendRecipientAllowlist: allowed } = calendars.connection.server
    if (current.status === 'cancelled') return 'This event has been cancelled.'
    if (series.isDraft) return 'This invitation is still a draft.'
    // Stalwart would show this day instead of the whole series.
    if (calendars.isStalwart && isOccurrence && (series.showWithoutTime === true || current.showWithoutTime === true))
      return 'This server cannot reliably send a response for one occurrence. You can still respond to the entire series.'
    const { items } = await calendars.calendars()
    const rights = memberIds(series).map((id) => items.find((calendar) => calendar.id === id)?.myRights)
    if (rights.length === 0 || !rights.every((may) => may?.mayReadItems && (may.mayRSVP || may.mayWriteAll)))
      return FORBIDDEN_REASON
    if (sending !== true) return 'Invitation responses are not enabled for this connection.'
    const organizer = calendarAddress(series.organizerCalendarAddress)
    if (!organizer) return 'The invitation has no verified organizer reply address.'
    const exceptions = Object.values(overridesOf(series)).map((patch) => applyOverride(series, patch))
    if (exceptions.some((exception) => calendarAddress(exception.organizerCalendarAddress) !== organizer))
      return 'This invitation has inconsistent organizer information. Reload it before responding.'
    if (allowed && !allowed.some((address) => calendarAddress(`mailto:${address}`) === organizer))
      return 'This test connection can reply only to its configured disposable recipients.'
    // Tavro can't send a reply in the name of the owner.
    const needsStalwart = calendars.isStalwart && this.#isShared
    if (needsStalwart && (isAmbiguous || (await isUnscheduled(this.#actions, series)))) return OWNER_REASON
    return ''
  }

  /** Returns the current state if nothing but reminders has changed, and `patch` doesn't overwrite those. */
  async #stateIfUnaffected(before: JsonObject, patch: JsonObject): Promise<string | undefined> {
    const { list, state } = await this.#actions.snapshot(String(before.id))
    const [current] = list
    const hasSameExceptions =
      !patch.recurrenceOverrides || same(current?.recurrenceOverrides, before.recurrenceOverrides)
    return current && hasSameExceptions && revisionOf(current) === revisionOf(before) ? state : undefined
  }

  async #verify(expected: JsonObject, current: JsonObject, action: InvitationAction): Promise<void> {
    const { saved, state } = await this.#actions.readBack(action.id, unverified)
    if (saved?.uid !== action.uid) throw unverified()
    const [actual, required] = [withoutMembers(saved, IGNORED_MEMBERS), withoutMembers(expected, IGNORED_MEMBERS)]
    if (!this.#actions.holds(actual, required)) throw unverified()
    if (action.scope === 'series') return
    const occurrence = await this.#actions.verifyOccurrence(saved, current, state)
    if (statusOf(participantAt(occurrence, action.participantId)) !== action.status) throw unverified()
  }
}

/** Identifies the version of an invitation that a guest responds to. */
const revisionOf = (event: JsonObject) => eventFingerprint(withoutMembers(event, IGNORED_MEMBERS))

/** The normalized addresses of the organizer and all other participants, also of single occurrences. */
function involvedAddresses(series: JsonObject): Set<string> {
  const participants = [series, ...Object.values(overridesOf(series))].flatMap(participantsOf)
  const addresses = [series.organizerCalendarAddress, ...participants.map((one) => one.calendarAddress)]
  return new Set(addresses.map(calendarAddress))
}

/** Returns an occurrence as replies need it, with its recurrenceId in its own time zone instead of that of its series. */
function withRecurrenceIdInOwnZone(occurrence: JsonObject, seriesZone: unknown): JsonObject {
  const { recurrenceId, timeZone } = occurrence
  if (!recurrenceId || !timeZone || !seriesZone) return occurrence
  return { ...occurrence, recurrenceId: changeZone(recurrenceId, String(seriesZone), String(timeZone)) }
}

function identitiesUnavailable(error: unknown): never {
  throw error instanceof Failure && error.code === 'EVENT_UNCERTAIN' ? unverified() : error
}

/**
 * Marks a participant who has responded to the series, but not to occurrences that were changed since. On Stalwart,
 * these don't inherit the response.
 */
function withOpenOccurrences(participant: InvitationParticipant, series: JsonObject): InvitationParticipant {
  const isPending = (exception: JsonObject) => takesPlace(exception) && needsAction(participant, exception)
  const hasOpenDates = participant.status !== 'needs-action' && Object.values(overridesOf(series)).some(isPending)
  return { ...participant, ...(hasOpenDates && { hasOpenDates }) }
}

/** Marks a participant who may have responded to this occurrence, but not to the series. */
function withOpenSeries(participant: InvitationParticipant, series: JsonObject): InvitationParticipant {
  // Somebody invited to a single occurrence has no series to respond to.
  const isSeriesOpen = !series.recurrenceId && needsAction(participant, series)
  return { ...participant, ...(isSeriesOpen && { isSeriesOpen }) }
}

function needsAction({ address }: InvitationParticipant, { participants }: JsonObject): boolean {
  const own = calendarAddress(address)
  return Object.values(objectOf(participants)).some(
    (participant) =>
      isObject(participant) &&
      calendarAddress(participant.calendarAddress) === own &&
      statusOf(participant) === 'needs-action',
  )
}
