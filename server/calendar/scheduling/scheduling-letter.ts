import { type JsonObject, object } from '../../../shared/lib/json.ts'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { outcomeOf, shortText } from '../../jmap/answers.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import { isId } from '../../jmap/ids.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { fillTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from '../../mail/reading/read-only-jmap.ts'
import { multipart, render, textEntity } from '../../mime/write.ts'
import { writeHeader } from '../../mime/write-headers.ts'
import { schedulingFile } from '../conversion/calendar-file.ts'
import { address } from '../entries/guest-address.ts'
import { inZone } from '../local-time.ts'
import type { CalendarsJmap } from '../reading/calendars.ts'
import { patiently } from './patiently.ts'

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
/** A letter that calendars read as well as people (RFC 6047). */
export interface Letter {
  method: 'REPLY' | 'CANCEL'
  from: string
  to: string[]
  /** Says in the subject what has happened. */
  word: string
  event: JsonObject
}

/** Who sends a letter, and the folder that keeps it. */
interface Sender {
  identity: SenderIdentity
  folder: string
}

const untold = () =>
  new Failure(
    409,
    'INVITATION_UNTOLD',
    'The others could not be told of this by your calendar. Write to them by email instead.',
  )

/** A letter on its way. Sent again after the line has broken it goes on where it was, so that it never leaves twice. */
export class SchedulingLetter {
  readonly #calendars: CalendarsJmap
  readonly #letter: Letter
  #sender: Sender | undefined
  /** Its id among the sent messages. */
  #filed: string | undefined
  #sending: Promise<void> | undefined

  constructor(calendars: CalendarsJmap, letter: Letter) {
    this.#calendars = calendars
    this.#letter = letter
  }

  /** Refuses a letter that nobody here can send. */
  async prepare(): Promise<this> {
    this.#sender ??= await this.#findSender()
    return this
  }

  /** Two windows may ask for it at once. */
  send(): Promise<void> {
    this.#sending ??= patiently(() => this.#sendOnce()).finally(() => {
      this.#sending = undefined
    })
    return this.#sending
  }

  async #findSender(): Promise<Sender> {
    const { connection, accountId } = this.#calendars
    // Colleagues may change a calendar, but write no mail in the name of whoever shares it.
    if (accountId !== connection.session.primaryCalendarAccountId) throw untold()
    const { identities, sentMailbox } = await new ReadOnlyJmap(connection, accountId).writingOptions()
    const identity = identities.find(({ email }) => address(email) === this.#letter.from)
    if (!identity || !sentMailbox) throw untold()
    return { identity, folder: sentMailbox.id }
  }

  async #sendOnce(): Promise<void> {
    await this.prepare()
    const { identity, folder } = this.#sender!
    if (this.#filed && (await this.#hasLeft(this.#filed))) return
    this.#filed ??= await this.#file(identity, folder)
    const create = { letter: { emailId: this.#filed, identityId: identity.id } }
    if (!outcomeOf(await this.#call('EmailSubmission/set', { create }), 'created', 'letter')) throw untold()
  }

  async #file(identity: SenderIdentity, folder: string): Promise<string> {
    const { connection, accountId } = this.#calendars
    const { uploadUrl } = connection.session
    if (!uploadUrl) throw untold()
    const url = fillTemplate(uploadUrl, { accountId }, 'The upload endpoint is not supported.')
    const bytes = written(this.#letter, identity)
    const blob = await uploadBlob(connection, url, { accountId, type: 'message/rfc822', bytes })
    if (!blob) throw untold()
    const letter = { blobId: blob.blobId, mailboxIds: { [folder]: true }, keywords: { $seen: true } }
    const filed = outcomeOf(await this.#call('Email/import', { emails: { letter } }), 'created', 'letter')?.value
    if (!object(filed) || !isId(filed.id)) throw untold()
    return filed.id
  }

  async #hasLeft(id: string): Promise<boolean> {
    const { ids } = await this.#call('EmailSubmission/query', { filter: { emailIds: [id] }, limit: 1 })
    return Array.isArray(ids) && ids.length > 0
  }

  async #call(method: string, args: JsonObject): Promise<JsonObject> {
    const { connection, accountId } = this.#calendars
    const call = { method, accountId, args, using: [MAIL, SUBMISSION], callId: 'letter' }
    const outcome = await callMethod(connection, call)
    if (outcome.kind !== 'answer') throw untold()
    return outcome.args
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
