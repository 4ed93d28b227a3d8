import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectIn, objectsIn, shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { AUTH_HEADER, authenticationSummary } from '../../mail/reading/authentication-results.ts'
import type { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { address } from '../entries/guest-address.ts'
import { changeZone, isLocalTime, isZone } from '../local-time.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { mailedEntries, methodOf } from './mailed-entries.ts'
import { hasLostRecurrenceId, hasUnreadRecurrenceId, recurrenceIdZoneOf } from './mailed-occurrences.ts'
import { senderOf } from './replies-in-mail.ts'
import { updateTimeOf } from './versions.ts'

const MAX_MESSAGES = 20
/** A longer UID is folded in calendar files (RFC 5545, section 3.1), so that searches don't find it. */
const MAX_UID_LENGTH = 71
const PROPERTIES = ['id', 'from', 'sentAt', AUTH_HEADER]

/** What has changed: the entry itself, only single occurrences of it, or the series to which it belongs. */
export type NewerChange = 'entry' | 'occurrences' | 'series'

/**
 * Returns what the organizer has changed or canceled in newer messages than this one. Guests may not have read them yet,
 * and their response to an old time would count for the new one. `storedTitle` is the title in the calendar, which the
 * organizer may have changed since.
 */
export async function newerChange(
  mail: ReadOnlyJmap,
  messageId: unknown,
  entry: JsonObject,
  storedTitle?: string,
): Promise<NewerChange | undefined> {
  const { isStalwart } = mail.connection
  const messages = await readMessagesAbout(mail, messageId, entry, storedTitle)
  const position = messages.indexOf(messageId)
  const entries = await readEntries(mail, position < 0 ? messages : messages.slice(0, position))
  const changes = entries.filter((other) => isSameMeeting(other, entry) && updateTimeOf(other) > updateTimeOf(entry))
  const occurrences = changes.map((other) => occurrenceOf(other, isStalwart))
  if (occurrences.includes(occurrenceOf(entry, isStalwart))) return 'entry'
  if (isSeries(entry)) return occurrences.length > 0 ? 'occurrences' : undefined
  return occurrences.includes(undefined) ? 'series' : undefined
}

/**
 * Whether an earlier message than this one invites to the series to which its occurrence belongs, or changes the one
 * that the calendar already has.
 */
export async function followsSeries(
  mail: ReadOnlyJmap,
  messageId: unknown,
  occurrence: JsonObject,
  stored: JsonObject | undefined,
): Promise<boolean> {
  const messages = await readMessagesAbout(mail, messageId, occurrence)
  const entries = await readEntries(mail, messages.slice(messages.indexOf(messageId) + 1))
  const isNew = (series: JsonObject) => !stored || Number(series.sequence ?? 0) > Number(stored.sequence ?? 0)
  return entries.some(
    (other) => isSameMeeting(other, occurrence) && methodOf(other) === 'request' && isSeries(other) && isNew(other),
  )
}

const isSameMeeting = (one: JsonObject, other: JsonObject) =>
  one.uid === other.uid && organizerOf(one) === organizerOf(other)

/** Returns the ids of the messages about an event from its organizer or the sender of a message, the newest first. */
async function readMessagesAbout(
  mail: ReadOnlyJmap,
  messageId: unknown,
  entry: JsonObject,
  storedTitle: unknown = entry.title,
): Promise<unknown[]> {
  const message = await mail.call('Email/get', { ids: [messageId], properties: ['id', 'from'] })
  // The sender can be somebody else than the organizer: iCloud uses one address for everyone, and assistants their own.
  const sender = senderOf(objectIn(message, String(messageId)) ?? {})
  const senders = new Set([address(organizerOf(entry)), sender].filter(Boolean))
  const titles = new Set([entry.title, storedTitle].map((title) => shortText(title)))
  // All programs name the event in the subject. The organizer may have renamed it since, and an occurrence can have
  // another title than its series, but Stalwart also finds the UID in calendar files. With both conditions, it would
  // overlook messages: it evaluates "OR" incorrectly if a title has several words.
  const aboutEvent =
    mail.connection.isStalwart && String(entry.uid).length <= MAX_UID_LENGTH
      ? { text: entry.uid }
      : { operator: 'OR', conditions: Array.from(titles, (subject) => ({ subject })) }
  const query = mail.call('Email/query', {
    filter: {
      operator: 'AND',
      conditions: [
        { operator: 'OR', conditions: Array.from(senders, (from) => ({ from })) },
        aboutEvent,
        { notKeyword: '$junk' },
      ],
    },
    sort: [{ property: 'receivedAt', isAscending: false }],
    limit: MAX_MESSAGES,
  })
  const response = await mail.call('Email/get', { ids: resultReference(query, '/ids'), properties: PROPERTIES })
  const messages = objectsIn(response, 'The messages could not load.')
    .filter((message) => authenticationSummary(message)?.verdict !== 'failed')
    // Messages can arrive in another order.
    .toSorted((a, b) => sentTime(b) - sentTime(a))
  return messages.map(({ id }) => id)
}

/**
 * Reads the calendar files of messages. Leaves out those that can't be read, which would keep people from responding to
 * all others.
 */
async function readEntries(mail: ReadOnlyJmap, messageIds: unknown[]): Promise<JsonObject[]> {
  // At the same time, since one after the other could take several seconds.
  const read = messageIds.map(async (id) => {
    try {
      return (await mailedEntries(mail, id, '')).entries
    } catch (error) {
      if (error instanceof Failure && error.status !== 401) return []
      throw error
    }
  })
  return (await Promise.all(read)).flat()
}

/**
 * Identifies the occurrence that a message is about. Cancellations name it in UTC, and invitations in the time zone of
 * the series. Stalwart loses which day of an all-day series it is.
 */
function occurrenceOf(entry: JsonObject, isStalwart: boolean): unknown {
  const { recurrenceId } = entry
  if (!recurrenceId) return hasUnreadRecurrenceId(entry) || hasLostRecurrenceId(entry) ? 'unknown' : undefined
  const zone = recurrenceIdZoneOf(entry, isStalwart)
  return isZone(zone) && isLocalTime(recurrenceId) ? changeZone(recurrenceId, zone, 'UTC') : recurrenceId
}

const sentTime = ({ sentAt }: JsonObject) => Date.parse(String(sentAt)) || 0
