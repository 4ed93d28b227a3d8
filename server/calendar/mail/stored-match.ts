import type { MailCalendarMatch } from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectIn } from '../../jmap/responses.ts'
import { durationOf, eventSummary, isSeries } from '../entries/calendar-records.ts'
import { tzidOf } from '../entries/file-form.ts'
import { changeZone, haveSameOffsets, isLocalTime, isZone, localTime } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { durationInSeconds } from '../reading/event-changes.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { unlistedOccurrences } from '../recurrence/unlisted-occurrences.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { ownParticipants } from '../scheduling/own-participants.ts'
import { methodOf } from './mailed-entries.ts'
import { cancellationRecurrenceId, isStoredAlone, separateForwarded } from './mailed-occurrences.ts'
import { isOutdated, messageTimeOf, updateTimeOf } from './versions.ts'

const MAX_OCCURRENCES = 100
const OTHER_OCCURRENCE_REASON =
  'Your calendar already has another single occurrence of this series, and this server cannot store a second one. Respond to this invitation by email.'
const ONLY_OCCURRENCE_REASON =
  'Your calendar has only a single occurrence of this series. Open it and remove it from your calendar to respond to the entire series.'
const OWN_ENTRY_REASON =
  'Your calendar has an entry of your own for this meeting. Delete it in Calendar to respond to this invitation.'
export const UPDATE_REASON =
  'This message and your current calendar entry differ. Open the calendar entry to review its latest details.'
/** For files that aren't invitations, such as one that the sender has forwarded again after moving the event. */
const OTHER_TIME_REASON =
  'Your calendar has another time or title for this event. Change it in Calendar, or delete it there and add this one.'

/** The stored entry that matches a mailed one. */
export interface StoredMatch {
  exists: boolean
  event?: JsonObject
  /** The series of a mailed occurrence, which may have been deleted. */
  series?: JsonObject
  /** Why the user can't respond or update the calendar. */
  reason?: string
}

/** Finds the stored event that matches a mailed one. A forwarded occurrence may have been added as a separate event. */
export async function findStored(calendars: CalendarsJmap, entry: JsonObject): Promise<StoredMatch> {
  if (entry['@type'] === 'Task') return { exists: false }
  const stored = await findStoredEntry(calendars, entry)
  const separate = separateForwarded(entry, Boolean(stored.series?.recurrenceId))
  return stored.event || stored.reason || separate === entry ? stored : findStoredEntry(calendars, separate)
}

async function findStoredEntry(calendars: CalendarsJmap, entry: JsonObject): Promise<StoredMatch> {
  const { uid } = entry
  const args = { filter: { uid }, expandRecurrences: false, limit: 2, calculateTotal: true }
  const query = calendars.call('CalendarEvent/query', args)
  const [{ ids, total }, read] = await Promise.all([
    query,
    calendars.call('CalendarEvent/get', { ids: resultReference(query, '/ids') }),
  ])
  const isAmbiguous = !Array.isArray(ids) || ids.length > 1 || Number(total) > 1
  if (isAmbiguous)
    return { exists: true, reason: 'More than one calendar entry has this identity. Review it in Calendar.' }
  if (ids.length === 0) return { exists: Number(total) > 0 }
  const entryRead = objectIn(read, String(ids[0]))
  if (!entryRead || entryRead.uid !== uid) return { exists: true }
  const { list } = await calendars.restoreEntries({ state: String(read.state), list: [entryRead] })
  const event = list[0]!
  if (!entry.recurrenceId || isStoredAlone(entry, event, calendars.isStalwart)) {
    const isOnlyOccurrence = !entry.recurrenceId && event.recurrenceId && methodOf(entry) === 'request'
    return { exists: true, event: asSingleEvent(event), reason: isOnlyOccurrence ? ONLY_OCCURRENCE_REASON : '' }
  }
  const recurrenceId = recurrenceIdIn(entry, event, calendars.isStalwart)
  const stored = { exists: true, series: event, ...(await findStoredOccurrence(calendars, event, recurrenceId)) }
  const isOtherOccurrence = event.recurrenceId && !stored.event && methodOf(entry) === 'request'
  return isOtherOccurrence ? { reason: OTHER_OCCURRENCE_REASON, ...stored } : stored
}

/** The recurrence id of a mailed occurrence in the time zone of its series. */
function recurrenceIdIn(entry: JsonObject, series: JsonObject, isStalwart: boolean): unknown {
  try {
    return cancellationRecurrenceId(entry, series, isStalwart)
  } catch {
    return entry.recurrenceId
  }
}

async function findStoredOccurrence(
  calendars: CalendarsJmap,
  series: JsonObject,
  recurrenceId: unknown,
): Promise<Omit<StoredMatch, 'exists'>> {
  const day = dayOf(recurrenceId)
  if (!day) return { reason: 'The occurrence date could not be read.' }
  const { uid, id } = series
  const timeZone = typeof series.timeZone === 'string' && series.timeZone ? series.timeZone : 'UTC'
  // A moved occurrence is listed at its new time, which may be in another time zone.
  const listedDay = dayOf(overrideAt(series, recurrenceId)?.start) ?? day
  const filter = {
    uid,
    after: `${listedDay.subtract({ days: 1 })}T00:00:00`,
    before: `${listedDay.add({ days: 2 })}T00:00:00`,
  }
  const query = calendars.call('CalendarEvent/query', {
    filter,
    timeZone,
    expandRecurrences: true,
    limit: MAX_OCCURRENCES,
  })
  const { list } = await calendars.readEvents(resultReference(query, '/ids'), timeZone)
  const unlisted = calendars.isStalwart ? unlistedOccurrences(series, filter.after, filter.before) : []
  const [occurrence, ...others] = [...list, ...unlisted].filter(
    (event) => event.uid === uid && event.recurrenceId === recurrenceId && event.baseEventId === id,
  )
  return occurrence && others.length === 0 ? { event: { ...series, ...occurrence } } : {}
}

