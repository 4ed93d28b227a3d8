import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectsIn, shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { AUTH_HEADER, authenticationSummary } from '../../mail/reading/authentication-results.ts'
import type { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { isSeries } from '../entries/calendar-records.ts'
import { address } from '../entries/guest-address.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { mailedEntries } from './mailed-entries.ts'
import { hasLostRecurrenceId, hasUnreadRecurrenceId } from './mailed-occurrences.ts'
import { updateTimeOf } from './versions.ts'

const MAX_MESSAGES = 5
const PROPERTIES = ['id', 'from', 'sentAt', AUTH_HEADER]

/** What has changed: the entry itself, or only single occurrences of it. */
export type NewerChange = 'entry' | 'occurrences'

/**
 * Returns what the organizer has changed or canceled in newer messages than this one. Guests may not have read them yet,
 * and their response to an old time would count for the new one.
 */
export async function newerChange(
  mail: ReadOnlyJmap,
  messageId: unknown,
  entry: JsonObject,
): Promise<NewerChange | undefined> {
  const query = mail.call('Email/query', {
    filter: {
      operator: 'AND',
      // All programs name the event in the subject.
      conditions: [{ from: address(organizerOf(entry)) }, { subject: shortText(entry.title) }, { notKeyword: '$junk' }],
    },
    sort: [{ property: 'receivedAt', isAscending: false }],
    limit: MAX_MESSAGES,
  })
  const response = await mail.call('Email/get', { ids: resultReference(query, '/ids'), properties: PROPERTIES })
  const messages = objectsIn(response, 'The messages could not load.')
    .filter((message) => authenticationSummary(message)?.verdict !== 'failed')
    // Messages can arrive in another order.
    .toSorted((a, b) => sentTime(b) - sentTime(a))
  let change: NewerChange | undefined
  for (const { id } of messages) {
    if (id === messageId) break
    const entries = await readEntries(mail, id)
    const newer = entries.filter(({ uid, ...other }) => uid === entry.uid && updateTimeOf(other) > updateTimeOf(entry))
    if (newer.some((other) => occurrenceOf(other) === occurrenceOf(entry))) return 'entry'
    if (newer.length > 0 && isSeries(entry)) change = 'occurrences'
  }
  return change
}

/** Returns nothing if a message can't be read. Otherwise, it would keep people from responding to all others. */
async function readEntries(mail: ReadOnlyJmap, messageId: unknown): Promise<JsonObject[]> {
  try {
    return (await mailedEntries(mail, messageId, '')).entries
  } catch (error) {
    if (error instanceof Failure && error.status !== 401) return []
    throw error
  }
}

/** Identifies the occurrence that a message is about. Stalwart loses which day of an all-day series that is. */
const occurrenceOf = (entry: JsonObject) =>
  entry.recurrenceId ?? (hasUnreadRecurrenceId(entry) || hasLostRecurrenceId(entry) ? 'unknown' : undefined)

const sentTime = ({ sentAt }: JsonObject) => Date.parse(String(sentAt)) || 0
