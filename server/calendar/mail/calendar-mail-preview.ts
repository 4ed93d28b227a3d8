import type { MailCalendarItem, MailCalendarPreview } from '../../../shared/calendar/calendar-mail.ts'
import { overrideAt } from '../../../shared/calendar/calendar-overrides.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { eventSummary, participantsOf } from '../entries/calendar-records.ts'
import { updateCopiesFromGroups } from '../guests/own-copy.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { eventFingerprint } from '../reading/event-changes.ts'
import { isFromGroup } from '../reading/group-meetings.ts'
import { occurrences } from '../recurrence/occurrences.ts'
import { calendarAddress, organizerOf } from '../scheduling/calendar-address.ts'
import { ownAddresses } from '../scheduling/own-participants.ts'
import { CalendarActions } from '../writing/calendar-actions.ts'
import { isAddable, mailedEntries, methodOf } from './mailed-entries.ts'
import {
  hasAllDayExceptions,
  hasLostRecurrenceId,
  hasUnreadRecurrenceId,
  separateForwarded,
} from './mailed-occurrences.ts'
import { followsSeries, type NewerChange, newerChange } from './newer-change.ts'
import { findStored, isInvited, matchFor, type StoredMatch, UPDATE_REASON } from './stored-match.ts'

const MAX_LOCATIONS = 20
const MAX_PARTICIPANTS = 100
const DAY_MS = 86_400_000
const CHANGED_DAYS_REASON =
  'Some days of this all-day series were changed, so it cannot be added here. Download the calendar file, then import it in Calendar.'
const NEWER_MESSAGE_REASON =
  'The organizer has changed or cancelled this meeting in a newer message. Open that message to respond.'
const CHANGED_OCCURRENCES_REASON =
  'The organizer has changed or cancelled single dates in newer messages. Respond here first, then open those messages.'
/** The calendar can no longer add or update the series once it has a single date of it, or a newer version of one. */
const SERIES_FIRST_REASON =
  'An earlier message contains the whole series. If you want all its dates, open that one first.'

interface Selection {
  messageId: unknown
  /** Selects one calendar file; empty for all. */
  partId: unknown
  /** The account in which matching entries are looked up; empty for none. */
  calendarAccountId: unknown
}

/** Describes the entries in the calendar files of a message, and which actions are available for them. */
export async function calendarMailPreview(
  connection: JmapConnection,
  accountId: unknown,
  { messageId, partId, calendarAccountId }: Selection,
  signal?: AbortSignal,
): Promise<MailCalendarPreview> {
  const isSelected = ({ id }: { id: string }) => id === calendarAccountId
  if (calendarAccountId && !connection.session.calendarAccounts.some(isSelected))
    throw new Failure(403, 'CALENDARS_UNAVAILABLE', 'Choose an available calendar account.')
  const mail = new ReadOnlyJmap(connection, accountId)
  const { parts, entries } = await mailedEntries(mail, messageId, partId, signal)
  const calendars = calendarAccountId ? new CalendarsJmap(connection, calendarAccountId) : undefined
  const hasRequest = entries.some((entry) => methodOf(entry) === 'request')
  const addresses = calendars && hasRequest ? respondingAddresses(calendars) : new Set<string>()
  const items = entries.map(async (entry) => {
    await yieldToEventLoop()
    const found = calendars
      ? await findOptions(calendars, entry, entries, addresses)
      : { canAdd: false, canAnswer: false, match: null, reason: '' }
    const { stored, ...options } = await withOtherMessages(mail, messageId, entry, found)
    await yieldToEventLoop()
    const complete = withStoredRule(entry, stored)
    const visible =
      methodOf(entry) === 'reply'
        ? withOccurrenceTime(complete, stored)
        : withFirstOccurrence(separateForwarded(complete))
    return { ...toPreviewItem(visible), sourceRevision: eventFingerprint(entry), ...options }
  })
  const name = parts.length > 1 ? 'Calendar invitations' : shortText(parts[0]?.name) || 'Calendar invitation'
  return { name, items: await Promise.all(items) }
}

interface EntryOptions extends Pick<MailCalendarItem, 'canAdd' | 'canAnswer' | 'match' | 'reason'> {
  stored?: StoredMatch
}

/** Decides what the user can do with one of the `entries` of a message. */
async function findOptions(
  calendars: CalendarsJmap,
  entry: JsonObject,
  entries: JsonObject[],
  addresses: ReadonlySet<string> | Promise<ReadonlySet<string>>,
): Promise<EntryOptions> {
  const { isStalwart, connection } = calendars
  const isGroupMeeting = await isFromGroup(calendars, entry)
  // Otherwise, the user would compare the message with the old time until the reminder stream notices the change.
  if (isGroupMeeting) await updateCopiesFromGroups(connection).catch(() => {})
  const [stored, own] = await Promise.all([findStored(calendars, entry), addresses])
  const isGuest = isInvited(entry, own, isGroupMeeting)
  const { match, reason } = matchFor(entry, stored, calendars, { own, isGuest })
  if (stored.exists || reason) return { stored, canAdd: false, canAnswer: false, match, reason }
  const canAdd = isAddable(entry, entries, isStalwart)
  const hasChangedDays = isStalwart && !hasUnreadRecurrenceId(entry) && hasAllDayExceptions(entry, entries)
  return {
    canAdd,
    canAnswer: canAdd && isGuest,
    match,
    reason: hasChangedDays ? CHANGED_DAYS_REASON : '',
  }
}

