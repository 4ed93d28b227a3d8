/*
 * Takes an uploaded message file through review and import, and keeps a journal so that no attempt
 * is sent twice. `review` records a `prepared` attempt and grants it the file, `renew` replaces an
 * upload that is gone, and `execute` sends the message and records the outcome. An attempt is only
 * sent while it is `prepared` and has the revision that the caller saw. Uploads are cached by
 * upload id in `files` and by attempt id in `granted`. The duplicate search also returns the mail
 * state that guards the import against mail arriving in between.
 */
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import type { ImportFolder, ImportOptions, ImportReceipt, ImportReview } from '../../../shared/mail/mail-transfer.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { type GuardFailures, guardedWrite } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import { accountLimit } from '../../jmap/limits.ts'
import { objectsIn, outcomeOf } from '../../jmap/responses.ts'
import { runLimited } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import { type DuplicateResult, findImportDuplicate } from './find-import-duplicate.ts'
import {
  type ImportAttempt,
  type ImportJournal,
  type ImportOutcome,
  importReceipt,
  isRejectionReason,
  uncertain,
} from './import-journal.ts'
import { destination, type ImportPlan, importPlan } from './import-plan.ts'
import { type UploadedMessage, uploadLimit, uploadsOf } from './import-uploads.ts'
import type { TransferMail } from './transfer-mail.ts'
import { checkDestination, isDeletedCopy, verifyImport } from './verify-import.ts'

/** Imports message files into an account, each exactly once. */
export class MailImport {
  readonly #mail: TransferMail
  readonly #journal: ImportJournal
  readonly #now: () => number

  constructor(mail: TransferMail, journal: ImportJournal, now: () => number) {
    this.#mail = mail
    this.#journal = journal
    this.#now = now
  }

