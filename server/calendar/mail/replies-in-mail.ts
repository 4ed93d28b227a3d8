import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { objectsIn, shortText } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { AUTH_HEADER, authenticationSummary } from '../../mail/reading/authentication-results.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { participantsOf } from '../entries/calendar-records.ts'
import { address, participantAddress } from '../entries/guest-address.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { mailedEntries, methodOf } from './mailed-entries.ts'
import { cancellationRecurrenceId } from './mailed-occurrences.ts'

const MAX_MESSAGES = 200
/** A guest's clock may be ahead. */
const CLOCK_TOLERANCE_MS = 5 * 60_000
const RECEIVED_HEADER = 'header:Received'
const PROPERTIES = ['id', 'from', RECEIVED_HEADER, AUTH_HEADER]

/** The reply of a guest to one occurrence of a series. */
export interface MailedReply {
  recurrenceId: unknown
  guest: string
  participationStatus: unknown
}

/** Reads the replies to a series on Stalwart that some guests have mailed since a time, in their order. */
export async function repliesInMail(
  { connection, accountId }: CalendarsJmap,
  series: JsonObject,
  guests: string[],
  since: number,
): Promise<MailedReply[]> {
  const mail = new ReadOnlyJmap(connection, accountId)
  const after = new Date(since - CLOCK_TOLERANCE_MS).toISOString()
  const sentByGuest = { operator: 'OR', conditions: guests.map((guest) => ({ from: guest })) }
  const query = mail.call('Email/query', {
    // All programs name the event in the subject of a reply. Guests may also have sent hundreds of other messages.
    filter: {
      operator: 'AND',
      conditions: [{ after }, { notKeyword: '$junk' }, { subject: shortText(series.title) }, sentByGuest],
    },
    sort: [{ property: 'receivedAt', isAscending: true }],
    limit: MAX_MESSAGES,
  })
  const messages = await mail.call('Email/get', { ids: resultReference(query, '/ids'), properties: PROPERTIES })
  const replies: MailedReply[] = []
  for (const message of objectsIn(messages, 'The messages could not load.')) {
    const guest = senderOf(message)
    if (!guests.includes(guest) || !isVerified(message, connection.server.authenticationServer)) continue
    for (const entry of await readReplies(mail, String(message.id), series)) {
      const own = participantsOf(entry).find((participant) => participantAddress(participant) === guest)
      if (own) replies.push({ recurrenceId: entry.recurrenceId, guest, participationStatus: own.participationStatus })
    }
  }
  return replies
}

/** Returns the mail address of the sender of a message in lower case; empty if there is none. */
export function senderOf({ from }: JsonObject): string {
  const [sender] = Array.isArray(from) ? from : []
  return isObject(sender) ? address(sender.email) : ''
}

/**
 * Whether a message comes from its sender, which Stalwart also requires of replies. Those that were sent on the same mail
 * server have no Received header.
 */
function isVerified(message: JsonObject, trustedServer: string | undefined): boolean {
  if (!isNonEmptyString(message[RECEIVED_HEADER])) return true
  return authenticationSummary(message, trustedServer)?.verdict === 'verified'
}

/** Returns nothing for messages without a calendar file, or with one that can't be read. */
async function readReplies(mail: ReadOnlyJmap, messageId: string, series: JsonObject): Promise<JsonObject[]> {
  try {
    const { entries } = await mailedEntries(mail, messageId, '')
    return entries
      .filter((entry) => methodOf(entry) === 'reply' && entry.uid === series.uid)
      .map((entry) => ({ ...entry, recurrenceId: cancellationRecurrenceId(entry, series, true) }))
  } catch (error) {
    if (error instanceof Failure && [404, 413, 422].includes(error.status)) return []
    throw error
  }
}
