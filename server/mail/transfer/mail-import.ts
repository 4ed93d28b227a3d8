import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { ImportFolder, ImportOptions, ImportReceipt, ImportReview } from '../../../shared/mail/mail-transfer.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { type GuardFailures, guardedWrite } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import { objectsIn, outcomeOf } from '../../jmap/responses.ts'
import { runLimited } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import { type Found, findImportDuplicate } from './import-duplicates.ts'
import {
  type ImportAttempt,
  type ImportJournal,
  type ImportOutcome,
  importReceipt,
  isRefusal,
  uncertain,
} from './import-journal.ts'
import { destination, type ImportPlan, importPlan } from './import-plan.ts'
import { checkDestination, proveImport } from './import-proof.ts'
import { type UploadedMessage, uploadLimit, uploadsOf } from './import-uploads.ts'
import type { TransferMail } from './transfer-mail.ts'

/** Puts message files into an account, each exactly once. */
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
    const items = this.#journal.list(this.#mail.scope).map(importReceipt)
    const enabled = this.#isEnabled() && this.#mail.connection.session.uploadUrl !== null
    return { enabled, uploadBytes: uploadLimit(this.#mail), folders: enabled ? await this.#folders() : [], items }
  }

  checkEnabled(): void {
    if (!this.#isEnabled()) throw new Failure(403, 'IMPORT_DISABLED', 'Mail import is not enabled for this account.')
  }

  /** Checks an uploaded file against the account and notes what is to be done with it. */
  async review(action: unknown, signal: AbortSignal): Promise<ImportReview> {
    this.checkEnabled()
    const wish = asObject(action)
    const file = this.#upload(wish.uploadId, 'Review this file again. Its temporary upload has expired.')
    const plan = importPlan({ ...planned(file, wish) })
    await checkDestination(this.#mail, plan)
    const duplicate = (await this.#find(plan, signal)).emailId !== undefined
    signal.throwIfAborted()
    const { item } = this.#journal.prepare(this.#mail.scope, plan)
    if (item.phase === 'prepared') this.#grant(item, file)
    return { item: importReceipt(item), duplicate }
  }

  /** Gives a review a fresh upload of its file. One that was sent already is never made ready again. */
  async renew(action: unknown, signal: AbortSignal): Promise<ImportReview> {
    this.checkEnabled()
    const { id, revision, uploadId } = asObject(action)
    const item = this.#journal.get(this.#mail.scope, id)
    if (item.phase !== 'prepared') return reviewed(item)
    const changed = () => new Failure(409, 'IMPORT_CHANGED', 'This review changed. Check its current status.')
    if (item.revision !== revision) throw changed()
    const file = this.#upload(uploadId, 'Upload the source file again to refresh this review.')
    if (file.message.sha256 !== item.plan.fingerprint || file.message.size !== item.plan.size)
      throw new Failure(
        409,
        'IMPORT_SOURCE_CHANGED',
        'This is not the same original message. Keep the existing review and select the original source, or start a separate review of the changed file.',
      )
    await checkDestination(this.#mail, item.plan)
    const duplicate = (await this.#find(item.plan, signal)).emailId !== undefined
    signal.throwIfAborted()

    // The search can take long, and others may have worked on the same attempt.
    const current = this.#journal.get(this.#mail.scope, id)
    if (current.phase !== 'prepared') return reviewed(current)
    if (current.revision !== revision) throw changed()
    if (!uploadsOf(this.#mail).files.get(file.uploadId, this.#now()))
      throw uploadExpired('The duplicate check outlasted this upload. Refresh the review again.')
    this.#grant(current, file)
    return { item: importReceipt(current), duplicate }
  }

  /** Imports a reviewed message. Once begun it runs to its end, even when nobody waits for it any more. */
  async execute(id: unknown, revision: unknown): Promise<ImportReceipt> {
    const item = this.#journal.get(this.#mail.scope, id)
    if (item.phase !== 'prepared') return importReceipt(item)
    // One after another: each has to see the message that the one before it made.
    const key = JSON.stringify(['import', ...this.#mail.scope, item.plan.fingerprint])
    return importReceipt(await runLimited(key, 1, () => this.#execute(item.id, revision)))
  }

  /** Drops a review together with its upload. */
  cancel(id: unknown, revision: unknown): void {
    this.#journal.cancel(this.#mail.scope, id, revision)
    const { files, granted } = uploadsOf(this.#mail)
    const file = granted.get(String(id), this.#now())
    if (file?.accountId === this.#mail.account.id) files.delete(file.uploadId)
    granted.delete(String(id))
  }

  forget(id: unknown, revision: unknown): void {
    this.#journal.forget(this.#mail.scope, id, revision)
  }

  release(uploadId: unknown): void {
    const { files } = uploadsOf(this.#mail)
    if (files.get(String(uploadId), this.#now())?.accountId === this.#mail.account.id) files.delete(String(uploadId))
  }

  #isEnabled(): boolean {
    return this.#mail.connection.server.mailActions === true && !this.#mail.account.readOnly
  }

  async #folders(): Promise<ImportFolder[]> {
    const properties = ['id', 'name', 'parentId', 'role', 'sortOrder', 'myRights']
    const answer = await this.#mail.call('Mailbox/get', { ids: null, properties })
    const folders = objectsIn(answer, 'Invalid mailbox data.').sort(
      (a, b) => Number(a.sortOrder) - Number(b.sortOrder) || String(a.name).localeCompare(String(b.name)),
    )
    return folders.flatMap(({ id, name, role, parentId, myRights }) => {
      const { mayReadItems, mayAddItems, maySetSeen, maySetKeywords } = asObject(myRights)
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

  #upload(uploadId: unknown, complaint: string): UploadedMessage {
    const file = uploadsOf(this.#mail).files.get(String(uploadId), this.#now())
    if (file?.accountId !== this.#mail.account.id) throw uploadExpired(complaint)
    return file
  }

  #grant({ id }: ImportAttempt, file: UploadedMessage): void {
    uploadsOf(this.#mail).granted.set(id, file, file.uploadedAt)
  }

  /** A message of the account with exactly the bytes of a plan. */
  async #find(plan: ImportPlan, signal?: AbortSignal): Promise<Found> {
    // What was imported before is found even while the mail server's search does not know it yet.
    for (const { plan: earlier, emailId } of this.#journal.list(this.#mail.scope))
      if (emailId && earlier.fingerprint === plan.fingerprint)
        if (await proveImport(this.#mail, emailId, plan, { anywhere: true, signal })) return { emailId }
    return findImportDuplicate(this.#mail, plan, this.#now, signal)
  }

  async #execute(id: string, revision: unknown): Promise<ImportAttempt> {
    const item = this.#journal.get(this.#mail.scope, id)
    if (item.phase !== 'prepared') return item
    this.checkEnabled()
    if (item.revision !== revision) throw new Failure(409, 'IMPORT_CHANGED', 'Review this file again before importing.')
    const { granted } = uploadsOf(this.#mail)
    const found = await this.#find(item.plan)
    if (found.emailId !== undefined) {
      const state = await this.#mail.state()
      granted.delete(id)
      return this.#journal.skip(this.#mail.scope, { id, revision, state, emailId: found.emailId })
    }

    const file = granted.get(id, this.#now())
    if (!file) throw uploadExpired('Refresh this review before importing. Its temporary upload has expired.')
    await checkDestination(this.#mail, item.plan)
    // A sign-in that has to be renewed first must not fail once the attempt counts as sent.
    await this.#mail.connection.authorization()
    const { state } = found
    const { started, item: pending } = this.#journal.start(this.#mail.scope, { id, revision, state, searched: true })
    if (!started) return pending
    granted.delete(id)
    const outcome = await this.#import(pending.plan, file.blobId, state).catch(() => {
      throw uncertain()
    })
    return this.#journal.finish(this.#mail.scope, pending, outcome)
  }

  /** Makes a message, once. Other mail may come in meanwhile, but no copy of this one. */
  async #import(plan: ImportPlan, blobId: string, state: string): Promise<ImportOutcome> {
    let copy: string | undefined
    const lookAgain = async () => {
      const found = await this.#find(plan).catch(() => undefined)
      copy = found?.emailId
      return found?.emailId === undefined ? found?.state : undefined
    }
    const { connection, account } = this.#mail
    const call = { method: 'Email/import', accountId: account.id, using: [MAIL], callId: 'import' }
    const emails = { message: importedMessage(plan, blobId) }
    const send = (guard: JsonObject) =>
      guardedWrite(connection, { ...call, args: { ...guard, emails } }, failures, { ids: 'all', reread: lookAgain })
    try {
      const answer = await send({ ifInState: state }).catch((error: unknown) => {
        // Cyrus knows no such guard and refuses the whole call, so that nothing was made.
        if (error instanceof Refused && error.reason === 'invalidArguments') return send({})
        throw error
      })
      const created = outcomeOf(answer, 'created', 'message')?.value
      const refused = outcomeOf(answer, 'notCreated', 'message')?.value
      if (!isObject(created)) throw isObject(refused) ? new Refused(String(refused.type)) : uncertain()
      const emailId = String(created.id)
      const proof = await proveImport(this.#mail, emailId, plan).catch(() => undefined)
      if (!proof) throw uncertain()
      return { phase: 'imported', emailId, ...proof }
    } catch (error) {
      if (copy !== undefined) return { phase: 'present', emailId: copy }
      // Whoever is not signed in has changed nothing.
      const reason = error instanceof Failure && error.status === 401 ? 'forbidden' : undefined
      const refusal = error instanceof Refused ? error.reason : reason
      if (isRefusal(refusal)) return { phase: 'rejected', reason: refusal }
      throw error
    }
  }
}

function importedMessage(plan: ImportPlan, blobId: string): JsonObject {
  const { mailboxIds, keywords } = destination(plan)
  const marked = (names: string[]) => Object.fromEntries(names.map((name) => [name, true]))
  const { receivedAt } = plan
  return { blobId, mailboxIds: marked(mailboxIds), keywords: marked(keywords), ...(receivedAt && { receivedAt }) }
}

/** The mail server says why it has made nothing. */
class Refused extends Failure {
  readonly reason: string

  constructor(reason: string) {
    super(409, 'IMPORT_REFUSED', 'The mail server did not take this message.')
    this.reason = reason
  }
}

const failures: GuardFailures = {
  changed: () => new Refused('stateMismatch'),
  noResponse: uncertain,
  methodError: (type) => new Refused(type),
}

/** What the user wants done with a file, in the form of a plan. */
function planned(file: UploadedMessage, { restore, mailboxId, seen, useMessageDate }: JsonObject): JsonObject {
  const { name, sentAt } = file
  const { size, sha256: fingerprint } = file.message
  if (restore === undefined) {
    if (!isId(mailboxId) || typeof seen !== 'boolean' || typeof useMessageDate !== 'boolean')
      throw new Failure(400, 'INVALID_IMPORT', 'Choose a destination and read status.')
    return { fingerprint, size, name, mailboxId, seen, receivedAt: useMessageDate ? sentAt : null }
  }
  const { sha256, mailboxIds, keywords, receivedAt } = asObject(restore)
  if (sha256 !== file.sha256 || !Array.isArray(mailboxIds) || !Array.isArray(keywords))
    throw new Failure(400, 'INVALID_IMPORT_BACKUP', 'The uploaded message does not match the selected backup.')
  const organization = { mailboxIds, keywords }
  const [first] = mailboxIds
  return { fingerprint, size, name, mailboxId: first, seen: keywords.includes('$seen'), receivedAt, organization }
}

function reviewed(item: ImportAttempt): ImportReview {
  return { item: importReceipt(item), duplicate: item.phase === 'imported' || item.phase === 'present' }
}

function uploadExpired(message: string): Failure {
  return new Failure(409, 'IMPORT_UPLOAD_EXPIRED', message)
}
