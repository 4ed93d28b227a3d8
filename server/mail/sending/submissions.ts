import { isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import type { SendStatus } from '../../../shared/mail/drafts.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'
import { deliveryHeader, receiptHeader } from '../drafts/delivery-options.ts'
import { DraftJmap } from '../drafts/draft-jmap.ts'
import { draftChanged, draftIdHeader } from '../drafts/stored-draft.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import {
  NOT_FILED,
  SEND_UNCERTAIN,
  sendUncertain,
  submittedStatus,
  type Undeliverable,
  unsubmittedStatus,
} from './send-status.ts'

const DRAFT_ID = /^[0-9a-f-]{36}$/i
const SENDING_DISABLED = [403, 'SENDING_DISABLED', 'Sending is not enabled for this connection.'] as const
/** Messages among the sent ones that are looked at one by one. */
const NEWEST = 50
const STATE_PROPERTIES = [
  'id',
  'keywords',
  'mailboxIds',
  'receivedAt',
  'from',
  draftIdHeader,
  deliveryHeader,
  receiptHeader,
]
const STATUS_PROPERTIES = ['id', 'emailId', 'undoStatus', 'deliveryStatus', 'sendAt', 'envelope']

const readRules: ReadRules = {
  methods: { 'EmailSubmission/query': [MAIL, SUBMISSION], 'EmailSubmission/get': [MAIL, SUBMISSION] },
  readOnly: [405, 'METHOD_NOT_ALLOWED', 'Submission operation unavailable.'],
  // Somebody else's mail may be shared with all but its sending.
  errors: { forbidden: SENDING_DISABLED },
  failed: SEND_UNCERTAIN,
}

/** The drafts of an account from which mail can be sent; any other is refused. */
export function sendingDrafts(connection: JmapConnection, accountId: unknown): DraftJmap {
  const drafts = new DraftJmap(connection, accountId)
  if (connection.server.sending !== true || !drafts.mail.supports(SUBMISSION)) throw new Failure(...SENDING_DISABLED)
  return drafts
}

/** What the mail server knows of sent mail. It can be looked up even where sending is off by now. */
export class Submissions {
  readonly #mail: ReadOnlyJmap
  /** One method call that changes nothing. */
  readonly call: ReadCall

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
    if (!this.#mail.supports(SUBMISSION))
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'Submission status is unavailable for this account.')
    this.call = readCall(connection, this.#mail.account.id, readRules)
  }

  /** The message of a draft, wherever it is kept by now. */
  async owned(id: unknown, draftId: unknown): Promise<JsonObject> {
    checkDraft(id, draftId)
    const email = await this.#mail.email(id, { properties: STATE_PROPERTIES })
    if (!email || email[draftIdHeader] !== draftId)
      throw draftChanged('The saved message is no longer available. Refresh before continuing.')
    return email
  }

