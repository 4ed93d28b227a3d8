import type { SendStatus } from '../../../shared/drafts.ts'
import { type JsonObject, object, trueKeys } from '../../../shared/json.ts'
import { SEND_CANCELED, SEND_PENDING } from '../../../shared/mail-tags.ts'
import { outcomeOf } from '../../jmap/answers.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../jmap/failure.ts'
import { isId } from '../../jmap/ids.ts'
import { methodOutcome, postMethods } from '../../jmap/method-call.ts'
import { deliveryHeader, receiptHeader } from '../drafts/delivery-options.ts'
import { DraftJmap } from '../drafts/draft-jmap.ts'
import { draftChanged, draftIdHeader, type StoredDraft } from '../drafts/stored-draft.ts'
import { type Attempt, attempted, SEND, SUBMISSION_CALL, turnedAway } from './send-attempt.ts'
import { holdUntil, needsConfirmation, sendPlan } from './send-plan.ts'
import { sendUncertain, submittedStatus, unsubmittedStatus } from './send-status.ts'

const METHODS = ['EmailSubmission/query', 'EmailSubmission/get', 'EmailSubmission/set']
const DRAFT_ID = /^[0-9a-f-]{36}$/i
const MOST_RESERVATIONS = 2
const MOST_RELEASES = 3
/** What a draft is refused for when it is no longer as it was read. */
const OVERTAKEN = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT']

/** A draft that only this request may submit. */
interface ReservedDraft {
  draft: StoredDraft
  submission: JsonObject
  filing: JsonObject
  /** The answer to the submission will not say all that the user has to know. */
  needsReading: boolean
}

/**
 * Sends saved drafts, each revision at most once. A keyword on the revision, written under the mail's state, reserves
 * it for one attempt, whatever tabs, computers or restarts there are; what cannot be confirmed is read, never repeated.
 */