  async options(): Promise<ImportOptions> {
    // The history is listed even if imports are disabled, so earlier outcomes stay visible.
    const items = this.#journal.list(this.#mail.scope).map(importReceipt)
    const enabled = this.#isEnabled() && this.#mail.connection.session.uploadUrl !== null
    return { enabled, uploadBytes: uploadLimit(this.#mail), folders: enabled ? await this.#folders() : [], items }
  }

  checkEnabled(): void {
    if (!this.#isEnabled()) throw new Failure(403, 'IMPORT_DISABLED', 'Mail import is not enabled for this account.')
  }

  /** Checks an uploaded file and its destination, and adds the import to the journal. */
  async review(action: unknown, signal: AbortSignal): Promise<ImportReview> {
    this.checkEnabled()
    const choices = objectOf(action)
    const file = this.#upload(choices.uploadId, 'Review this file again. Its temporary upload has expired.')
    const maxFolders = accountLimit(this.#mail.connection.session, this.#mail.account.id, MAIL, 'maxMailboxesPerEmail')
    const plan = importPlan({ ...createPlan(file, choices, maxFolders) })
    // Comes before the duplicate search, which can take long, so that an unusable folder is
    // reported early.
    await checkDestination(this.#mail, plan)
    const duplicate = (await this.#findDuplicate(plan, signal)).emailId !== undefined
    // A request that was aborted during the search must not leave an entry in the journal.
    signal.throwIfAborted()
    const { item } = this.#journal.prepare(this.#mail.scope, plan)
    // The journal can return an attempt that is past `prepared`. That one needs no file any more.
    if (item.phase === 'prepared') this.#grant(item, file)
    return { item: importReceipt(item), duplicate }
  }

  /** Assigns a new upload of the same file to a review. Does nothing if the import was already sent. */
  async renew(action: unknown, signal: AbortSignal): Promise<ImportReview> {
    this.checkEnabled()
    const { id, revision, uploadId } = objectOf(action)
    const item = this.#journal.get(this.#mail.scope, id)
    if (item.phase !== 'prepared') return toReview(item)
    const changed = () => new Failure(409, 'IMPORT_CHANGED', 'This review changed. Check its current status.')
    // Another page may have changed the review since this one loaded it.
    if (item.revision !== revision) throw changed()
    const file = this.#upload(uploadId, 'Upload the source file again to refresh this review.')
    // Compares the form that will be stored, not the raw upload. For IMAP, a source that differs
    // only in its line breaks can therefore still match.
    if (file.message.sha256 !== item.plan.fingerprint || file.message.size !== item.plan.size)
      throw new Failure(
        409,
        'IMPORT_SOURCE_CHANGED',
        'This is not the same original message. Keep the existing review and select the original source, or start a separate review of the changed file.',
      )
    await checkDestination(this.#mail, item.plan)
    const duplicate = (await this.#findDuplicate(item.plan, signal)).emailId !== undefined
    signal.throwIfAborted()

    // The search can take long, so the attempt may have changed meanwhile.
    const current = this.#journal.get(this.#mail.scope, id)
    if (current.phase !== 'prepared') return toReview(current)
    if (current.revision !== revision) throw changed()
    // The upload was valid before the search, but its lifetime may have ended since. The clock is
    // read again here.
    if (!uploadsOf(this.#mail).files.get(file.uploadId, this.#now()))
      throw uploadExpired('The duplicate check outlasted this upload. Refresh the review again.')
    this.#grant(current, file)
    return { item: importReceipt(current), duplicate }
  }

  /** Imports a reviewed message. Once started, it also finishes if the page is closed. */
  async execute(id: unknown, revision: unknown): Promise<ImportReceipt> {
    const item = this.#journal.get(this.#mail.scope, id)
    if (item.phase !== 'prepared') return importReceipt(item)
    // Imports of the same file run one after the other, so that each one finds the message of the previous one.
    const key = JSON.stringify(['import', ...this.#mail.scope, item.plan.fingerprint])
    // The revision is checked inside the queue, because the attempt can change while this call
    // waits for its turn.
    return importReceipt(await runLimited(key, 1, () => this.#execute(item.id, revision)))
  }

  /** Removes a review and its upload. */
  cancel(id: unknown, revision: unknown): void {
    // Comes first, so that the upload stays usable if the journal throws.
    this.#journal.cancel(this.#mail.scope, id, revision)
    const { files, granted } = uploadsOf(this.#mail)
    const file = granted.get(String(id), this.#now())
    // `files` holds the uploads of all accounts of a sign-in, so the account has to match before
    // one is removed.
    if (file?.accountId === this.#mail.account.id) files.delete(file.uploadId)
    granted.delete(String(id))
  }

  /**
   * Unlike `cancel`, this leaves the caches alone.
   */
  forget(id: unknown, revision: unknown): void {
    this.#journal.forget(this.#mail.scope, id, revision)
  }

  /**
   * Drops an upload that isn't needed any more. An unknown or expired id, or one of another
   * account, is ignored without an error.
   */
  release(uploadId: unknown): void {
    const { files } = uploadsOf(this.#mail)
    if (files.get(String(uploadId), this.#now())?.accountId === this.#mail.account.id) files.delete(String(uploadId))
  }

  #isEnabled(): boolean {
    return this.#mail.connection.server.mailActions === true && !this.#mail.account.readOnly
  }

  async #folders(): Promise<ImportFolder[]> {
    const properties = ['id', 'name', 'parentId', 'role', 'sortOrder', 'myRights']
    const response = await this.#mail.call('Mailbox/get', { ids: null, properties })
    // Folders with the same `sortOrder` give 0, so their names decide.
    const folders = objectsIn(response, 'Invalid mailbox data.').sort(
      (a, b) => Number(a.sortOrder) - Number(b.sortOrder) || String(a.name).localeCompare(String(b.name)),
    )
    return folders.flatMap(({ id, name, role, parentId, myRights }) => {
      const { mayReadItems, mayAddItems, maySetSeen, maySetKeywords } = objectOf(myRights)
      // A right that the server leaves out counts as denied. Reading is required as well as
      // adding, since the import is checked by reading the message back.
      if (mayReadItems !== true || mayAddItems !== true) return []
      return {
        id: String(id),
        name: String(name),
        role: typeof role === 'string' ? role : null,
        parentId: typeof parentId === 'string' ? parentId : null,
        maySetSeen: maySetSeen === true,
        maySetKeywords: maySetKeywords === true,
      }
    })
  }

  #upload(uploadId: unknown, expiredMessage: string): UploadedMessage {
    const file = uploadsOf(this.#mail).files.get(String(uploadId), this.#now())
    // Also covers a missing file, as `undefined` never equals the account id. Callers can't tell
    // an expired upload from one of another account.
    if (file?.accountId !== this.#mail.account.id) throw uploadExpired(expiredMessage)
    return file
  }

  #grant({ id }: ImportAttempt, file: UploadedMessage): void {
    // Passes the time of the upload, not of the review, so a grant doesn't prolong the 30 minutes.
    // A file uploaded at minute 0 and reviewed at minute 20 still expires at minute 30.
    uploadsOf(this.#mail).granted.set(id, file, file.uploadedAt)
  }

  /** Finds a message in the account that is identical to the file of a plan. */
  async #findDuplicate(plan: ImportPlan, signal?: AbortSignal): Promise<DuplicateResult> {
    // The search index of the mail server may not contain recently imported messages yet.
    for (const { plan: importedPlan, emailId } of this.#journal.list(this.#mail.scope))
      if (emailId && importedPlan.fingerprint === plan.fingerprint)
        if (
          (await verifyImport(this.#mail, emailId, plan, { anywhere: true, signal })) &&
          !(await isDeletedCopy(this.#mail, emailId, plan))
        )
          return { emailId }
    // Reached if no earlier import still proves to be an identical message that isn't deleted. If
    // this search finds nothing either, its `state` is what the import builds on.
    return findImportDuplicate(this.#mail, plan, this.#now, signal)
  }

  async #execute(id: string, revision: unknown): Promise<ImportAttempt> {
    const item = this.#journal.get(this.#mail.scope, id)
    // A previous call in the queue may have sent this attempt already.
    if (item.phase !== 'prepared') return item
    this.checkEnabled()
    if (item.revision !== revision) throw new Failure(409, 'IMPORT_CHANGED', 'Review this file again before importing.')
    const { granted } = uploadsOf(this.#mail)
    // Runs before the upload is looked up, so a message that is already there can be skipped even
    // if its upload has expired.
    const duplicate = await this.#findDuplicate(item.plan)
    if (duplicate.emailId !== undefined) {
      // A match from the journal comes without a state, so it is read here.
      const state = await this.#mail.state()
      granted.delete(id)
      return this.#journal.skip(this.#mail.scope, { id, revision, state, emailId: duplicate.emailId })
    }

    const file = granted.get(id, this.#now())
    if (!file) throw uploadExpired('Refresh this review before importing. Its temporary upload has expired.')
    // The folder may have been removed or its rights changed since the review.
    await checkDestination(this.#mail, item.plan)
    // Renews the sign-in if necessary. That can fail, and must not do so after the attempt is marked as pending.
    await this.#mail.connection.authorization()
    const { state } = duplicate
    // Marks the attempt before anything is sent. A repeated call then finds a phase other than
    // `prepared` and doesn't send the message again.
    const { started, item: pending } = this.#journal.start(this.#mail.scope, {
      id,
      revision,
      state,
      wasSearched: true,
    })
    if (!started) return pending
    granted.delete(id)
    // `#import` returns the outcomes it can be sure of. Any error that it throws leaves open
    // whether the message was stored, so `finish` is not reached.
    const outcome = await this.#import(pending.plan, file.blobId, state).catch(() => {
      throw uncertain()
    })
    return this.#journal.finish(this.#mail.scope, pending, outcome)
  }

  /** Imports a message. If other mail arrives meanwhile, it first checks that none of it is identical. */
  async #import(plan: ImportPlan, blobId: string, state: string): Promise<ImportOutcome> {
    // Set by `reread`, so that the `catch` below can tell a copy that arrived meanwhile from other
    // failures.
    let copyId: string | undefined
    const reread = async () => {
      const result = await this.#findDuplicate(plan).catch(() => undefined)
      copyId = result?.emailId
      // Gives a new state only if the search finished without a match. A copy and a failed search
      // both give `undefined`.
      return result?.emailId === undefined ? result?.state : undefined
    }
    const { connection, account } = this.#mail
    const call = { method: 'Email/import', accountId: account.id, using: [MAIL], callId: 'import' }
    const emails = { message: importedMessage(plan, blobId) }
    const send = (guard: JsonObject) =>
      guardedWrite(connection, { ...call, args: { ...guard, emails } }, failures, { ids: 'all', reread })
    try {
      const response = await send({ ifInState: state }).catch((error: unknown) => {
        // Cyrus doesn't support `ifInState` here and rejects the whole call. So nothing was imported.
        if (error instanceof ImportRejected && error.reason === 'invalidArguments') return send({})
        throw error
      })
      const created = outcomeOf(response, 'created', 'message')?.value
      const error = outcomeOf(response, 'notCreated', 'message')?.value
      // A reply that names the message neither as created nor as refused proves nothing, so it
      // counts as uncertain.
      if (!isObject(created)) throw isObject(error) ? new ImportRejected(String(error.type)) : uncertain()
      const emailId = String(created.id)
      // The message exists by now. Errors of this check are dropped so that a 401 can't reach the
      // `catch` below, which would report the import as rejected.
      const proof = await verifyImport(this.#mail, emailId, plan, { isCreated: true }).catch(() => undefined)
      if (!proof) throw uncertain()
      return { phase: 'imported', emailId, ...proof }
    } catch (error) {
      if (copyId !== undefined) return { phase: 'present', emailId: copyId }
      // Without a valid sign-in, nothing was imported.
      const reason = error instanceof Failure && error.status === 401 ? 'forbidden' : undefined
      const errorType = error instanceof ImportRejected ? error.reason : reason
      // Other error types are thrown on, and `#execute` turns them into an uncertain result.
      if (isRejectionReason(errorType)) return { phase: 'rejected', reason: errorType }
      throw error
    }
  }
}

function importedMessage(plan: ImportPlan, blobId: string): JsonObject {
  const { mailboxIds, keywords } = destination(plan)
  // JMAP writes sets as objects: `['a', 'b']` becomes `{ a: true, b: true }`.
  const toJmapSet = (names: string[]) => Object.fromEntries(names.map((name) => [name, true]))
  const { receivedAt } = plan
  // Without a date, the property is left out and the mail server chooses one.
  return { blobId, mailboxIds: toJmapSet(mailboxIds), keywords: toJmapSet(keywords), ...(receivedAt && { receivedAt }) }
}

/** The mail server rejected the message. `reason` is the type of its error. */
class ImportRejected extends Failure {
  readonly reason: string

  constructor(reason: string) {
    super(409, 'IMPORT_REFUSED', 'The mail server rejected this message.')
    this.reason = reason
  }
}

/**
 * A missing response is not a rejection, since the server may have stored the message before the
 * connection broke.
 */
const failures: GuardFailures = {
  changed: () => new ImportRejected('stateMismatch'),
  noResponse: uncertain,
  methodError: (type) => new ImportRejected(type),
}

/** Creates a plan from the user's choices. At many providers, a message can only be in one folder. */
function createPlan(
  file: UploadedMessage,
  { restore, mailboxId, seen, useMessageDate, fallbackDate = null }: JsonObject,
  maxFolders: number,
): JsonObject {
  const { name, sentAt } = file
  // The plan describes the message as it will be stored. At an IMAP server, a file `a\n` of 2
  // bytes counts as 3, with a CRLF line break.
  const { size, sha256: fingerprint } = file.message
  if (restore === undefined) {
    if (!isId(mailboxId) || typeof seen !== 'boolean' || typeof useMessageDate !== 'boolean')
      throw new Failure(400, 'INVALID_IMPORT', 'Choose a destination and read status.')
    // `sentAt` is null if the message has no valid date. The fallback then applies, which may be
    // null too.
    return { fingerprint, size, name, mailboxId, seen, receivedAt: useMessageDate ? (sentAt ?? fallbackDate) : null }
  }
  const { sha256, mailboxIds, keywords, receivedAt } = objectOf(restore)
  // Compares the checksum of the raw upload, as opposed to the fingerprint above.
  if (sha256 !== file.sha256 || !Array.isArray(mailboxIds) || !Array.isArray(keywords))
    throw new Failure(400, 'INVALID_IMPORT_BACKUP', 'The uploaded message does not match the selected backup.')
  // With a limit of 1, `['a', 'b']` becomes `['a']`, which is also the folder that `mailboxId`
  // names.
  const organization = { mailboxIds: mailboxIds.slice(0, maxFolders), keywords }
  const [first] = mailboxIds
  return { fingerprint, size, name, mailboxId: first, seen: keywords.includes('$seen'), receivedAt, organization }
}

function toReview(item: ImportAttempt): ImportReview {
  // No search runs here. Both phases mean that the message was found in the account.
  return { item: importReceipt(item), duplicate: item.phase === 'imported' || item.phase === 'present' }
}

function uploadExpired(message: string): Failure {
  return new Failure(409, 'IMPORT_UPLOAD_EXPIRED', message)
}
