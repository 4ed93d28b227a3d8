import type { InvitationAction } from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt, overridesOf, takesPlace, withOverrides } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { exceptionWith } from '../recurrence/series-exceptions.ts'
import { occurrenceAt } from '../recurrence/series-occurrences.ts'
import { calendarAddress } from '../scheduling/calendar-address.ts'
import { statusOf } from '../scheduling/own-participants.ts'
import type { CalendarActions, Snapshot } from '../writing/calendar-actions.ts'

/** The event that the user responds to. */
export interface RespondedEvent {
  series: JsonObject
  /** The occurrence to respond to, or the series. */
  current: JsonObject
  snapshot: Snapshot
}

/** Returns the change that saves the response of a guest. */
export function responsePatch(
  actions: CalendarActions,
  action: InvitationAction,
  { series, current, snapshot }: RespondedEvent,
): Promise<JsonObject> {
  return action.scope === 'occurrence'
    ? occurrencePatch(actions, series, current, action, snapshot)
    : seriesPatch(actions, series, action, snapshot)
}

/**
 * Returns the change that saves a response to one occurrence. On Stalwart, exceptions inherit nothing from their
 * series: without an organizer in the new exception, the guest would become the organizer of the whole event. In an
 * existing exception, a guest may change only their own status.
 */
async function occurrencePatch(
  actions: CalendarActions,
  series: JsonObject,
  occurrence: JsonObject,
  action: InvitationAction,
  { state }: Snapshot,
): Promise<JsonObject> {
  if (!actions.calendars.isStalwart) return standardOccurrencePatch(series, occurrence, action)
  const { participantId } = action
  const own = participantAt(occurrence, participantId)
  const normalized = await actions.inSingleZone(series, state)
  const existing = withResponse(overrideAt(normalized, occurrence.recurrenceId) ?? {}, own, action)
  const participants = { ...(occurrence.participants as JsonObject), [participantId]: withStatus(own, action) }
  const { organizerCalendarAddress } = series
  const exception = existing ?? exceptionWith(normalized, occurrence, { participants, organizerCalendarAddress }, true)
  return { recurrenceOverrides: { ...overridesOf(normalized), [String(occurrence.recurrenceId)]: exception } }
}

/**
 * Returns the change that saves a response to all occurrences. On Stalwart, exceptions inherit nothing, so it also
 * sets the status in those that had the same one as the series, or none, as after the organizer has moved them.
 */
async function seriesPatch(
  actions: CalendarActions,
  series: JsonObject,
  action: InvitationAction,
  { state }: Snapshot,
): Promise<JsonObject> {
  const patch = statusPatch(action)
  if (!actions.calendars.isStalwart || !series.recurrenceOverrides) return patch
  const own = participantAt(series, action.participantId)
  const hasSameStatus = (participant: JsonObject) => [statusOf(own), 'needs-action'].includes(statusOf(participant))
  const { recurrenceOverrides } = withOverrides(
    await actions.inSingleZone(series, state),
    // The organizer may have deleted a canceled occurrence. Stalwart would add an empty one for the reply.
    (exception) => (takesPlace(exception) && withResponse(exception, own, action, hasSameStatus)) || exception,
  )
  return { ...patch, recurrenceOverrides }
}

export function participantAt({ participants }: JsonObject, id: string): JsonObject {
  const participant = isObject(participants) && Object.hasOwn(participants, id) ? participants[id] : undefined
  return objectOf(participant)
}

/**
 * Leaves `expectReply` as it is: if it were false, the mail server would send this guest no more updates of the
 * meeting.
 */
const withStatus = (participant: JsonObject, { status }: InvitationAction): JsonObject => ({
  ...participant,
  participationStatus: status,
})

/** Sets the status of a guest in an exception, whatever their key is there. Returns undefined if they are not in it. */
function withResponse(
  exception: JsonObject,
  { calendarAddress: own }: JsonObject,
  action: InvitationAction,
  isIncluded: (participant: JsonObject) => boolean = () => true,
): JsonObject | undefined {
  const entries = Object.entries(objectOf(exception.participants))
  const isOwn = (participant: unknown): participant is JsonObject =>
    isObject(participant) &&
    calendarAddress(participant.calendarAddress) === calendarAddress(own) &&
    isIncluded(participant)
  if (!entries.some(([, participant]) => isOwn(participant))) return undefined
  const participants = entries.map(([id, participant]) => [
    id,
    isOwn(participant) ? withStatus(participant, action) : participant,
  ])
  return { ...exception, participants: Object.fromEntries(participants) }
}

const participantPointer = ({ participantId }: InvitationAction) => `participants/${escapePointer(participantId)}`

function statusPatch(action: InvitationAction): JsonObject {
  return { [`${participantPointer(action)}/participationStatus`]: action.status }
}

/**
 * Returns the change that saves a response to one occurrence on servers that follow the standard. It sets the status in
 * the form in which the exception already stores its participants.
 */
function standardOccurrencePatch(series: JsonObject, { start }: JsonObject, action: InvitationAction): JsonObject {
  const { participantId } = action
  const recurrenceId = String(action.recurrenceId)
  const before = overrideAt(series, recurrenceId)
  const guest = withStatus(participantAt(occurrenceAt(series, recurrenceId, before, false), participantId), action)
  const response = isObject(before?.participants)
    ? { participants: { ...before.participants, [participantId]: guest } }
    : before && Object.hasOwn(before, participantPointer(action))
      ? { [participantPointer(action)]: guest }
      : statusPatch(action)
  return { recurrenceOverrides: { ...overridesOf(series), [recurrenceId]: { start, ...before, ...response } } }
}
