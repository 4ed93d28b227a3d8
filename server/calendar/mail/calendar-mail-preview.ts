import type {
  MailCalendarItem,
  MailCalendarMatch,
  MailCalendarPreview,
} from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { objectIn, shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { eventSummary, isSeries, participantsOf } from '../entries/calendar-records.ts'
import { tzidOf } from '../entries/file-form.ts'
import { changeZone, haveSameOffsets, isLocalTime, isZone, localTime } from '../local-time.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { asSingleEvent } from '../recurrence/single-event.ts'
import { normalizeCalendarAddress, organizerOf } from '../scheduling/calendar-address.ts'
import { ownAddresses, ownParticipants } from '../scheduling/own-participants.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { isStoredDate } from './mailed-dates.ts'
import { hasUnreadDate, isWholeEvent, losesDays, mailedEntries, methodOf } from './mailed-entries.ts'

const MOST_LOCATIONS = 20
const MOST_PARTICIPANTS = 100
const MOST_DATES = 100
const OTHER_DATE =
  'Your calendar has another date of this series alone, and cannot take a second one. Answer this invitation by email.'
const OWN_DAYS =
  'Single days of this series were changed, which only an import can bring into your calendar. Download its file and import it there.'

interface Selection {
  messageId: unknown
  /** One calendar file; empty for all. */
  partId: unknown
  /** Where the entries are looked up; empty for nowhere. */
  calendarAccountId: unknown
}

/** What is stored of a mailed entry. */
interface Stored {
  exists: boolean
  event?: JsonObject
  reason?: string
}

/** Shows the calendar files of a message, and what can be done with them. */
export async function calendarMailPreview(
  connection: JmapConnection,
  accountId: unknown,
  { messageId, partId, calendarAccountId }: Selection,
  gone?: AbortSignal,
): Promise<MailCalendarPreview> {
  const isKnown = ({ id }: { id: string }) => id === calendarAccountId
  if (calendarAccountId && !connection.session.calendarAccounts.some(isKnown))
    throw new Failure(403, 'CALENDARS_UNAVAILABLE', 'Choose an available calendar account.')
  const { parts, entries } = await mailedEntries(new ReadOnlyJmap(connection, accountId), messageId, partId, gone)
  const calendars = calendarAccountId ? new CalendarsJmap(connection, calendarAccountId) : undefined
  const own = calendars && entries.some((entry) => methodOf(entry) === 'request') ? addressesIn(calendars) : undefined
  const items = entries.map(async (entry) => {
    await yieldToEventLoop()
    const stored = calendars && entry['@type'] !== 'Task' ? await storedEntry(calendars, entry) : { exists: false }
    const { match, reason } = matched(entry, stored, calendars)
    const isFree = calendars !== undefined && !stored.exists && reason === ''
    const hasOwnDays = isFree && calendars.isStalwart && !hasUnreadDate(entry) && losesDays(entry, entries)
    const canAdd = isFree && isWholeEvent(entry, entries, calendars.isStalwart)
    const canAnswer = canAdd && own !== undefined && isInvited(entry, await own)
    await yieldToEventLoop()
    return { ...shownEntry(entry), canAdd, canAnswer, match, reason: hasOwnDays ? OWN_DAYS : reason }
  })
  const name = parts.length > 1 ? 'Calendar invitations' : shortText(parts[0]?.name) || 'Calendar invitation'
  return { name, items: await Promise.all(items) }
}

/** Under which the user takes part in events; none where no answer could leave. */
async function addressesIn({ connection, accountId }: CalendarsJmap): Promise<ReadonlySet<string>> {
  const actions = new CalendarActions(connection, accountId, { looking: true })
  if (!actions.isWritable || connection.server.sending !== true) return new Set()
  return ownAddresses(await actions.identities().catch(() => []))
}

function isInvited(entry: JsonObject, own: ReadonlySet<string>): boolean {
  const organizer = organizerOf(entry)
  return (
    methodOf(entry) === 'request' && organizer !== '' && !own.has(organizer) && ownParticipants(entry, own).length > 0
  )
}

function shownEntry(entry: JsonObject): Omit<MailCalendarItem, 'canAdd' | 'canAnswer' | 'match' | 'reason'> {
  const places = isObject(entry.locations) ? Object.values(entry.locations).slice(0, MOST_LOCATIONS) : []
  return {
    sourceRevision: eventFingerprint(entry),
    event: eventSummary({ ...entry, id: '' }),
    method: methodOf(entry),
    organizer: organizerOf(entry),
    description: shortText(entry.description, 20_000),
    descriptionContentType: entry.descriptionContentType === 'text/html' ? 'text/html' : 'text/plain',
    locations: places.map((place) => (isObject(place) ? shortText(place.name) : '')).filter(Boolean),
    participants: participantsOf(entry)
      .slice(0, MOST_PARTICIPANTS)
      .map(({ name, calendarAddress: address, participationStatus }) => ({
        name: shortText(name),
        address: normalizeCalendarAddress(address),
        status: shortText(participationStatus, 40),
      })),
    task: entry['@type'] === 'Task',
  }
}

async function storedEntry(calendars: CalendarsJmap, entry: JsonObject): Promise<Stored> {
  const { uid } = entry
  const args = { filter: { uid }, expandRecurrences: false, limit: 2, calculateTotal: true }
  const query = calendars.call('CalendarEvent/query', args)
  const [{ ids, total }, read] = await Promise.all([
    query,
    calendars.call('CalendarEvent/get', { ids: resultReference(query, '/ids') }),
  ])
  const isUnclear = !Array.isArray(ids) || ids.length > 1 || Number(total) > 1
  if (isUnclear)
    return { exists: true, reason: 'More than one calendar entry has this identity. Review it in Calendar.' }
  if (ids.length === 0) return { exists: Number(total) > 0 }
  const found = objectIn(read, String(ids[0]))
  if (!found || found.uid !== uid) return { exists: true }
  const { list } = await calendars.restoreEntries({ state: String(read.state), list: [found] })
  const event = list[0]!
  if (isStoredDate(entry, event, calendars.isStalwart)) return { exists: true, event: asSingleEvent(event) }
  if (!entry.recurrenceId) return { exists: true, event }
  const stored = { exists: true, ...(await storedDate(calendars, event, entry.recurrenceId)) }
  const isOther = event.recurrenceId && !stored.event && methodOf(entry) === 'request'
  return isOther ? { reason: OTHER_DATE, ...stored } : stored
}

async function storedDate(
  calendars: CalendarsJmap,
  series: JsonObject,
  recurrenceId: unknown,
): Promise<Omit<Stored, 'exists'>> {
  const day = dayOf(recurrenceId)
  if (!day) return { reason: 'The occurrence date could not be read.' }
  const { uid, id } = series
  const timeZone = typeof series.timeZone === 'string' && series.timeZone ? series.timeZone : 'UTC'
  // A date that was moved is listed where it is now, and that may be told on the clock of another zone.
  const shown = dayOf(overrideAt(series, recurrenceId)?.start) ?? day
  const filter = {
    uid,
    after: `${shown.subtract({ days: 1 })}T00:00:00`,
    before: `${shown.add({ days: 2 })}T00:00:00`,
  }
  const query = calendars.call('CalendarEvent/query', { filter, timeZone, expandRecurrences: true, limit: MOST_DATES })
  const { list } = await calendars.readEvents(resultReference(query, '/ids'), timeZone)
  const [date, ...others] = list.filter(
    (date) => date.uid === uid && date.recurrenceId === recurrenceId && date.baseEventId === id,
  )
  return date && others.length === 0 ? { event: { ...series, ...date } } : {}
}

function dayOf(recurrenceId: unknown): Temporal.PlainDate | undefined {
  try {
    return localTime(recurrenceId).toPlainDate()
  } catch {
    return undefined
  }
}

function matched(
  entry: JsonObject,
  { event, reason = '' }: Stored,
  calendars: CalendarsJmap | undefined,
): { match: MailCalendarMatch | null; reason: string } {
  if (!event || !calendars) return { match: null, reason }
  const organizer = organizerOf(entry)
  if (organizer && organizer !== organizerOf(event))
    return {
      match: null,
      reason: 'The calendar entry names a different organizer. This message has not changed it.',
    }
  const isRequest = methodOf(entry) === 'request'
  // There a date has the count of its series, whatever its organizer counts.
  const isCounted = !(calendars.isStalwart && entry.recurrenceId)
  const isSame = saysTheSame(entry, event) && (!isCounted || (entry.sequence ?? 0) === (event.sequence ?? 0))
  const isOpen = event.isOrigin === false && event.status !== 'cancelled' && organizer !== ''
  return {
    match: {
      accountId: calendars.accountId,
      event: eventSummary(event),
      canRespond: isRequest && isSame && isOpen,
      isCurrent: isSame && describesTheSame(entry, event),
    },
    reason:
      isRequest && !isSame
        ? 'This message and your current calendar entry differ. Open the calendar entry to review its latest details.'
        : '',
  }
}

function describesTheSame(one: JsonObject, other: JsonObject): boolean {
  const textOf = ({ description }: JsonObject) => String(description ?? '').trim()
  return eventSummary(one).location === eventSummary(other).location && textOf(one) === textOf(other)
}

function saysTheSame(one: JsonObject, other: JsonObject): boolean {
  const texts = ['start', 'duration', 'title']
  return (
    texts.every((name) => String(one[name] ?? '') === String(other[name] ?? '')) &&
    (one.showWithoutTime === true) === (other.showWithoutTime === true) &&
    (one.showWithoutTime === true || isSameZone(one, other))
  )
}

/** A zone that only its file explains is one to the message, but none to the mail server. */
function isSameZone({ timeZone: mailed, start }: JsonObject, stored: JsonObject): boolean {
  const { timeZone } = stored
  if ((mailed ?? null) === (timeZone ?? null) || (!timeZone && tzidOf(stored) !== undefined)) return true
  if (!isZone(mailed) || !isZone(timeZone) || !isLocalTime(start)) return false
  return isSeries(stored) ? haveSameOffsets(mailed, timeZone, start) : changeZone(start, mailed, timeZone) === start
}
