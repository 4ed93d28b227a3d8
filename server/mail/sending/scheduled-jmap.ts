import { asObject, isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import type { ScheduledCancelResult, ScheduledItem, ScheduledPage } from '../../../shared/mail/drafts.ts'
import type { MailAddress } from '../../../shared/mail/mail.ts'
import { SEND_CANCELED } from '../../../shared/mail/mail-tags.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { updateObject, type WriteResult } from '../../jmap/object-write.ts'
import { objectIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import type { DraftJmap, RevisionMetadata } from '../drafts/draft-jmap.ts'
import { draftIdHeader } from '../drafts/stored-draft.ts'
import { draftAgain, isDraftAgain, returnFolder } from './draft-again.ts'
import { TAG_LIMIT } from './send-status.ts'
import { isDraftId, Submissions, sendingDrafts } from './submissions.ts'

const LONGEST_LIST = 10_000
const LARGEST_PAGE = 25
const LISTED = ['pending', 'canceled']
const NOT_RESTORED = {
  unconfirmed: 'Restoring the draft could not be confirmed. Retry Restore draft from the Canceled list before editing.',
  unmarked: `The message cannot become a draft again: ${TAG_LIMIT} Until then, copy its text into a new message.`,
}
const SUBMISSION_PROPERTIES = ['id', 'emailId', 'sendAt', 'undoStatus']

interface ScheduledListOptions {
  status?: string
  position?: number
  /** The state that the page before was read at. */
  queryState?: string
}

interface CancelTarget {
  id: string
  emailId: string
  sendAt: string
}

/** Mail that waits for its time to be sent. Canceling never deletes anything: the message becomes a draft again. */
export class ScheduledJmap {
  readonly #drafts: DraftJmap
  readonly #submissions: Submissions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#drafts = sendingDrafts(connection, accountId)
    this.#submissions = new Submissions(connection, accountId)
  }

  async list({ status = 'pending', position = 0, queryState }: ScheduledListOptions = {}): Promise<ScheduledPage> {
    if (!LISTED.includes(status) || !isWholeNumber(position, 0, LONGEST_LIST))
      throw new Failure(400, 'INVALID_QUEUE', 'Choose a valid scheduled-message page.')

    const { mail } = this.#drafts
    const limit = Math.min(mail.connection.session.batchSize || LARGEST_PAGE, LARGEST_PAGE)
    const query = this.#submissions.call('EmailSubmission/query', {
      filter: { undoStatus: status },
      position,
      limit,
      calculateTotal: true,
    })
    const submissions = this.#submissions.call('EmailSubmission/get', {
      ids: resultReference(query, '/ids'),
      properties: SUBMISSION_PROPERTIES,
    })
    const messages = mail.call('Email/get', {
      ids: resultReference(submissions, '/list/*/emailId'),
      properties: ['id', 'subject', 'to', draftIdHeader],
    })

    const page = await query
    const { ids, total } = page
    if (!Array.isArray(ids) || typeof page.queryState !== 'string') throw cancelUncertain()
    if (queryState !== undefined && queryState !== page.queryState)
      throw new Failure(409, 'QUEUE_CHANGED', 'Scheduled messages changed. Refresh the list.')

    const { list } = await submissions
    const { list: emails } = await messages
    if (!Array.isArray(list) || !Array.isArray(emails)) throw cancelUncertain()
    const byId = new Map(emails.filter(isObject).map((email) => [email.id, email]))
    const next = position + ids.length
    const more = ids.length === limit && (!isWholeNumber(total) || next < total)
    return {
      items: list.filter(isObject).map((submission) => scheduledItem(submission, byId.get(submission.emailId))),
      queryState: page.queryState,
      nextPosition: more ? next : null,
    }
  }

  /** Cancels a delivery and brings its draft back. May be repeated until it says that the draft is restored. */
  async cancel(input: unknown): Promise<ScheduledCancelResult> {
    const { id, emailId, draftId, sendAt }: JsonObject = asObject(input)
    if (!isId(id) || typeof sendAt !== 'string' || Number.isNaN(Date.parse(sendAt)))
      throw new Failure(400, 'INVALID_SCHEDULE', 'Choose a scheduled message and refresh before cancelling.')
    const email = await this.#submissions.owned(emailId, draftId)
    const target = { id, emailId: String(email.id), sendAt }

    let submission = await this.#submission(target)
    if (submission.undoStatus === 'final')
      throw new Failure(
        409,
        'TOO_LATE_TO_CANCEL',
        'The server has already released this message. It can no longer be canceled.',
      )
    if (submission.undoStatus === 'pending') {
      // Whether the answer came or not: only the submission itself tells whether it is canceled.
      await this.#cancelSubmission(id, submission.state).catch(() => undefined)
      submission = await this.#submission(target).catch(() => {
        throw cancelUncertain()
      })
    }
    if (submission.undoStatus !== 'canceled') throw cancelUncertain()

    const restored = await this.#restore(target.emailId, String(draftId)).catch(() => 'unconfirmed' as const)
    const canceled = { status: 'canceled', id: target.emailId } as const
    if (restored === 'restored') return { ...canceled, restoredDraft: true }
    return { ...canceled, restoredDraft: false, warning: `Delivery was canceled. ${NOT_RESTORED[restored]}` }
  }

  #cancelSubmission(id: string, state: string): Promise<WriteResult> {
    const { connection, account } = this.#drafts.mail
    const written = { type: 'EmailSubmission', using: [MAIL, SUBMISSION], accountId: account.id, state }
    const failures = { changed: cancelUncertain, noResponse: cancelUncertain, rejected: cancelUncertain }
    return updateObject(connection, written, id, { undoStatus: 'canceled' }, failures)
  }

  /** The submission that the user was shown; another one, or one for another time, is not touched. */
  async #submission({ id, emailId, sendAt }: CancelTarget) {
    const answer = await this.#submissions.call('EmailSubmission/get', { ids: [id], properties: SUBMISSION_PROPERTIES })
    const found = objectIn(answer, id)
    const { state } = answer
    if (found?.emailId !== emailId || found.sendAt !== sendAt || typeof state !== 'string') throw cancelUncertain()
    return { undoStatus: found.undoStatus, state }
  }

  /** Makes the message of a canceled delivery a draft again, where nothing stands against it. */
  async #restore(id: string, draftId: string): Promise<'restored' | keyof typeof NOT_RESTORED> {
    const marks = awaitLater(this.#marks(id, draftId))
    // Wherever it was put meanwhile, the trash included, it comes back from there.
    const drafts = returnFolder(await this.#drafts.mail.writingOptions())
    let now = await marks
    if (!drafts) return 'unconfirmed'

    // First of all it is marked, so that this revision can never be submitted again.
    if (!now.keywords.includes(SEND_CANCELED)) {
      now = await this.#update(id, draftId, now, { [`keywords/${SEND_CANCELED}`]: true })
      if (!now.keywords.includes(SEND_CANCELED)) return 'unmarked'
    }
    if (!isDraftAgain(now, drafts)) now = await this.#update(id, draftId, now, draftAgain(drafts))
    return now.keywords.includes(SEND_CANCELED) && isDraftAgain(now, drafts) ? 'restored' : 'unconfirmed'
  }

  async #update(id: string, draftId: string, { state }: RevisionMetadata, patch: JsonObject) {
    await this.#drafts.updateMetadata(id, state, patch)
    return this.#marks(id, draftId)
  }

  async #marks(id: string, draftId: string): Promise<RevisionMetadata> {
    const now = await this.#drafts.readMetadata(id, draftId)
    if (!now) throw cancelUncertain()
    return now
  }
}

function scheduledItem(submission: JsonObject, email: JsonObject = {}): ScheduledItem {
  const draftId = email[draftIdHeader]
  const editable = isDraftId(draftId)
  return {
    id: String(submission.id),
    emailId: String(submission.emailId),
    sendAt: String(submission.sendAt),
    status: submission.undoStatus as ScheduledItem['status'],
    subject: isNonEmptyString(email.subject) ? email.subject : '(No subject)',
    to: Array.isArray(email.to) ? (email.to as MailAddress[]) : [],
    ...(editable && { draftId }),
    editable,
  }
}

function cancelUncertain(): Failure {
  return new Failure(
    409,
    'CANCEL_UNCERTAIN',
    'Cancellation is unconfirmed. Refresh or retry cancellation. Do not send a replacement yet.',
  )
}
