import type { JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectsIn, shortText } from '../../jmap/responses.ts'
import type { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { address } from '../entries/guest-address.ts'
import { organizerOf } from '../scheduling/calendar-address.ts'
import { ignoreUnreadable, mailedEntries, methodOf } from './mailed-entries.ts'
import { hasSameTimeAndTitle } from './stored-match.ts'
import { updateTimeOf } from './versions.ts'

const MAX_MESSAGES = 5

/**
 * Whether the organizer has moved or canceled a meeting in a newer message than this one. Guests may not have read it
 * yet, and the organizer would take their response to the old time for one to the new time.
 */
export async function hasNewerMessage(mail: ReadOnlyJmap, messageId: unknown, entry: JsonObject): Promise<boolean> {
  const query = mail.call('Email/query', {
    filter: {
      operator: 'AND',
      // All programs name the event in the subject.
      conditions: [{ from: address(organizerOf(entry)) }, { subject: shortText(entry.title) }, { notKeyword: '$junk' }],
    },
    sort: [{ property: 'receivedAt', isAscending: false }],
    limit: MAX_MESSAGES,
  })
  const response = await mail.call('Email/get', { ids: resultReference(query, '/ids'), properties: ['id', 'sentAt'] })
  // Messages can arrive in another order.
  const messages = objectsIn(response, 'The messages could not load.').toSorted((a, b) => sentTime(b) - sentTime(a))
  for (const { id } of messages) {
    if (id === messageId) return false
    const entries = await mailedEntries(mail, id, '').then((message) => message.entries, ignoreUnreadable)
    const newer = entries.find(
      (other) =>
        other.uid === entry.uid &&
        other.recurrenceId === entry.recurrenceId &&
        updateTimeOf(other) > updateTimeOf(entry),
    )
    if (newer) return methodOf(newer) === 'cancel' || !hasSameTimeAndTitle(newer, entry)
  }
  return false
}

const sentTime = ({ sentAt }: JsonObject) => Date.parse(String(sentAt)) || 0
