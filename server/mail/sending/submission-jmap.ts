import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import type { SendStatus } from '../../../shared/mail/drafts.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { callMethod, postMethods } from '../../jmap/method-call.ts'
import { Failure } from '../../lib/failure.ts'
import { futureDate } from '../drafts/draft-input.ts'
import { type DraftJmap, timeoutForFiles } from '../drafts/draft-jmap.ts'
import { findRevisions } from '../drafts/draft-revisions.ts'
import { draftChanged, type StoredDraft } from '../drafts/stored-draft.ts'
import { DraftReservations, hasUnreleasedDrafts, isOnlyRevision, type Revision } from './draft-reservations.ts'
import { findDraftFolder, isRestored, restorePatch } from './restore-draft.ts'
import { type Attempt, CREATION_ID, isUnprocessed, parseAttempt, SUBMISSION_CALL_ID } from './send-attempt.ts'
import { holdUntil, needsConfirmation, sendPlan } from './send-plan.ts'
import {
  notDelivered,
  SERVER_BUSY,
  sendRejected,
  sendUncertain,
  submissionRejected,
  type Undeliverable,
} from './send-status.ts'
import { checkDraftIds, draftsForSending, Submissions } from './submissions.ts'

const MAX_RESERVATIONS = 2
/** Drafts can be sent even if the clock of the mail server is wrong by this much. */
const MAX_CLOCK_DIFFERENCE_MS = 3_600_000
/** For the submission to a mail provider, in addition to the time for the files. */
const SUBMISSION_TIMEOUT_MS = 30_000
const MAX_RESTORES = 4
/** The error codes for a draft that has changed since it was read. */
const CHANGED_CODES = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT']

/** A draft that only this request can submit. */
interface ReservedDraft {
  draft: StoredDraft
  submission: JsonObject
  filing: JsonObject
  /** The time for a scheduled message. Undefined to send it now. */
  holdUntilTime?: string
  /** Whether the submission has to be read, since the response doesn't contain everything that the user has to know. */
  needsStatus: boolean
}

/**
 * Sends saved drafts, each revision at most once. A keyword first reserves the revision for a single attempt. It is
 * written with `ifInState`, so that only one tab or device can do that, even after a restart. If the outcome of the
 * attempt is unknown, it is read from the mail server, never repeated.
 */
export class SubmissionJmap {
  readonly #drafts: DraftJmap
  readonly #reservations: DraftReservations
  readonly #submissions: Submissions

  /** Throws if nothing can be sent from the account. */
  constructor(connection: JmapConnection, accountId: unknown) {
    this.#drafts = draftsForSending(connection, accountId)
    this.#reservations = new DraftReservations(this.#drafts)
    this.#submissions = new Submissions(connection, accountId)
  }

