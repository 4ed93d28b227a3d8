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
/** The number of newest messages in the Sent folder that are searched for a draft. */
const MAX_SENT_MESSAGES = 50
const MESSAGE_PROPERTIES = [
  'id',
  'keywords',
  'mailboxIds',
  'receivedAt',
  'from',
  draftIdHeader,
  deliveryHeader,
  receiptHeader,
]
const SUBMISSION_PROPERTIES = ['id', 'emailId', 'undoStatus', 'deliveryStatus', 'sendAt', 'envelope']

const readRules: ReadRules = {
  methods: { 'EmailSubmission/query': [MAIL, SUBMISSION], 'EmailSubmission/get': [MAIL, SUBMISSION] },
  readOnly: [405, 'METHOD_NOT_ALLOWED', 'Submission operation unavailable.'],
  // A shared account may allow everything but sending.
  errors: { forbidden: SENDING_DISABLED },
  failed: SEND_UNCERTAIN,
}

/** Returns the drafts of an account. Throws if nothing can be sent from it. */
export function draftsForSending(connection: JmapConnection, accountId: unknown): DraftJmap {
  const drafts = new DraftJmap(connection, accountId)
  if (connection.server.sending !== true || !drafts.mail.supports(SUBMISSION)) throw new Failure(...SENDING_DISABLED)
  return drafts
}

/** Reads submissions from the mail server, even if sending has been disabled. */
export class Submissions {
  readonly #mail: ReadOnlyJmap
  /** Calls a read-only method. */
  readonly call: ReadCall

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
    if (!this.#mail.supports(SUBMISSION))
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'Submission status is unavailable for this account.')
    this.call = readCall(connection, this.#mail.account.id, readRules)
  }

  /** Returns the message of a draft, in whatever folder it is. */
  async owned(id: unknown, draftId: unknown): Promise<JsonObject> {
    checkDraftIds(id, draftId)
    const email = await this.#mail.email(id, { properties: MESSAGE_PROPERTIES })
    if (!email || email[draftIdHeader] !== draftId)
      throw draftChanged('The saved message is no longer available. Refresh before continuing.')
    return email
  }

  async status(id: unknown, draftId: unknown, now: number): Promise<SendStatus | Undeliverable> {
    checkDraftIds(id, draftId)
    const message = this.owned(id, draftId)
    const query = this.call('EmailSubmission/query', { filter: { emailIds: [id] }, limit: 2 })
    const submissions = this.call('EmailSubmission/get', {
      ids: resultReference(query, '/ids'),
      properties: SUBMISSION_PROPERTIES,
    })
    const email = await message.catch((error: Failure) => error)
    if (email instanceof Error) return this.#findSentCopy(draftId, email)
    const { ids } = await query
    if (!Array.isArray(ids)) throw sendUncertain()
    if (ids.length === 0) return (await this.#sentStatus(email)) ?? this.#unsubmittedStatus(draftId, email, now)
    const { list } = await submissions
    const matches = Array.isArray(list) ? list.filter(isObject).filter(({ emailId }) => emailId === id) : []
    const statuses = matches.map((submission) => submittedStatus(email, submission, now))
    // If the message was sent again, there may still be an earlier submission that reached nobody.
    const status = statuses.find((each) => each.status !== 'undeliverable') ?? statuses[0]
    if (!status) throw sendUncertain()
    return status
  }

  /** Returns the messages that are scheduled for later. */
  async findScheduled(emailIds: string[], now: number): Promise<string[]> {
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

  /**
   * Some providers save a copy of sent messages themselves. If there is one, the draft was sent, even if it could not
   * be moved to the Sent folder.
   */
  async #unsubmittedStatus(draftId: unknown, email: JsonObject, now: number): Promise<SendStatus> {
    const status = unsubmittedStatus(email, now)
    if (!status.isOver || !(await this.#isInSentFolder(draftId))) return status
    return { status: 'accepted', warning: NOT_FILED }
  }

  /**
   * Called if a message no longer exists. Another device may have sent it: with IMAP providers it then has another id
   * in another folder. If it isn't in the Sent folder either, the error is thrown.
   */
  async #findSentCopy(draftId: unknown, error: Failure): Promise<SendStatus> {
    if (error.code !== 'DRAFT_CHANGED' || !(await this.#isInSentFolder(draftId))) throw error
    return { status: 'accepted' }
  }

  async #isInSentFolder(draftId: unknown): Promise<boolean> {
    const { items } = await this.#mail.mailboxes()
    const inMailbox = items.find(({ role }) => role === 'sent')?.id
    if (!inMailbox) return false
    const [, headerName] = draftIdHeader.split(':')
    // Some servers can't search for Tavro's headers, and return an empty result instead of an error.
    return (
      (await this.#hasSent(draftId, { inMailbox })) ||
      (await this.#hasSent(draftId, { inMailbox, header: [headerName, draftId] }))
    )
  }

  /** Whether one of the newest messages that match a filter is the sent form of a draft. */
  async #hasSent(draftId: unknown, filter: JsonObject): Promise<boolean> {
    const limit = Math.min(MAX_SENT_MESSAGES, this.#mail.connection.session.batchSize)
    const sort = [{ property: 'receivedAt', isAscending: false }]
    const query = this.#mail.call('Email/query', { filter, sort, limit })
    const emailRequest = this.#mail.call('Email/get', {
      ids: resultReference(query, '/ids'),
      properties: MESSAGE_PROPERTIES,
    })
    const { list } = await emailRequest.catch((): JsonObject => ({}))
    const emails = Array.isArray(list) ? list.filter(isObject) : []
    return emails.some((email) => email[draftIdHeader] === draftId && !trueKeys(email.keywords).includes('$draft'))
  }

  /**
   * Servers may delete a submission after sending the message (RFC 8621, section 7). Then its folder is the proof,
   * since only a successful submission moves a reserved draft to the Sent folder.
   */
  async #sentStatus(email: JsonObject): Promise<SendStatus | undefined> {
    const keywords = trueKeys(email.keywords)
    if (!keywords.includes(SEND_PENDING) || keywords.includes('$draft') || keywords.includes(SEND_CANCELED)) return
    const { items } = await this.#mail.mailboxes()
    const folders = trueKeys(email.mailboxIds)
    return items.some(({ id, role }) => role === 'sent' && folders.includes(id)) ? { status: 'accepted' } : undefined
  }
}

export function checkDraftIds(id: unknown, draftId: unknown): asserts id is string {
  if (!isId(id) || !isDraftId(draftId)) throw new Failure(400, 'INVALID_DRAFT', 'Choose a saved Tavro draft.')
}

export function isDraftId(value: unknown): value is string {
  return typeof value === 'string' && DRAFT_ID.test(value)
}
