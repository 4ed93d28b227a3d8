import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import { isId } from '../../jmap/ids.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { outcomeOf, shortText } from '../../jmap/responses.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { multipart, render, textEntity } from '../../mime/write.ts'
import { writeHeader } from '../../mime/write-headers.ts'
import { schedulingFile } from '../conversion/calendar-file.ts'
import { address } from '../entries/guest-address.ts'
import { withSingleLocation } from '../entries/main-location.ts'
import { changeZone, localTime } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { retryOnConnectionFailure } from './retry-on-connection-failure.ts'

/** The properties of an event that recipients need (RFC 5546). */
const SHARED_PROPERTIES = [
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

/** The others that the guests of a series need. */
const SERIES_PROPERTIES = ['description', 'locations', 'virtualLocations', 'recurrenceRule', 'recurrenceOverrides']

/** A message that people and calendar programs can read (RFC 6047). */
export interface MessageContent {
  /** "REQUEST" sends a whole series, or an occurrence with all its members. */
  method: 'REQUEST' | 'REPLY' | 'CANCEL'
  from: string
  to: string[]
  /** What has happened, for the subject: "Accepted". */
  outcome: string
  /** Whether the text says when the event takes place, even if the message isn't about a single occurrence. */
  hasTime?: boolean
  event: JsonObject
  /** The occurrences of a series that a reply mentions separately. */
  changedDates?: JsonObject[]
}

/** The identity that sends a message, and the folder that it is saved in. */
interface Sender {
  identity: SenderIdentity
  sentMailboxId: string
}

const notSent = () =>
  new Failure(
    409,
    'INVITATION_UNTOLD',
    'Your calendar could not notify the other participants. Write to them by email instead.',
  )

/**
 * A scheduling message that is being sent. After a failed connection, `send` can be called again: it continues where it
 * stopped, so that the message is never sent twice.
 */
export class SchedulingMessage {
  readonly #calendars: CalendarsJmap
  readonly #content: MessageContent
  #sender: Sender | undefined
  /** The id of the copy in the sent folder. */
  #emailId: string | undefined
  #sending: Promise<void> | undefined

  constructor(calendars: CalendarsJmap, content: MessageContent) {
    this.#calendars = calendars
    this.#content = content
  }

  /** Finds the identity to send with. Throws if there is none. */
  async prepare(): Promise<this> {
    this.#sender ??= await this.#findSender()
    return this
  }

  /** Two browser windows may call this at the same time. */
  send(): Promise<void> {
    this.#sending ??= retryOnConnectionFailure(() => this.#sendOnce()).finally(() => {
      this.#sending = undefined
    })
    return this.#sending
  }

  async #findSender(): Promise<Sender> {
    const { connection, accountId } = this.#calendars
    // People who may change a shared calendar can't read or send its owner's mail, unlike the members of a group.
    if (!connection.session.accounts.some(({ id }) => id === accountId)) throw notSent()
    const { identities, sentMailbox } = await new ReadOnlyJmap(connection, accountId).writingOptions()
    const identity = identities.find(({ email }) => address(email) === this.#content.from)
    if (!identity || !sentMailbox) throw notSent()
    return { identity, sentMailboxId: sentMailbox.id }
  }

  async #sendOnce(): Promise<void> {
    await this.prepare()
    const { identity, sentMailboxId } = this.#sender!
    if (this.#emailId && (await this.#wasSubmitted(this.#emailId))) return
    this.#emailId ??= await this.#saveToSent(identity, sentMailboxId)
    const create = { letter: { emailId: this.#emailId, identityId: identity.id } }
    if (!outcomeOf(await this.#call('EmailSubmission/set', { create }), 'created', 'letter')) throw notSent()
  }

  async #saveToSent(identity: SenderIdentity, sentMailboxId: string): Promise<string> {
    const { connection, accountId } = this.#calendars
    if (!connection.session.uploadUrl) throw notSent()
    const bytes = renderMessage(this.#content, identity)
    const blob = await uploadBlob(connection, { accountId, type: 'message/rfc822', bytes })
    if (!blob) throw notSent()
    const message = { blobId: blob.blobId, mailboxIds: { [sentMailboxId]: true }, keywords: { $seen: true } }
    const imported = outcomeOf(
      await this.#call('Email/import', { emails: { letter: message } }),
      'created',
      'letter',
    )?.value
    if (!isObject(imported) || !isId(imported.id)) throw notSent()
    return imported.id
  }

  async #wasSubmitted(id: string): Promise<boolean> {
    const { ids } = await this.#call('EmailSubmission/query', { filter: { emailIds: [id] }, limit: 1 })
    return Array.isArray(ids) && ids.length > 0
  }

  async #call(method: string, args: JsonObject): Promise<JsonObject> {
    const { connection, accountId } = this.#calendars
    const call = { method, accountId, args, using: [MAIL, SUBMISSION], callId: 'letter' }
    const outcome = await callMethod(connection, call)
    if (outcome.kind !== 'response') throw notSent()
    return outcome.args
  }
}

/** The event with its times in UTC. Some programs ignore messages with a VTIMEZONE that they don't understand. */
function withTimesInUtc({ start, timeZone, recurrenceId, ...event }: JsonObject): JsonObject {
  const isTimed = event.showWithoutTime !== true && Boolean(timeZone)
  const toUtc = (time: unknown) => (isTimed ? changeZone(time, String(timeZone), 'UTC') : time)
  return {
    ...event,
    start: toUtc(start),
    ...(isTimed && { timeZone: 'Etc/UTC' }),
    // Stalwart returns recurrence ids in the time zone of the event.
    ...(Boolean(recurrenceId) && { recurrenceId: toUtc(recurrenceId) }),
  }
}

/** The subject names the day of a single occurrence. In a notification, people see nothing else of the message. */
function subjectOf(outcome: string, title: string, { recurrenceId, start }: JsonObject): string {
  const day = recurrenceId ? ` (${localTime(start).toLocaleString('en-GB', { dateStyle: 'medium' })})` : ''
  return `${outcome}: ${title}${day}`
}

/**
 * The time for people whose mail program doesn't show the calendar file. Without that of a single occurrence, they would
 * think that the message is about the whole series.
 */
function timeText({ start, timeZone, showWithoutTime }: JsonObject): string {
  const isTimed = showWithoutTime !== true
  const time = localTime(start).toLocaleString('en-GB', { dateStyle: 'full', ...(isTimed && { timeStyle: 'short' }) })
  return isTimed && timeZone ? `${time} (${timeZone})\n` : `${time}\n`
}

function renderMessage(
  { method, to, outcome, event, changedDates = [], hasTime = Boolean(event.recurrenceId) }: MessageContent,
  { name, email }: SenderIdentity,
): Buffer<ArrayBuffer> {
  const title = shortText(event.title).replace(/\s+/g, ' ')
  const isSeries = method === 'REQUEST'
  const names = [...SHARED_PROPERTIES, 'status', 'participants', ...(isSeries ? SERIES_PROPERTIES : [])]
  const entries = [event, ...changedDates].map((each) => {
    const shared = Object.fromEntries(names.flatMap((name) => (each[name] ? [[name, each[name]]] : [])))
    // In UTC, a series would be an hour off after the clocks change.
    return isSeries ? withSingleLocation(shared) : withTimesInUtc(shared)
  })
  const texts = [
    textEntity('text/plain', `${name || email}: ${outcome}\n\n${title}\n${hasTime ? timeText(event) : ''}`),
    textEntity(`text/calendar; method=${method}`, schedulingFile(entries, method)),
  ]
  const { headers, body } = multipart('alternative', texts, `=_${crypto.randomUUID()}`)
  const ownHeaders = [
    writeHeader('Date', 'asDate', new Date().toISOString()),
    writeHeader('From', 'asAddresses', [{ name, email }]),
    writeHeader(
      'To',
      'asAddresses',
      to.map((each) => ({ email: each })),
    ),
    writeHeader('Subject', 'asText', subjectOf(outcome, title, event)),
    writeHeader('Message-ID', 'asMessageIds', [`${crypto.randomUUID()}@${email.split('@').at(-1)}`]),
    'MIME-Version: 1.0',
  ]
  if (!ownHeaders.every((header) => header !== undefined)) throw notSent()
  return Buffer.from(render({ headers: [...ownHeaders, ...headers], body }), 'latin1')
}
