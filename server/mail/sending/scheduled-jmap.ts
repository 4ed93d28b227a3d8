/*
 * Lists scheduled messages page by page and cancels single ones through JMAP submissions. A page
 * comes from three linked calls, from query to submissions to messages, joined by message ID.
 * Canceling has a fixed order: check the message, cancel its submission, mark the message as
 * canceled, then turn it into a draft. A write counts as done only once a new read shows its
 * effect. Completed steps are skipped, so repeating a request continues where it stopped.
 */
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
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
import { findDraftFolder, isRestored, restorePatch } from './restore-draft.ts'
import { TAG_LIMIT } from './send-status.ts'
import { draftsForSending, isDraftId, Submissions } from './submissions.ts'

const MAX_LIST_LENGTH = 10_000
const PAGE_SIZE = 25
/**
 * Released messages have the status 'final' and can't be listed.
 */
const STATUSES = ['pending', 'canceled']
const NOT_RESTORED = {
  unconfirmed: 'Restoring the draft could not be confirmed. Retry Restore draft from the Canceled list before editing.',
  unmarked: `The message cannot become a draft again: ${TAG_LIMIT} Until then, copy its text into a new message.`,
}
const SUBMISSION_PROPERTIES = ['id', 'emailId', 'sendAt', 'undoStatus']

interface ScheduledListOptions {
  status?: string
  position?: number
  /** From the response for the previous page. */
  queryState?: string
}

/**
 * What the user saw in the list. `#readSubmission` accepts only a submission that matches all
 * three.
 */
interface CancelTarget {
  id: string
  emailId: string
  sendAt: string
}