export class SubmissionJmap {
  readonly drafts: DraftJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.drafts = new DraftJmap(connection, accountId)
  }

  submissionAvailable(): void {
    if (!this.drafts.mail.offers(SUBMISSION))
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'Submission status is unavailable for this account.')
  }

  sendingEnabled(): void {
    this.drafts.enabled()
    if (this.drafts.mail.connection.server.sending !== true || !this.drafts.mail.offers(SUBMISSION))
      throw sendingDisabled()
  }

  /** The answer to one submission method. */
  async submissionCall(method: string, args: JsonObject): Promise<JsonObject> {
    const outcome = methodOutcome(await this.#post(method, args), method, this.drafts.mail.account.id, SUBMISSION_CALL)
    // Somebody else's mail may be shared with all but its sending.
    if (outcome.kind === 'error' && outcome.type === 'forbidden') throw sendingDisabled()
    if (outcome.kind !== 'answer') throw sendUncertain()
    return outcome.args
  }

  /** The message of a draft, wherever it is kept by now. */
  async owned(id: unknown, draftId: unknown): Promise<JsonObject> {
    if (!isId(id) || !isDraftId(draftId)) throw new Failure(400, 'INVALID_DRAFT', 'Choose a saved Tavro draft.')
    const properties = ['id', 'keywords', 'mailboxIds', 'from', draftIdHeader, deliveryHeader, receiptHeader]
    const email = await this.drafts.mail.email(id, { properties })
    if (email?.[draftIdHeader] !== draftId)
      throw draftChanged('The saved message is no longer available. Refresh before continuing.')
    return email
  }

  async status(id: unknown, draftId: unknown, now = Date.now()): Promise<SendStatus> {
    this.submissionAvailable()
    const email = await this.owned(id, draftId)
    const { ids } = await this.submissionCall('EmailSubmission/query', {
      filter: { emailIds: [id] },
      limit: 2,
    })
    if (!Array.isArray(ids)) throw sendUncertain()
    if (ids.length === 0) return (await this.#filedAsSent(email)) ?? unsubmittedStatus(email)
    const { list } = await this.submissionCall('EmailSubmission/get', {
      ids,
      properties: ['id', 'emailId', 'undoStatus', 'deliveryStatus', 'sendAt', 'envelope'],
    })
    const submission = Array.isArray(list) && list.filter(object).find(({ emailId }) => emailId === id)
    if (!submission) throw sendUncertain()
    return submittedStatus(email, submission, now)
  }

  async send(input: unknown, now = Date.now()): Promise<SendStatus> {
    this.sendingEnabled()
    const request: JsonObject = object(input) ? input : {}
    let refusal: Failure | undefined
    for (let tries = 0; ; tries++) {
      // Also after a refusal: the draft may have changed because another tab or computer is sending it.
      const stands = await this.status(request.id, request.draftId, now)
      if (stands.status === 'unknown') throw sendUncertain()
      if (stands.status !== 'not-started') return stands
      // Mail that arrives meanwhile looks like a change of the draft; nothing has been written then.
      if (refusal && (refusal.code !== 'DRAFT_CHANGED' || tries === MOST_RESERVATIONS)) throw refusal
      const reserved = await this.#reserved(request, now).catch(overtaken)
      if (!(reserved instanceof Failure)) return this.#submitted(reserved, now)
      refusal = reserved
    }
  }

  /**
   * Servers may forget a submission once the message has left (RFC 8621, section 7). Then its place tells: only a
   * submission that succeeded takes a reserved draft to the sent messages.
   */
  async #filedAsSent(email: JsonObject): Promise<SendStatus | undefined> {
    const keywords = trueKeys(email.keywords)
    if (!keywords.includes(SEND_PENDING) || keywords.includes('$draft') || keywords.includes(SEND_CANCELED)) return
    const { items } = await this.drafts.mail.mailboxes()
    const folders = trueKeys(email.mailboxIds)
    return items.some(({ id, role }) => role === 'sent' && folders.includes(id)) ? { status: 'accepted' } : undefined
  }

  /** Makes the one attempt to submit a reserved draft. */
  async #submitted(reserved: ReservedDraft, now: number): Promise<SendStatus> {
    const { draft, submission, filing, needsReading } = reserved
    const attempt = await this.#submit(draft.id, {
      create: { [SEND]: submission },
      onSuccessUpdateEmail: { [`#${SEND}`]: filing },
    })
    if (attempt.kind === 'submitted') return needsReading ? this.#confirmed(draft, now) : accepted(attempt)
    const released = attempt.kind !== 'unknown' && (await this.#release(draft))
    if (attempt.kind === 'rejected' && released)
      throw new Failure(
        400,
        'SEND_REJECTED',
        'The server rejected this message before sending. Check the sender, recipients and account permissions, then retry.',
      )
    throw sendUncertain()
  }

  /** Checks that a draft can be sent as it is, and reserves it. */
  async #reserved({ id, sendAt }: JsonObject, now: number): Promise<ReservedDraft> {
    const {
      connection,
      account: { id: accountId },
    } = this.drafts.mail
    const account = { server: connection.server, session: connection.session, accountId }
    const heldUntil = sendAt === undefined ? undefined : holdUntil(sendAt, account, now)
    const { email: draft, state } = await this.drafts.record(id)
    if (draft.keywords.includes(SEND_PENDING)) throw sendUncertain()
    const plan = sendPlan(draft, await this.drafts.mail.writingOptions(), account, heldUntil)
    const revisions = await this.drafts.revisions(draft.draftId)
    if (revisions.state !== state || revisions.ids.length !== 1 || revisions.ids[0] !== draft.id)
      throw draftChanged(
        'The draft changed or multiple revisions exist. Refresh and resolve earlier revisions before sending.',
      )
    await this.#reserve(draft, state)
    return { draft, ...plan, needsReading: heldUntil !== undefined || needsConfirmation(draft.deliveryOptions) }
  }

  /** Wins the right to the one attempt to send a revision, or throws. */
  async #reserve(draft: { id: string; draftId: string }, state: string): Promise<void> {
    const { id, draftId } = draft
    const answer = await this.drafts.set({
      ifInState: state,
      update: { [id]: { [`keywords/${SEND_PENDING}`]: true } },
    })
    if (!outcomeOf(answer, 'updated', id))
      throw draftChanged('The draft changed before sending. Refresh before continuing.')
    // Some servers accept a keyword and do not keep it; then it would stop nobody else.
    const now = await this.drafts.marks(id, draftId).catch(() => undefined)
    const holds =
      now?.state === answer.newState && [SEND_PENDING, '$draft'].every((each) => now?.keywords.includes(each))
    if (holds) return
    await this.#release(draft)
    throw sendUncertain()
  }

  /** Gives a reservation back. Only its holder may, and only when nothing was submitted. */
  async #release({ id, draftId }: { id: string; draftId: string }): Promise<boolean> {
    let unanswered: string | undefined
    for (let tries = 0; tries < MOST_RELEASES; tries++) {
      try {
        const now = await this.drafts.marks(id, draftId)
        if (!now?.keywords.includes(SEND_PENDING)) return true
        // It may have been given back, and somebody else holds it by now.
        if (unanswered !== undefined && unanswered !== now.state) return false
        const update = { [id]: { [`keywords/${SEND_PENDING}`]: null } }
        const answer = await this.drafts.set({ ifInState: now.state, update }).catch((error: Failure) => {
          if (error.code !== 'DRAFT_CHANGED') unanswered = now.state
          throw error
        })
        return outcomeOf(answer, 'updated', id) !== undefined
      } catch {
        // Mail that arrives meanwhile or a lost answer: the next read tells how the revision stands.
      }
    }
    return false
  }

  async #submit(emailId: string, args: JsonObject): Promise<Attempt> {
    try {
      return attempted(await this.#post('EmailSubmission/set', args), this.drafts.mail.account.id, emailId)
    } catch (error) {
      return { kind: turnedAway(error) ? 'turned away' : 'unknown' }
    }
  }

  /** Reads a new submission back where the answer to its creation does not say enough. */
  async #confirmed({ id, draftId }: { id: string; draftId: string }, now: number) {
    const status = await this.status(id, draftId, now).catch(() => undefined)
    if (!status || status.status === 'unknown' || status.status === 'not-started') throw sendUncertain()
    return status
  }

  async #post(method: string, args: JsonObject): Promise<unknown[]> {
    if (!METHODS.includes(method)) throw new Failure(405, 'METHOD_NOT_ALLOWED', 'Submission operation unavailable.')
    // What was sent can be looked up even where sending is off by now.
    if (method === 'EmailSubmission/set') this.sendingEnabled()
    else this.submissionAvailable()
    return postMethods(
      this.drafts.mail.connection,
      [MAIL, SUBMISSION],
      [[method, { ...args, accountId: this.drafts.mail.account.id }, SUBMISSION_CALL]],
    )
  }
}

/** Gives back the refusal of a draft that is no longer as it was read. */
function overtaken(error: unknown): Failure {
  if (error instanceof Failure && OVERTAKEN.includes(error.code)) return error
  throw error
}

function sendingDisabled(): Failure {
  return new Failure(403, 'SENDING_DISABLED', 'Sending is not enabled for this connection.')
}

export function isDraftId(value: unknown): value is string {
  return typeof value === 'string' && DRAFT_ID.test(value)
}

function accepted({ id, filed }: { id: string; filed: boolean }): SendStatus {
  return {
    status: 'accepted',
    submissionId: id,
    ...(!filed && {
      warning: 'Submitted, but the Sent-folder update was not confirmed. Do not send it again.',
    }),
  }
}
