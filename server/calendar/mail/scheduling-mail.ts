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
import { occurrences } from '../recurrence/occurrences.ts'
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

/** Sends a letter that is ready to go. */
type Notice = () => Promise<void>

/** In milliseconds. */
const A_LIFETIME = 80 * 365 * 86_400_000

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
export async function isUnscheduled({ calendars }: CalendarActions, event: JsonObject): Promise<boolean> {
  const { legacy, connection, accountId } = calendars
  const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
  if (!legacy || !account || !isAhead(event)) return false
  const day = localTime(event.start).toPlainDate()
  // Nobody is told twice: the mail server does it as long as it does not say otherwise.
  return !(await new CalendarDav(connection, account).isScheduled(String(event.uid), day).catch(() => true))
}

/** Of what is over nobody is told, be it a series that ended years ago. */
function isAhead(event: JsonObject): boolean {
  const from = Date.now()
  try {
    return occurrences(event, { from, to: from + A_LIFETIME, timeZone: 'UTC', limit: 1 }).length > 0
  } catch {
    // Nobody can follow such a rule.
    return true
  }
}

/** Mails a guest's answer to the organizer. */
export async function mailAnswer(
  actions: CalendarActions,
  event: JsonObject,
  participant: JsonObject,
  status: InvitationStatus,
): Promise<void> {
  const send = await prepared(actions, answerLetter(event, participant, status))
  await send()
}

function answerLetter(event: JsonObject, participant: JsonObject, status: InvitationStatus): Letter {
  const answer = { ...participant, participationStatus: status }
  return {
    method: 'REPLY',
    from: participantAddress(participant),
    to: [address(event.organizerCalendarAddress)],
    word: ANSWERS[status],
    event: { ...event, participants: { answer } },
  }
}

/**
 * Prepares to tell the others of an event that it is over: its guests, or the organizer of somebody else's. Refuses what
 * cannot be told as long as nothing has been changed.
 */
export async function removalNotice(actions: CalendarActions, event: JsonObject): Promise<Notice | undefined> {
  const own = (await actions.identities()).map(participantAddress)
  const guests = participantsOf(event)
  if (event.isOrigin === false) {
    const guest = guests.find((each) => own.includes(participantAddress(each)))
    return guest && prepared(actions, answerLetter(event, guest, 'declined'))
  }
  const to = guests.filter((guest) => !isHost(guest)).map(participantAddress)
  const told = to.filter((each) => each !== '' && !own.includes(each))
  if (told.length === 0) return undefined
  const cancelled = { ...event, status: 'cancelled', sequence: Number(event.sequence ?? 0) + 1 }
  const from = address(event.organizerCalendarAddress)
  return prepared(actions, { method: 'CANCEL', from, to: told, word: 'Cancelled', event: cancelled })
}

/** Finds out who sends a letter, and from which folder. */
async function prepared({ calendars }: CalendarActions, letter: Letter): Promise<Notice> {
  const { connection, accountId } = calendars
  const { uploadUrl, primaryCalendarAccountId } = connection.session
  // Colleagues may change a calendar, but write no mail in the name of whoever shares it.
  if (accountId !== primaryCalendarAccountId || !uploadUrl) throw untold()
  const { identities, sentMailbox } = await new ReadOnlyJmap(connection, accountId).writingOptions()
  const identity = identities.find(({ email }) => address(email) === letter.from)
  if (!identity || !sentMailbox) throw untold()

  return async () => {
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