/** Changes what the user can do with an entry if the organizer has sent other messages about it. */
async function withOtherMessages(
  mail: ReadOnlyJmap,
  messageId: unknown,
  entry: JsonObject,
  options: EntryOptions,
): Promise<EntryOptions> {
  if (!isOffer(entry, options)) return options
  const change = await newerChange(mail, messageId, entry, options.match?.event.title)
  if (change) return optionsAfter(change, options)
  const { canAdd, stored } = options
  const needsSeries = Boolean(entry.recurrenceId) && (canAdd || stored?.series !== undefined)
  const isSeriesOpen = needsSeries && (await followsSeries(mail, messageId, entry, stored?.series))
  return isSeriesOpen ? { ...options, reason: SERIES_FIRST_REASON } : options
}

/** Whether the user can take over a request into the calendar. */
const isOffer = (entry: JsonObject, { canAdd, match }: EntryOptions) =>
  methodOf(entry) === 'request' && organizerOf(entry) !== '' && (canAdd || match?.isCurrent === false)

/** What the user can still do with a request after a change in a newer message. */
function optionsAfter(change: NewerChange, options: EntryOptions): EntryOptions {
  if (change === 'occurrences') return { ...options, reason: options.reason || CHANGED_OCCURRENCES_REASON }
  const { match: stored } = options
  // Outlook sends a series first, and then its changed occurrences.
  if (change === 'series' && stored && stored.event.status !== 'cancelled') return options
  const match = stored && { ...stored, isCurrent: true }
  // With the same time, a response to this message is still right.
  const reason = match?.canRespond ? UPDATE_REASON : NEWER_MESSAGE_REASON
  return { canAdd: false, canAnswer: false, match, reason }
}

/** Returns the addresses with which the user can respond to invitations; none if no response can be sent. */
async function respondingAddresses({ connection, accountId }: CalendarsJmap): Promise<ReadonlySet<string>> {
  const actions = new CalendarActions(connection, accountId, { allowReadOnly: true })
  if (!actions.isWritable || connection.server.sending !== true) return new Set()
  return ownAddresses(await actions.identities.ofAccount().catch(() => []))
}

/**
 * A cancellation or response that Tavro has sent for a whole series doesn't contain its rule, so it would look like one
 * for a single event.
 */
function withStoredRule(entry: JsonObject, { event }: Partial<StoredMatch> = {}): JsonObject {
  const isOccurrence = entry.recurrenceId || hasUnreadRecurrenceId(entry) || hasLostRecurrenceId(entry)
  const isIncomplete = ['cancel', 'reply'].includes(methodOf(entry)) && !isOccurrence
  return isIncomplete && event?.recurrenceRule ? { ...entry, recurrenceRule: event.recurrenceRule } : entry
}

/**
 * Returns a reply with the time that the guest has answered, which the organizer may have changed since. For an
 * occurrence that wasn't moved before, Stalwart writes the start of the series.
 */
function withOccurrenceTime(reply: JsonObject, { series }: Partial<StoredMatch> = {}): JsonObject {
  const { recurrenceId, recurrenceIdTimeZone, start } = reply
  const isUnmoved = recurrenceId && (!start || start === series?.start)
  return isUnmoved ? { ...reply, start: recurrenceId, timeZone: recurrenceIdTimeZone } : reply
}

/** The series with the time and place of its first occurrence, even if its original first date was changed or deleted. */
function withFirstOccurrence(series: JsonObject): JsonObject {
  if (!overrideAt(series, series.start)) return series
  const start = Date.parse(`${series.start}Z`)
  const window = { from: start - 31 * DAY_MS, to: start + 800 * DAY_MS, timeZone: 'UTC', limit: 1 }
  try {
    const [first] = occurrences(series, window)
    return first ? { ...withTimeOf(series, first.object), locations: first.object.locations } : series
  } catch {
    return series
  }
}

function withTimeOf(entry: JsonObject, { start, duration, timeZone, showWithoutTime }: JsonObject): JsonObject {
  return { ...entry, start, duration, timeZone, showWithoutTime }
}

function toPreviewItem(
  entry: JsonObject,
): Omit<MailCalendarItem, 'sourceRevision' | 'canAdd' | 'canAnswer' | 'match' | 'reason'> {
  const locations = isObject(entry.locations) ? Object.values(entry.locations).slice(0, MAX_LOCATIONS) : []
  return {
    event: eventSummary({ ...entry, id: '' }),
    method: methodOf(entry),
    organizer: organizerOf(entry),
    description: shortText(entry.description, 20_000),
    descriptionContentType: entry.descriptionContentType === 'text/html' ? 'text/html' : 'text/plain',
    locations: locations.map((place) => (isObject(place) ? shortText(place.name) : '')).filter(Boolean),
    participants: participantsOf(entry)
      .slice(0, MAX_PARTICIPANTS)
      .map(({ name, calendarAddress: address, participationStatus }) => ({
        name: shortText(name),
        address: calendarAddress(address),
        status: shortText(participationStatus, 40),
      })),
    task: entry['@type'] === 'Task',
  }
}