function dayOf(recurrenceId: unknown): Temporal.PlainDate | undefined {
  try {
    return localTime(recurrenceId).toPlainDate()
  } catch {
    return undefined
  }
}

/**
 * Compares a mailed entry with the stored one, and decides whether the user can respond. `isGuest` says whether the
 * mailed one invites the user, who has the addresses `own`.
 */
export function matchFor(
  entry: JsonObject,
  { event, reason = '' }: StoredMatch,
  calendars: CalendarsJmap,
  { own, isGuest }: { own: ReadonlySet<string>; isGuest: boolean },
): { match: MailCalendarMatch | null; reason: string } {
  if (!event) return { match: null, reason }
  const organizer = organizerOf(entry)
  const method = methodOf(entry)
  // Such as when the user has handed a series over to a colleague, who now invites them.
  if (method === 'request' && organizer && !organizerOf(event)) return { match: null, reason: OWN_ENTRY_REASON }
  if (organizer && organizer !== organizerOf(event))
    return {
      match: null,
      reason: 'The calendar entry names a different organizer. This message has not changed it.',
    }
  const result = (canRespond: boolean, isCurrent: boolean, reason = '') => ({
    match: { accountId: calendars.accountId, event: eventSummary(event), canRespond, isCurrent },
    reason,
  })
  if (reason) return result(false, true, reason)

  // On Stalwart, an occurrence has the sequence of its series, not the one that its organizer has sent.
  const hasOwnSequence = !(calendars.isStalwart && entry.recurrenceId)
  const exception = overrideAt(event, event.recurrenceId)
  const isOlder =
    [event, exception ?? event].some((stored) => isOutdated(entry, stored, calendars.isStalwart)) ||
    updateTimeOf(entry) < messageTimeOf(exception)
  const isSameVersion = !hasOwnSequence || (!isOlder && (entry.sequence ?? 0) === (event.sequence ?? 0))
  const isSameTime = hasSameTimeAndTitle(entry, event)
  const isSame = isSameTime && isSameVersion
  const isCurrent = isOlder || (isSame && hasSameDetails(entry, event))
  if (method === 'request') {
    const isOpen = event.isOrigin === false && !isCancelled(event) && organizer !== ''
    // Somebody else had forwarded their own invitation before.
    const isNewGuest = isGuest && ownParticipants(event, own).length === 0
    const hasSameStatus = isCancelled(entry) === isCancelled(event)
    return result(
      isSame && isOpen && !isNewGuest,
      isOlder || (isCurrent && !isNewGuest),
      isSame && hasSameStatus ? '' : UPDATE_REASON,
    )
  }
  if (method !== 'publish' || isSameTime) return result(false, isCurrent)
  return result(false, isCurrent, isOlder ? UPDATE_REASON : OTHER_TIME_REASON)
}

const isCancelled = ({ status }: JsonObject) => status === 'cancelled'

function hasSameDetails(one: JsonObject, other: JsonObject): boolean {
  const textOf = ({ description }: JsonObject) => String(description ?? '').trim()
  return (
    eventSummary(one).location === eventSummary(other).location &&
    textOf(one) === textOf(other) &&
    isCancelled(one) === isCancelled(other)
  )
}

function hasSameTimeAndTitle(one: JsonObject, other: JsonObject): boolean {
  const isAllDay = one.showWithoutTime === true
  const [duration, otherDuration] = [one, other].map((event) => durationInSeconds(durationOf(event), one.start))
  return (
    String(one.title ?? '') === String(other.title ?? '') &&
    duration === otherDuration &&
    isAllDay === (other.showWithoutTime === true) &&
    (isAllDay ? one.start === other.start : isSameStart(one, other))
  )
}

function isSameStart({ timeZone: mailed, start }: JsonObject, stored: JsonObject): boolean {
  const { timeZone } = stored
  // A time zone that only the calendar file defines is resolved in the mailed entry, but missing in the stored one.
  const isSameZone = (mailed ?? null) === (timeZone ?? null) || (!timeZone && tzidOf(stored) !== undefined)
  if (isSameZone) return start === stored.start
  if (!isZone(mailed) || !isZone(timeZone) || !isLocalTime(start)) return false
  if (!isSeries(stored) || stored.recurrenceId) return changeZone(start, mailed, timeZone) === stored.start
  return start === stored.start && haveSameOffsets(mailed, timeZone, start)
}

/** Whether a mailed entry invites the user, who has these addresses. A group of theirs may have organized it. */
export function isInvited(entry: JsonObject, own: ReadonlySet<string>, isFromGroup: boolean): boolean {
  const organizer = organizerOf(entry)
  const isOrganizedElsewhere = organizer !== '' && (!own.has(organizer) || isFromGroup)
  return methodOf(entry) === 'request' && isOrganizedElsewhere && ownParticipants(entry, own).length > 0
}
