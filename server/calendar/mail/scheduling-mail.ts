import type { InvitationStatus } from '../../../shared/calendar/calendar-mail.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { outcomeOf, shortText } from '../../jmap/answers.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { multipart, render, textEntity } from '../../mime/write.ts'
import { writeHeader } from '../../mime/write-headers.ts'
import { CalendarDav } from '../attachments/calendar-dav.ts'
import type { CalendarActions } from '../calendars/calendar-actions.ts'
import { participantsOf } from '../calendars/calendar-records.ts'
import { address, participantAddress } from '../guests/guest-address.ts'
import { isHost } from '../guests/series-guests.ts'
import { inZone, localTime } from '../local-time.ts'
import { schedulingFile } from '../transfer/calendar-file.ts'

/** What the others have to know of the event that a letter is about (RFC 5546). */
const TOLD = [
  '@type',
  'uid',
  'sequence',
  'title',
  'start',
  'duration',
  'timeZone',
  'showWithoutTime',
  'recurrenceId',
  'organizerCalendarAddress',
]
const ANSWERS: Record<InvitationStatus, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
}

/** A letter that calendars read as well as people (RFC 6047). */
interface Letter {
  method: 'REPLY' | 'CANCEL'
  from: string
  to: string[]
  /** Says in the subject what has happened. */
  word: string
  event: JsonObject
}

const untold = () =>
  new Failure(
    409,
    'INVITATION_UNTOLD',
    'The others could not be told of this by your calendar. Write to them by email instead.',
  )

/**
 * Whether the others hear of what happens to an event only from us: the main peer tells nobody of a meeting that came with
 * a file or by a message from somebody new, until it has itself invited to it or filed a change.
 */
export async function isUnscheduled({ calendars }: CalendarActions, { uid, start }: JsonObject): Promise<boolean> {
  const { legacy, connection, accountId } = calendars
  const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
  if (!legacy || !account) return false
  const day = localTime(start).toPlainDate()
  // Nobody is told twice: the mail server does it as long as it does not say otherwise.
  return !(await new CalendarDav(connection, account).isScheduled(String(uid), day).catch(() => true))
}

/** Mails a guest's answer to the organizer. */
export function mailAnswer(
  actions: CalendarActions,
  event: JsonObject,
  participant: JsonObject,
  status: InvitationStatus,
): Promise<void> {
  const answer = { ...participant, participationStatus: status }
  return send(actions, {
    method: 'REPLY',
    from: participantAddress(participant),
    to: [address(event.organizerCalendarAddress)],
    word: ANSWERS[status],
    event: { ...event, participants: { answer } },
  })
}

/** Tells the others of an event that the user is about to remove: its guests, or the organizer of somebody else's. */
export async function mailRemoval(actions: CalendarActions, event: JsonObject): Promise<void> {
  const own = (await actions.identities()).map(participantAddress)
  const guests = participantsOf(event)
  if (event.isOrigin === false) {
    const guest = guests.find((each) => own.includes(participantAddress(each)))
    return guest && mailAnswer(actions, event, guest, 'declined')
  }
  const to = guests.filter((guest) => !isHost(guest)).map(participantAddress)
  const told = to.filter((each) => each !== '' && !own.includes(each))
  if (told.length === 0) return
  const cancelled = { ...event, status: 'cancelled', sequence: Number(event.sequence ?? 0) + 1 }
  const from = address(event.organizerCalendarAddress)
  await send(actions, { method: 'CANCEL', from, to: told, word: 'Cancelled', event: cancelled })
}

async function send({ calendars }: CalendarActions, letter: Letter): Promise<void> {
  const { connection, accountId } = calendars
  const { uploadUrl } = connection.session
  const { identities, sentMailbox } = await new ReadOnlyJmap(connection, accountId).writingOptions()
  const identity = identities.find(({ email }) => address(email) === letter.from)
  if (!identity || !sentMailbox || !uploadUrl) throw untold()

  const url = fillTemplate(uploadUrl, { accountId }, 'The upload endpoint is not supported.')
  const bytes = written(letter, identity)
  const blob = await uploadBlob(connection, url, { accountId, type: 'message/rfc822', bytes })
  if (!blob) throw untold()
  const message = { blobId: blob.blobId, mailboxIds: { [sentMailbox.id]: true }, keywords: { $seen: true } }
  const submission = { emailId: '#letter', identityId: identity.id }
  const responses = await postMethods(
    connection,
    [MAIL, SUBMISSION],
    [
      ['Email/import', { accountId, emails: { letter: message } }, 'file'],
      ['EmailSubmission/set', { accountId, create: { sent: submission } }, 'send'],
    ],
  )
  const outcome = methodOutcome(responses, 'EmailSubmission/set', accountId, 'send')
  if (outcome.kind !== 'answer' || !outcomeOf(outcome.args, 'created', 'sent')) throw untold()
}

/** Programs that do not understand how another one explains a zone take nothing of its letters. */
function inUtc({ start, timeZone, recurrenceId, ...event }: JsonObject): JsonObject {
  const isTimed = event.showWithoutTime !== true && Boolean(timeZone)
  const told = (time: unknown) => (isTimed ? inZone(time, String(timeZone), 'UTC') : time)
  return {
    ...event,
    start: told(start),
    ...(isTimed && { timeZone: 'Etc/UTC' }),
    // The main peer names a date on the clock of its event.
    ...(Boolean(recurrenceId) && { recurrenceId: told(recurrenceId) }),
  }
}

function written({ method, to, word, event }: Letter, { name, email }: SenderIdentity): Buffer<ArrayBuffer> {
  const title = shortText(event.title).replace(/\s+/g, ' ')
  const told = [...TOLD, 'status', 'participants'].filter((member) => event[member])
  const entry = inUtc(Object.fromEntries(told.map((member) => [member, event[member]])))
  const texts = [
    textEntity('text/plain', `${name || email}: ${word}\n\n${title}\n`),
    textEntity(`text/calendar; method=${method}`, schedulingFile(entry, method)),
  ]
  const { headers, body } = multipart('alternative', texts, `=_${crypto.randomUUID()}`)
  const own = [
    writeHeader('Date', 'asDate', new Date().toISOString()),
    writeHeader('From', 'asAddresses', [{ name, email }]),
    writeHeader(
      'To',
      'asAddresses',
      to.map((each) => ({ email: each })),
    ),
    writeHeader('Subject', 'asText', `${word}: ${title}`),
    writeHeader('Message-ID', 'asMessageIds', [`${crypto.randomUUID()}@${email.split('@').at(-1)}`]),
    'MIME-Version: 1.0',
  ]
  if (!own.every((header) => header !== undefined)) throw untold()
  return Buffer.from(render({ headers: [...own, ...headers], body }), 'latin1')
}