  async status(id: unknown, draftId: unknown, now: number): Promise<SendStatus | Undeliverable> {
    checkDraft(id, draftId)
    const message = this.owned(id, draftId)
    const query = this.call('EmailSubmission/query', { filter: { emailIds: [id] }, limit: 2 })
    const submissions = this.call('EmailSubmission/get', {
      ids: resultReference(query, '/ids'),
      properties: STATUS_PROPERTIES,
    })
    const email = await message.catch((error: Failure) => error)
    if (email instanceof Error) return this.#sentElsewhere(draftId, email)
    const { ids } = await query
    if (!Array.isArray(ids)) throw sendUncertain()
    if (ids.length === 0) return (await this.#filedAsSent(email)) ?? this.#unsubmitted(draftId, email, now)
    const { list } = await submissions
    const all = Array.isArray(list) ? list.filter(isObject).filter(({ emailId }) => emailId === id) : []
    const standings = all.map((submission) => submittedStatus(email, submission, now))
    // One that reached nobody may still be there when the message has been sent again.
    const standing = standings.find(({ status }) => status !== 'undeliverable') ?? standings[0]
    if (!standing) throw sendUncertain()
    return standing
  }

  /** Which of these messages wait for the time at which they shall leave. */
  async scheduled(emailIds: string[], now: number): Promise<string[]> {
    const query = this.call('EmailSubmission/query', { filter: { emailIds, undoStatus: 'pending' } })
    const submissions = this.call('EmailSubmission/get', {
      ids: resultReference(query, '/ids'),
      properties: ['id', 'emailId', 'sendAt'],
    })
    const { list } = await submissions
    if (!Array.isArray(list)) throw sendUncertain()
    const waiting = list.filter(isObject).filter(({ sendAt }) => Date.parse(String(sendAt)) > now)
    return emailIds.filter((id) => waiting.some(({ emailId }) => emailId === id))
  }

  /** Providers may keep a copy of what leaves: a draft that has one is not open, though nobody could file it. */
  async #unsubmitted(draftId: unknown, email: JsonObject, now: number): Promise<SendStatus> {
    const status = unsubmittedStatus(email, now)
    if (!status.isOver || !(await this.#isAmongSent(draftId))) return status
    return { status: 'accepted', warning: NOT_FILED }
  }

  /**
   * A message that is gone may have been sent by another computer, or before this server was started again: at IMAP
   * providers it has another id in another folder. When it is not among the sent ones either, the error stands.
   */
  async #sentElsewhere(draftId: unknown, error: Failure): Promise<SendStatus> {
    if (error.code !== 'DRAFT_CHANGED' || !(await this.#isAmongSent(draftId))) throw error
    return { status: 'accepted' }
  }

  async #isAmongSent(draftId: unknown): Promise<boolean> {
    const { items } = await this.#mail.mailboxes()
    const inMailbox = items.find(({ role }) => role === 'sent')?.id
    if (!inMailbox) return false
    const [, name] = draftIdHeader.split(':')
    // Not every server finds messages by our headers, and some say so by finding none.
    return (
      (await this.#hasSent(draftId, { inMailbox })) ||
      (await this.#hasSent(draftId, { inMailbox, header: [name, draftId] }))
    )
  }

  /** Whether a draft is among the newest messages of a kind, and no draft any more. */
  async #hasSent(draftId: unknown, filter: JsonObject): Promise<boolean> {
    const limit = Math.min(NEWEST, this.#mail.connection.session.batchSize)
    const sort = [{ property: 'receivedAt', isAscending: false }]
    const query = this.#mail.call('Email/query', { filter, sort, limit })
    const found = this.#mail.call('Email/get', { ids: resultReference(query, '/ids'), properties: STATE_PROPERTIES })
    const { list } = await found.catch((): JsonObject => ({}))
    const emails = Array.isArray(list) ? list.filter(isObject) : []
    return emails.some((email) => email[draftIdHeader] === draftId && !trueKeys(email.keywords).includes('$draft'))
  }

  /**
   * Servers may forget a submission once the message has left (RFC 8621, section 7). Then its place tells: only a
   * submission that succeeded takes a reserved draft to the sent messages.
   */
  async #filedAsSent(email: JsonObject): Promise<SendStatus | undefined> {
    const keywords = trueKeys(email.keywords)
    if (!keywords.includes(SEND_PENDING) || keywords.includes('$draft') || keywords.includes(SEND_CANCELED)) return
    const { items } = await this.#mail.mailboxes()
    const folders = trueKeys(email.mailboxIds)
    return items.some(({ id, role }) => role === 'sent' && folders.includes(id)) ? { status: 'accepted' } : undefined
  }
}

export function checkDraft(id: unknown, draftId: unknown): asserts id is string {
  if (!isId(id) || !isDraftId(draftId)) throw new Failure(400, 'INVALID_DRAFT', 'Choose a saved Tavro draft.')
}

export function isDraftId(value: unknown): value is string {
  return typeof value === 'string' && DRAFT_ID.test(value)
}
