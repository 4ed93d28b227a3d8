/*
 * Answers an invitation by email when the calendar server does not tell the organizer itself. A
 * message with a readable text and a calendar reply is built in memory, uploaded as a blob, then
 * imported into the sent mailbox and submitted in one request. Steps that cannot be completed end
 * in the same failure, so a caller can take a normal return of `mailReply` as an accepted
 * submission. Declining before a removal first checks whether an email is needed and whether the
 * user is a guest at all.
 */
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
import { address } from '../guests/guest-address.ts'
import { dateOnOwnClock } from '../recurrence/single-dates.ts'
import { replyFile } from '../transfer/calendar-file.ts'
import { calendarAddress } from './calendar-address.ts'

/** What an organizer has to know of the event that an answer is about (RFC 5546, section 3.2.3). */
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
  'recurrenceIdTimeZone',
  'organizerCalendarAddress',
]
const WORDS: Record<InvitationStatus, string> = {
  accepted: 'Accepted',
  tentative: 'Tentative',
  declined: 'Declined',
}

const untold = () =>
  new Failure(
    409,
    'INVITATION_UNTOLD',
    'The organizer could not be told of your response. Answer the invitation by email instead.',
  )

/**
 * Whether the organizer of an event hears of answers only from us: the main peer tells nobody of those to a meeting that
 * a client has put into the calendar, as when it came from somebody new.
 */
export async function needsMailedReply({ calendars }: CalendarActions, { uid }: JsonObject): Promise<boolean> {
  // Without `legacy` or a matching calendar account, no request is made and no email is needed.
  const { legacy, connection, accountId } = calendars
  const account = connection.session.calendarAccounts.find(({ id }) => id === accountId)
  if (!legacy || !account) return false
  // Nobody is told twice: the mail server does it as long as it does not say otherwise.
  return !(await new CalendarDav(connection, account).isScheduled(String(uid)).catch(() => true))
}

/** Declines an event that is about to be removed, unless the mail server does. */
export async function declineByMail(actions: CalendarActions, event: JsonObject): Promise<void> {
  if (!(await needsMailedReply(actions, event))) return
  // Both sides go through `calendarAddress`, so that they are compared in the same form. If no
  // guest matches, nothing is mailed and the removal can go on.
  const own = (await actions.identities()).map((identity) => calendarAddress(identity.calendarAddress))
  const guest = participantsOf(event).find((each) => own.includes(calendarAddress(each.calendarAddress)))
  if (guest) await mailReply(actions, event, guest, 'declined')
}

/** Mails an answer to the organizer of an event, for people and for calendars (RFC 6047). */
export async function mailReply(
  { calendars }: CalendarActions,
  event: JsonObject,
  participant: JsonObject,
  status: InvitationStatus,
): Promise<void> {
  const { connection, accountId } = calendars
  const { session } = connection
  const mail = new ReadOnlyJmap(connection, accountId)
  const { identities, sentMailbox } = await mail.writingOptions()
  const own = calendarAddress(participant.calendarAddress)
  // The answer must come from the identity with the participant's own address, because the
  // organizer matches it to a guest by that address.
  const identity = identities.find(({ email }) => calendarAddress(`mailto:${email}`) === own)
  if (!identity || !sentMailbox || !session.uploadUrl) throw untold()

  // The new status is set on a copy, so the caller's participant stays unchanged. Building the
  // letter before the upload means that an unwritable header fails before anything is stored.
  const letter = replyLetter(event, { ...participant, participationStatus: status }, identity)
  const url = fillTemplate(session.uploadUrl, { accountId }, 'The upload endpoint is not supported.')
  const blob = await uploadBlob(connection, url, { accountId, type: 'message/rfc822', bytes: letter })
  if (!blob) throw untold()
  const message = { blobId: blob.blobId, mailboxIds: { [sentMailbox.id]: true }, keywords: { $seen: true } }
  // `#letter` refers to the email that the import creates in the same request, so the import has
  // to come first.
  const submission = { emailId: '#letter', identityId: identity.id }
  const responses = await postMethods(
    connection,
    [MAIL, SUBMISSION],
    [
      ['Email/import', { accountId, emails: { letter: message } }, 'file'],
      ['EmailSubmission/set', { accountId, create: { reply: submission } }, 'send'],
    ],
  )
  // Checking the submission is enough: if the import fails, `#letter` refers to nothing and the
  // submission is not created either.
  const outcome = methodOutcome(responses, 'EmailSubmission/set', accountId, 'send')
  if (outcome.kind !== 'answer' || !outcomeOf(outcome.args, 'created', 'reply')) throw untold()
}

function replyLetter(event: JsonObject, participant: JsonObject, { name, email }: SenderIdentity): Buffer<ArrayBuffer> {
  const word = WORDS[participant.participationStatus as InvitationStatus]
  // Line breaks would not fit into a subject, so each run of white space becomes one space:
  // "Team\n  sync" is sent as "Team sync".
  const title = shortText(event.title).replace(/\s+/g, ' ')
  // Empty and false values are left out too, such as a sequence of 0 or `showWithoutTime: false`.
  const told = TOLD.filter((member) => event[member]).map((member) => [member, event[member]])
  // In an alternative message, the last part is the preferred one. Calendar programs therefore get
  // the reply, and others fall back to the text. The reply lists just the guest who answers, not
  // the other participants.
  const texts = [
    textEntity('text/plain', `${name || email}: ${word}\n\n${title}\n`),
    textEntity(
      'text/calendar; method=REPLY',
      replyFile({ ...Object.fromEntries(told), ...dateOnOwnClock(event), participants: { participant } }),
    ),
  ]
  const { headers, body } = multipart('alternative', texts, `=_${crypto.randomUUID()}`)
  const own = [
    writeHeader('Date', 'asDate', new Date().toISOString()),
    writeHeader('From', 'asAddresses', [{ name, email }]),
    writeHeader('To', 'asAddresses', [{ email: address(event.organizerCalendarAddress) }]),
    writeHeader('Subject', 'asText', `${word}: ${title}`),
    writeHeader('Message-ID', 'asMessageIds', [`${crypto.randomUUID()}@${email.split('@').at(-1)}`]),
    'MIME-Version: 1.0',
  ]
  // `writeHeader` can return undefined, for example if there is no usable organizer address. The
  // letter is then not sent at all, rather than without that header.
  if (!own.every((header) => header !== undefined)) throw untold()
  // Latin-1 writes one byte for each character, so the rendered message must not contain
  // characters above 255.
  return Buffer.from(render({ headers: [...own, ...headers], body }), 'latin1')
}
