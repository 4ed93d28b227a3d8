import { asObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { SendStatus } from '../../../shared/mail/drafts.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { MAIL, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { callMethod, postMethods } from '../../jmap/method-call.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { futureDate } from '../drafts/draft-input.ts'
import { type DraftJmap, timeoutForFiles } from '../drafts/draft-jmap.ts'
import { findRevisions } from '../drafts/draft-revisions.ts'
import { draftChanged, type StoredDraft } from '../drafts/stored-draft.ts'
import { draftAgain, isDraftAgain, returnFolder } from './draft-again.ts'
import { type Attempt, attempted, SEND, SUBMISSION_CALL, turnedAway } from './send-attempt.ts'
import { holdUntil, needsConfirmation, sendPlan } from './send-plan.ts'
import {
  notDelivered,
  refusedSubmission,
  sendRejected,
  sendUncertain,
  TAG_LIMIT,
  type Undeliverable,
} from './send-status.ts'
import { checkDraft, Submissions, sendingDrafts } from './submissions.ts'

const MOST_RESERVATIONS = 2
/** A mail server whose clock is wrong must not keep anybody from sending. */
const CLOCKS_APART = 3_600_000
const MOST_RELEASES = 3
/** Milliseconds for the answer to a reservation: nobody can say later whose it is, so the draft would stay reserved. */
const RESERVING = 30_000
/** Milliseconds that a mail provider gets to hand a letter on, beside the time for its files. */
const HANDING_OVER = 30_000
const MOST_RETURNS = 4
/** What a draft is refused for when it is no longer as it was read. */
const OVERTAKEN = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT']

const MOST_NOTED = 100
const TURNED_AWAY = 'The mail server takes no messages just now. Nothing was sent. Try again later.'
/** Drafts that stay reserved although nothing was submitted, since the mail server could not be told. */
const unsubmitted = perSignIn(() => new ExpiringCache<true>({ maxSize: MOST_NOTED }))

type Revision = Pick<StoredDraft, 'id' | 'draftId'>

/** A draft that only this request may submit. */
interface ReservedDraft {
  draft: StoredDraft
  submission: JsonObject
  filing: JsonObject
  /** When it is to leave, if not at once. */
  heldUntil?: string
  /** The answer to the submission will not say all that the user has to know. */
  needsReading: boolean
}

/**
 * Sends saved drafts, each revision at most once. A keyword on the revision, written under the mail's state, reserves
 * it for one attempt, whatever tabs, computers or restarts there are; what cannot be confirmed is read, never repeated.
 */
export class SubmissionJmap {
  readonly #drafts: DraftJmap
  readonly #submissions: Submissions

  /** Refuses an account from which nothing can be sent. */
  constructor(connection: JmapConnection, accountId: unknown) {
    this.#drafts = sendingDrafts(connection, accountId)
    this.#submissions = new Submissions(connection, accountId)
  }

  async send(input: unknown, now = Date.now()): Promise<SendStatus> {
    const request: JsonObject = asObject(input)
    checkDraft(request.id, request.draftId)
    await this.#drafts.removeReplacedRevisions(String(request.draftId), request.id)
    let refusal: Failure | undefined
    for (let tries = 0; ; tries++) {
      // Also after a refusal: the draft may have changed because another tab or computer is sending it.
      const reading = awaitLater(this.status(request.id, request.draftId, now))
      const ready = awaitLater(this.#ready(request, now))
      const stands = await reading
      if (stands.status === 'unknown') throw sendUncertain()
      if (stands.status !== 'not-started') return stands
      // Somebody else has changed the draft; nothing has been written then.
      if (refusal && (refusal.code !== 'DRAFT_CHANGED' || tries === MOST_RESERVATIONS)) throw refusal
      const reserved = await this.#reserved(ready).catch(overtaken)
      if (!(reserved instanceof Failure)) return this.#submitted(reserved, now)
      refusal = reserved
    }
  }

  /** How a revision stands. A message that reached nobody is a draft again before anybody is told so. */
  async status(id: unknown, draftId: unknown, now: number): Promise<SendStatus> {
    const standing = await this.#submissions.status(id, draftId, now)
    const revision = { id: String(id), draftId: String(draftId) }
    if (standing.status === 'undeliverable') return this.#takenBack(revision, standing, now)
    const name = this.#nameOf(revision)
    if (standing.status !== 'unknown' || !this.#unsubmitted.get(name)) return standing
    this.#unsubmitted.delete(name)
    return (await this.#givenBack(revision)) ? this.status(id, draftId, now) : standing
  }

  /** Makes the one attempt to submit a reserved draft. */
  async #submitted(reserved: ReservedDraft, now: number): Promise<SendStatus> {
    const { draft, submission, filing, heldUntil, needsReading } = reserved
    const attempt = await this.#submit(draft, {
      create: { [SEND]: submission },
      onSuccessUpdateEmail: { [`#${SEND}`]: filing },
    })
    if (attempt.kind === 'submitted') {
      // Mail servers tell whole seconds, and the next one may have begun: what leaves at once waits for none.
      const status = await this.#confirmed(draft, heldUntil === undefined ? Number.POSITIVE_INFINITY : now)
      if (status) return status
      if (needsReading) throw sendUncertain()
      return accepted(attempt)
    }
    if (attempt.kind === 'unknown' || !(await this.#givenBack(draft))) throw sendUncertain()
    if (attempt.kind === 'turned away') throw sendRejected(TURNED_AWAY)
    const recipients = [...draft.to, ...draft.cc, ...draft.bcc].map(({ email }) => email)
    const { server } = this.#drafts.mail.connection
    throw refusedSubmission(attempt.error, recipients, { isScheduled: heldUntil !== undefined, server })
  }

  /** Reads all that a draft needs to be sent as it is, and checks it. */
  async #ready({ id, draftId, sendAt }: JsonObject, now: number): Promise<{ draft: ReservedDraft; state: string }> {
    const { connection, account } = this.#drafts.mail
    const sender = { server: connection.server, session: connection.session, accountId: account.id }
    const heldUntil = sendAt === undefined ? undefined : holdUntil(sendAt, sender, now)
    const reading = {
      options: awaitLater(this.#drafts.mail.writingOptions()),
      revisions: awaitLater(findRevisions(this.#drafts.mail, String(draftId))),
    }
    const { email: draft } = await this.#drafts.readRevision(id)
    if (draft.keywords.includes(SEND_PENDING)) throw sendUncertain()
    if (!heldUntil && futureDate(draft.sentAt, now, CLOCKS_APART))
      throw new Failure(400, 'INVALID_DRAFT', 'This draft carries a later date. Save it again to send it now.')
    // First of all, since a draft that was thrown away lacks more than this.
    const revisions = await reading.revisions
    if (!isOnly(draft.id, revisions.ids))
      throw draftChanged(
        'The draft changed or multiple revisions exist. Refresh and resolve earlier revisions before sending.',
      )
    const plan = sendPlan(draft, await reading.options, sender, heldUntil)
    const needsReading = heldUntil !== undefined || needsConfirmation(draft.deliveryOptions)
    return { draft: { draft, ...plan, heldUntil, needsReading }, state: revisions.state }
  }

  /** Mail has changed since: the state at which a draft is still the only revision, and nobody sends it. */
  async #stateToReserveAt({ id, draftId }: Revision): Promise<string | undefined> {
    const revisions = awaitLater(findRevisions(this.#drafts.mail, draftId))
    const marks = awaitLater(this.#drafts.readMetadata(id, draftId))
    const { ids, state } = await revisions
    const isFree = isOnly(id, ids) && (await marks)?.keywords.includes(SEND_PENDING) === false
    return isFree ? state : undefined
  }

  /** Wins the right to the one attempt to send a revision, or throws. */
  async #reserved(ready: Promise<{ draft: ReservedDraft; state: string }>): Promise<ReservedDraft> {
    const { draft: reserved, state } = await ready
    const { id, draftId } = reserved.draft
    const written = await this.#drafts.updateMetadata(
      id,
      state,
      { [`keywords/${SEND_PENDING}`]: true },
      { basis: { ids: 'all', reread: () => this.#stateToReserveAt(reserved.draft) }, timeout: RESERVING },
    )
    // Some servers accept a keyword and do not keep it; then it would stop nobody else. Others look at the state first
    // and write a moment later, so that two can reserve a draft at once: whoever did not write last gives it back.
    const now = await this.#drafts.readMetadata(id, draftId).catch(() => null)
    const isMine = now && (now.state === written.state || (await this.#drafts.isUnchanged(id, written.state)))
    if (isMine && [SEND_PENDING, '$draft'].every((each) => now.keywords.includes(each))) return reserved
    // An IMAP provider lets only one reserve a draft, so it can be given back later, too, when the line breaks here.
    const isCertain = now === null && this.#drafts.mail.connection.server.kind === 'imap'
    const released = await (isCertain ? this.#givenBack(reserved.draft) : this.#release(reserved.draft))
    if (isMine && !now.keywords.includes(SEND_PENDING) && released) throw sendRejected(`Nothing was sent: ${TAG_LIMIT}`)
    throw sendUncertain()
  }

  get #unsubmitted(): ExpiringCache<true> {
    return unsubmitted(this.#drafts.mail.connection.session)
  }

  #nameOf({ id }: Revision): string {
    return `${this.#drafts.mail.account.id} ${id}`
  }

  /** Gives back a reservation under which nothing was submitted: now, or when somebody asks for the draft again. */
  async #givenBack(revision: Revision): Promise<boolean> {
    const released = await this.#release(revision)
    if (released === false) this.#unsubmitted.set(this.#nameOf(revision), true)
    return released === true
  }

  /**
   * Gives a reservation back. Only its holder may, and only when nothing was submitted. Nothing when it may have been
   * given back, and somebody else may hold it by now.
   */
  async #release({ id, draftId }: Revision): Promise<boolean | undefined> {
    let unanswered: string | undefined
    for (let tries = 0; tries < MOST_RELEASES; tries++) {
      try {
        const now = await this.#drafts.readMetadata(id, draftId)
        if (!now?.keywords.includes(SEND_PENDING)) return true
        if (unanswered !== undefined && unanswered !== now.state) return undefined
        await this.#drafts
          .updateMetadata(id, now.state, { [`keywords/${SEND_PENDING}`]: null })
          .catch((error: Failure) => {
            if (error.code !== 'DRAFT_CHANGED' && !turnedAway(error)) unanswered = now.state
            throw error
          })
        return true
      } catch {
        // Mail that arrives meanwhile or a lost answer: the next read tells how the revision stands.
      }
    }
    return unanswered === undefined ? false : undefined
  }

  async #submit({ id, files }: StoredDraft, args: JsonObject): Promise<Attempt> {
    const { connection, account } = this.#drafts.mail
    const accountId = account.id
    try {
      const responses = await postMethods(
        connection,
        [MAIL, SUBMISSION],
        [['EmailSubmission/set', { ...args, accountId }, SUBMISSION_CALL]],
        { timeout: HANDING_OVER + timeoutForFiles(files) },
      )
      return attempted(responses, accountId, id)
    } catch (error) {
      return { kind: turnedAway(error) ? 'turned away' : 'unknown' }
    }
  }

  /**
   * Reads a new submission once: mail servers also take messages that they can give to nobody. Nothing where the server
   * has forgotten it by now.
   */
  async #confirmed({ id, draftId }: Revision, now: number): Promise<SendStatus | undefined> {
    const status = await this.status(id, draftId, now).catch((error: unknown) => {
      throw error instanceof Failure && error.code === 'SEND_REJECTED' ? error : sendUncertain()
    })
    // Another tab or computer has found before that it reached nobody.
    if (status.status === 'not-started') throw notDelivered([])
    return status.status === 'unknown' ? undefined : status
  }

  /**
   * Makes a message that reached nobody a draft again, then removes its submission: without that, a message among the
   * sent ones would count as sent. Whoever asks meanwhile does the same, so each write depends on what was read with it.
   */
  async #takenBack({ id, draftId }: Revision, { refused }: Undeliverable, now: number): Promise<SendStatus> {
    for (let tries = 0; tries < MOST_RETURNS; tries++) {
      const reading = {
        marks: awaitLater(this.#drafts.readMetadata(id, draftId)),
        standing: awaitLater(this.#submissions.status(id, draftId, now)),
        options: awaitLater(this.#drafts.mail.writingOptions()),
      }
      try {
        const marks = await reading.marks
        const standing = await reading.standing
        if (standing.status === 'not-started') throw notDelivered(refused)
        if (standing.status !== 'undeliverable') return standing
        const folder = returnFolder(await reading.options)
        if (!marks || !folder) break
        if (!isDraftAgain(marks, folder)) await this.#drafts.updateMetadata(id, marks.state, draftAgain(folder))
        await this.#forget(standing.submissionId)
        throw notDelivered(refused)
      } catch (error) {
        if (error instanceof Failure && (error.status === 401 || error.code === 'SEND_REJECTED')) throw error
        // Mail that arrives meanwhile or a lost answer: the next read tells how the message stands.
      }
    }
    throw sendUncertain()
  }

  async #forget(submissionId: string): Promise<void> {
    const { connection, account } = this.#drafts.mail
    const args = { destroy: [submissionId] }
    const using = [MAIL, SUBMISSION]
    await callMethod(connection, {
      method: 'EmailSubmission/set',
      accountId: account.id,
      args,
      using,
      callId: SUBMISSION_CALL,
    })
  }
}

/** How a revision stands. That can be asked where sending is off by now, unless there is something to take back. */
export async function sendStatus(
  connection: JmapConnection,
  accountId: unknown,
  id: unknown,
  draftId: unknown,
  now: number,
): Promise<SendStatus> {
  const standing = await new Submissions(connection, accountId).status(id, draftId, now)
  const isSettled = standing.status !== 'undeliverable' && unsubmitted(connection.session).count() === 0
  if (isSettled) return standing
  return new SubmissionJmap(connection, accountId).status(id, draftId, now)
}

function isOnly(id: string, revisions: string[]): boolean {
  return revisions.length === 1 && revisions[0] === id
}

/** Gives back the refusal of a draft that is no longer as it was read. */
function overtaken(error: unknown): Failure {
  if (error instanceof Failure && OVERTAKEN.includes(error.code)) return error
  throw error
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