/** Lists and cancels scheduled messages. Canceling never deletes a message, but turns it back into a draft. */
export class ScheduledJmap {
  readonly #drafts: DraftJmap
  readonly #submissions: Submissions

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#drafts = draftsForSending(connection, accountId)
    this.#submissions = new Submissions(connection, accountId)
  }

  async list({ status = 'pending', position = 0, queryState }: ScheduledListOptions = {}): Promise<ScheduledPage> {
    if (!STATUSES.includes(status) || !isWholeNumber(position, 0, MAX_LIST_LENGTH))
      throw new Failure(400, 'INVALID_QUEUE', 'Choose a valid scheduled-message page.')

    const { mail } = this.#drafts
    // A missing or zero batch size falls back to 25: a size of 10 gives 10, and 500 gives 25.
    const limit = Math.min(mail.connection.session.batchSize || PAGE_SIZE, PAGE_SIZE)
    // The three calls are started before the first await, because a JMAP result reference works
    // only within the same request.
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
      properties: ['id', 'subject', 'to', 'bcc', draftIdHeader],
    })

    const page = await query
    const { ids, total } = page
    if (!Array.isArray(ids) || typeof page.queryState !== 'string') throw cancelUncertain()
    // Positions shift when the list changes, so continuing with an old one could skip or repeat
    // messages. Without a state, as for the first page, nothing is compared.
    if (queryState !== undefined && queryState !== page.queryState)
      throw new Failure(409, 'QUEUE_CHANGED', 'Scheduled messages changed. Refresh the list.')

    const { list } = await submissions
    const { list: messageList } = await messages
    if (!Array.isArray(list) || !Array.isArray(messageList)) throw cancelUncertain()
    // Email/get may return messages in another order or omit missing ones, so they are matched by
    // ID rather than by index.
    const byId = new Map(messageList.filter(isObject).map((email) => [email.id, email]))
    const nextPosition = position + ids.length
    // With 25 of 60 messages from position 25, the next position is 50. Without a total, a full
    // page counts as a sign of more, so the last page can be empty.
    const hasMore = ids.length === limit && (!isWholeNumber(total) || nextPosition < total)
    return {
      items: list.filter(isObject).map((submission) => scheduledItem(submission, byId.get(submission.emailId))),
      queryState: page.queryState,
      nextPosition: hasMore ? nextPosition : null,
    }
  }

  /** Cancels a delivery and restores the draft. Can be repeated until the draft is restored. */
  async cancel(input: unknown): Promise<ScheduledCancelResult> {
    const { id, emailId, draftId, sendAt }: JsonObject = objectOf(input)
    if (!isId(id) || typeof sendAt !== 'string' || Number.isNaN(Date.parse(sendAt)))
      throw new Failure(400, 'INVALID_SCHEDULE', 'Choose a scheduled message and refresh before cancelling.')
    const email = await this.#submissions.owned(emailId, draftId)
    const target = { id, emailId: String(email.id), sendAt }

    let submission = await this.#readSubmission(target)
    if (submission.undoStatus === 'final')
      throw new Failure(
        409,
        'TOO_LATE_TO_CANCEL',
        'The server has already released this message. It can no longer be canceled.',
      )
    // A submission that is already canceled skips this and goes straight to restoring, which is
    // how a repeated request finishes an incomplete one.
    if (submission.undoStatus === 'pending') {
      // Ignore the response, since only the submission shows whether it is canceled.
      await this.#cancelSubmission(id, submission.state).catch(() => undefined)
      // The cancellation may have taken effect by now, so a failed read must be reported as
      // uncertain, whatever its own error says.
      submission = await this.#readSubmission(target).catch(() => {
        throw cancelUncertain()
      })
    }
    if (submission.undoStatus !== 'canceled') throw cancelUncertain()

    // Delivery is stopped at this point. So a failure here becomes a warning in a successful
    // result instead of an error.
    const outcome = await this.#restoreDraft(target.emailId, String(draftId)).catch(() => 'unconfirmed' as const)
    const canceled = { status: 'canceled', id: target.emailId } as const
    if (outcome === 'restored') return { ...canceled, restoredDraft: true }
    return { ...canceled, restoredDraft: false, warning: `Delivery was canceled. ${NOT_RESTORED[outcome]}` }
  }

  #cancelSubmission(id: string, state: string): Promise<WriteResult> {
    const { connection, account } = this.#drafts.mail
    const target = { type: 'EmailSubmission', using: [MAIL, SUBMISSION], accountId: account.id, state }
    const failures = { changed: cancelUncertain, noResponse: cancelUncertain, rejected: cancelUncertain }
    return updateObject(connection, target, id, { undoStatus: 'canceled' }, failures)
  }

  /** Reads a submission. Throws if it isn't the one that the user saw, or has another time. */
  async #readSubmission({ id, emailId, sendAt }: CancelTarget) {
    const response = await this.#submissions.call('EmailSubmission/get', {
      ids: [id],
      properties: SUBMISSION_PROPERTIES,
    })
    const submission = objectIn(response, id)
    const { state } = response
    // The times are compared as text, so the same moment in another notation counts as a different
    // time. A missing submission fails at the first comparison.
    if (submission?.emailId !== emailId || submission.sendAt !== sendAt || typeof state !== 'string')
      throw cancelUncertain()
    return { undoStatus: submission.undoStatus, state }
  }

  /** Turns the message of a canceled delivery back into a draft. */
  async #restoreDraft(id: string, draftId: string): Promise<'restored' | keyof typeof NOT_RESTORED> {
    const metadataRequest = awaitLater(this.#readMetadata(id, draftId))
    // The message is moved to this folder from wherever it is now, even from the trash.
    const folderId = findDraftFolder(await this.#drafts.mail.writingOptions())
    let metadata = await metadataRequest
    // Without a folder, nothing has been written yet, and the message isn't marked either.
    if (!folderId) return 'unconfirmed'

    // Mark the message first, so that this revision can never be submitted again.
    if (!metadata.keywords.includes(SEND_CANCELED)) {
      metadata = await this.#updateMetadata(id, draftId, metadata, { [`keywords/${SEND_CANCELED}`]: true })
      // The server accepted the write but didn't keep the keyword. Without it, restoring could
      // make this revision submittable again, so the message stays where it is.
      if (!metadata.keywords.includes(SEND_CANCELED)) return 'unmarked'
    }
    if (!isRestored(metadata, folderId))
      metadata = await this.#updateMetadata(id, draftId, metadata, restorePatch(folderId))
    // Both are checked once more, because the second write may have been accepted without full
    // effect.
    return metadata.keywords.includes(SEND_CANCELED) && isRestored(metadata, folderId) ? 'restored' : 'unconfirmed'
  }

  async #updateMetadata(id: string, draftId: string, { state }: RevisionMetadata, patch: JsonObject) {
    await this.#drafts.updateMetadata(id, state, patch)
    return this.#readMetadata(id, draftId)
  }

  /**
   * Throws if there is no metadata, which `cancel` turns into the outcome 'unconfirmed'.
   */
  async #readMetadata(id: string, draftId: string): Promise<RevisionMetadata> {
    const metadata = await this.#drafts.readMetadata(id, draftId)
    if (!metadata) throw cancelUncertain()
    return metadata
  }
}

/**
 * If the message wasn't returned with its submission, `email` is empty. The item is still listed,
 * as '(No subject)' and without recipients.
 */
function scheduledItem(submission: JsonObject, email: JsonObject = {}): ScheduledItem {
  const draftId = email[draftIdHeader]
  const editable = isDraftId(draftId)
  // Bcc is shown only if there is nobody in To.
  const recipients = [email.to, email.bcc].find((list) => Array.isArray(list) && list.length > 0)
  return {
    id: String(submission.id),
    emailId: String(submission.emailId),
    sendAt: String(submission.sendAt),
    status: submission.undoStatus as ScheduledItem['status'],
    subject: isNonEmptyString(email.subject) ? email.subject : '(No subject)',
    to: (recipients ?? []) as MailAddress[],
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