  async send(input: unknown, now = Date.now()): Promise<SendStatus> {
    const request: JsonObject = objectOf(input)
    checkDraftIds(request.id, request.draftId)
    let failure: Failure | undefined
    for (let attempts = 0; ; attempts++) {
      // Read again after a failure, since another tab or device may be sending the draft.
      const statusRequest = awaitLater(this.status(request.id, request.draftId, now))
      const preparation = awaitLater(this.#prepare(request, now))
      const status = await statusRequest
      if (status.status === 'unknown') throw sendUncertain()
      if (status.status !== 'not-started') return status
      // Somebody else has changed the draft before anything was written.
      if (failure && (failure.code !== 'DRAFT_CHANGED' || attempts === MAX_RESERVATIONS)) throw failure
      const reserved = await this.#reserve(preparation).catch(toChangedFailure)
      if (!(reserved instanceof Failure)) return this.#submitReserved(reserved, now)
      failure = reserved
    }
  }

  /** Returns the status of a revision. If it reached nobody, it becomes a draft again before this is reported. */
  async status(id: unknown, draftId: unknown, now: number): Promise<SendStatus> {
    const status = await this.#submissions.status(id, draftId, now)
    const revision = { id: String(id), draftId: String(draftId) }
    if (status.status === 'undeliverable') return this.#restoreUndelivered(revision, status, now)
    if (status.status !== 'unknown' || !(await this.#reservations.releaseRemaining(revision))) return status
    return this.status(id, draftId, now)
  }

  /** Submits a reserved draft. There is only one attempt. */
  async #submitReserved(reserved: ReservedDraft, now: number): Promise<SendStatus> {
    const { draft, submission, filing, holdUntilTime, needsStatus } = reserved
    const attempt = await this.#submit(draft, {
      create: { [CREATION_ID]: submission },
      onSuccessUpdateEmail: { [`#${CREATION_ID}`]: filing },
    })
    if (attempt.kind === 'submitted') {
      // Mail servers round `sendAt`, so it may be in the future even if the message is sent now. It must not count as
      // scheduled.
      const status = await this.#readStatus(draft, holdUntilTime === undefined ? Number.POSITIVE_INFINITY : now)
      if (status) return status
      if (needsStatus) throw sendUncertain()
      return acceptedStatus(attempt)
    }
    if (attempt.kind === 'unknown' || !(await this.#reservations.releaseUnsubmitted(draft))) throw sendUncertain()
    if (attempt.kind === 'unprocessed') throw sendRejected(SERVER_BUSY)
    const recipients = [...draft.to, ...draft.cc, ...draft.bcc].map(({ email }) => email)
    const { server } = this.#drafts.mail.connection
    throw submissionRejected(attempt.error, recipients, { isScheduled: holdUntilTime !== undefined, server })
  }

  /** Reads and checks everything that is needed to send a draft. */
  async #prepare({ id, draftId, sendAt }: JsonObject, now: number): Promise<{ draft: ReservedDraft; state: string }> {
    const { connection, account } = this.#drafts.mail
    const sender = { server: connection.server, session: connection.session, accountId: account.id }
    const holdUntilTime = sendAt === undefined ? undefined : holdUntil(sendAt, sender, now)
    const requests = {
      options: awaitLater(this.#drafts.mail.writingOptions()),
      revisions: awaitLater(findRevisions(this.#drafts.mail, String(draftId))),
    }
    const { email: draft } = await this.#drafts.record(id)
    if (draft.keywords.includes(SEND_PENDING)) throw sendUncertain()
    if (!holdUntilTime && futureDate(draft.sentAt, now, MAX_CLOCK_DIFFERENCE_MS))
      throw new Failure(400, 'INVALID_DRAFT', 'The date of this draft is in the future. Save it again to send it now.')
    // Checked first, since other checks fail as well for a draft in the trash.
    const revisions = await requests.revisions
    if (!isOnlyRevision(draft.id, revisions.ids))
      throw draftChanged(
        'The draft changed or multiple revisions exist. Refresh and resolve earlier revisions before sending.',
      )
    // Otherwise, they would remain in Drafts after the message was sent.
    await this.#drafts.removeRevisions(draft.draftId, revisions.replacedIds)
    const plan = sendPlan(draft, await requests.options, sender, holdUntilTime)
    const needsStatus = holdUntilTime !== undefined || needsConfirmation(draft.deliveryOptions)
    return { draft: { draft, ...plan, holdUntilTime, needsStatus }, state: revisions.state }
  }

  async #reserve(preparation: Promise<{ draft: ReservedDraft; state: string }>): Promise<ReservedDraft> {
    const { draft, state } = await preparation
    await this.#reservations.reserve(draft.draft, state)
    return draft
  }

  async #submit({ id, files }: StoredDraft, args: JsonObject): Promise<Attempt> {
    const { connection, account } = this.#drafts.mail
    const accountId = account.id
    try {
      const responses = await postMethods(
        connection,
        [MAIL, SUBMISSION],
        [['EmailSubmission/set', { ...args, accountId }, SUBMISSION_CALL_ID]],
        { timeout: SUBMISSION_TIMEOUT_MS + timeoutForFiles(files) },
      )
      return parseAttempt(responses, accountId, id)
    } catch (error) {
      return { kind: isUnprocessed(error) ? 'unprocessed' : 'unknown' }
    }
  }

  /**
   * Reads a new submission once, since mail servers also accept messages that they can't deliver to anyone. Returns
   * undefined if the server no longer has it.
   */
  async #readStatus({ id, draftId }: Revision, now: number): Promise<SendStatus | undefined> {
    const status = await this.status(id, draftId, now).catch((error: unknown) => {
      throw error instanceof Failure && error.code === 'SEND_REJECTED' ? error : sendUncertain()
    })
    // Another tab or device has already restored the draft, since it reached nobody.
    if (status.status === 'not-started') throw notDelivered([])
    return status.status === 'unknown' ? undefined : status
  }

  /**
   * Turns a message that reached nobody back into a draft, then deletes its submission. In the other order, it would
   * count as sent while it is in the Sent folder. Other tabs may do the same at the same time, so each write depends on
   * what was read with it.
   */
  async #restoreUndelivered({ id, draftId }: Revision, { refused }: Undeliverable, now: number): Promise<SendStatus> {
    for (let attempts = 0; attempts < MAX_RESTORES; attempts++) {
      const requests = {
        metadata: awaitLater(this.#drafts.readMetadata(id, draftId)),
        status: awaitLater(this.#submissions.status(id, draftId, now)),
        options: awaitLater(this.#drafts.mail.writingOptions()),
      }
      try {
        const metadata = await requests.metadata
        const status = await requests.status
        if (status.status === 'not-started') throw notDelivered(refused)
        if (status.status !== 'undeliverable') return status
        const folderId = findDraftFolder(await requests.options)
        if (!metadata || !folderId) break
        if (!isRestored(metadata, folderId))
          await this.#drafts.updateMetadata(id, metadata.state, restorePatch(folderId))
        await this.#deleteSubmission(status.submissionId)
        throw notDelivered(refused)
      } catch (error) {
        if (error instanceof Failure && (error.status === 401 || error.code === 'SEND_REJECTED')) throw error
        // Other mail has changed or the response was lost. The next read shows the current status.
      }
    }
    throw sendUncertain()
  }

  async #deleteSubmission(submissionId: string): Promise<void> {
    const { connection, account } = this.#drafts.mail
    const args = { destroy: [submissionId] }
    const using = [MAIL, SUBMISSION]
    await callMethod(connection, {
      method: 'EmailSubmission/set',
      accountId: account.id,
      args,
      using,
      callId: SUBMISSION_CALL_ID,
    })
  }
}

/** Returns the status of a revision. Works even if sending has been disabled, unless a draft has to be restored. */
export async function sendStatus(
  connection: JmapConnection,
  accountId: unknown,
  id: unknown,
  draftId: unknown,
  now: number,
): Promise<SendStatus> {
  const status = await new Submissions(connection, accountId).status(id, draftId, now)
  const isFinal = status.status !== 'undeliverable' && !hasUnreleasedDrafts(connection.session)
  if (isFinal) return status
  return new SubmissionJmap(connection, accountId).status(id, draftId, now)
}

/** Returns the failure if the draft has changed since it was read. */
function toChangedFailure(error: unknown): Failure {
  if (error instanceof Failure && CHANGED_CODES.includes(error.code)) return error
  throw error
}

function acceptedStatus({ id, isFiled }: { id: string; isFiled: boolean }): SendStatus {
  return {
    status: 'accepted',
    submissionId: id,
    ...(!isFiled && {
      warning: 'Submitted, but the Sent-folder update was not confirmed. Do not send it again.',
    }),
  }
}
