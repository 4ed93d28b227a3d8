/*
 * Settles pending imports in one of two ways. The automatic check collects the messages changed
 * since the saved state, keeps those of the right size, verifies each and records a single match
 * in the journal. If that is not conclusive, the user can page through messages of the same size
 * and select one, which is verified before it is recorded. Both ways end in the journal's finish,
 * and an attempt stays pending until a message has been verified.
 */
import { isNonEmptyString, isObject, isWholeNumber, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import type { ImportCandidates, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { changesSince } from '../../jmap/changes.ts'
import { isId } from '../../jmap/ids.ts'
import { nextPosition } from '../../jmap/paged-read.ts'
import { isIdList, objectsIn } from '../../jmap/responses.ts'
import { toIndexedSubject } from '../../jmap/stalwart-search.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import { displayAddresses, displaySubject } from './display-headers.ts'
import { type ImportAttempt, type ImportJournal, importReceipt, uncertain } from './import-journal.ts'
import type { TransferMail } from './transfer-mail.ts'
import { verifyImport } from './verify-import.ts'

/**
 * Each request asks for at most 100 changes, so ten of them cover about 1000, in line with the
 * limit for candidates.
 */
const MAX_CHANGE_REQUESTS = 10
const MAX_CANDIDATES = 1000
const PAGE_SIZE = 25
const MAX_FOLDERS = 6
const TOO_MANY_CHANGES = 'Too much mail changed to check this import automatically. Review the destination folder.'
const NEWEST_FIRST = [{ property: 'receivedAt', isAscending: false }]

/** Finds out whether an import was successful if its response was lost. It only reads, and never imports again. */
export class ImportRecovery {
  readonly #mail: TransferMail
  readonly #journal: ImportJournal

  constructor(mail: TransferMail, journal: ImportJournal) {
    this.#mail = mail
    this.#journal = journal
  }

  /** Searches for the message among those that have changed since the import was sent. */
  async check(id: unknown): Promise<ImportReceipt> {
    const item = this.#get(id)
    if (item.phase !== 'pending') return importReceipt(item)
    const { plan } = item
    const matches: { emailId: string; lostKeywords: string[] }[] = []
    // The size is compared first because it needs only one request for all ids, while verifying is
    // done message by message.
    for (const emailId of await this.#withSize(await this.#changedSince(item), plan.size)) {
      const proof = await verifyImport(this.#mail, emailId, plan)
      if (proof) matches.push({ emailId, ...proof })
    }
    const [match, ...otherMatches] = matches
    if (otherMatches.length > 0)
      throw new Failure(
        409,
        'IMPORT_MULTIPLE_MATCHES',
        'Several identical messages are present. Review the folder before resolving this import.',
      )
    // The message may still appear, so this doesn't prove that the import has failed.
    if (!match) return importReceipt(this.#get(id))
    // The item read at the start is passed on with its old revision. If a parallel check has
    // recorded the same message meanwhile, finish returns that result; if the attempt was changed
    // in another way, it throws.
    return importReceipt(this.#journal.finish(this.#mail.scope, item, { phase: 'present', ...match }))
  }

  /** Returns messages of the same size from the whole account, since the imported one may have been moved. */
  async candidates(action: unknown, signal: AbortSignal): Promise<ImportCandidates> {
    const { id, revision, position = 0, query = '', queryState } = objectOf(action)
    const item = this.#get(id)
    // Unlike check and resolve, this refuses an attempt that is already settled, as there is
    // nothing left to select.
    if (item.phase !== 'pending' || item.revision !== revision)
      throw new Failure(409, 'IMPORT_CHANGED', 'Import status changed. Check its current result.')
    // The first page comes without a queryState and must start at 0. A later page, such as
    // position 25, must send the queryState it got, so that it continues the same result list.
    const isValidSearch = isWholeNumber(position, 0, 10_000_000) && typeof query === 'string' && query.length <= 200
    if (!isValidSearch || !(queryState === undefined ? position === 0 : isId(queryState)))
      throw new Failure(400, 'INVALID_IMPORT_SEARCH', 'Use a shorter search and restart the result list.')
    signal.throwIfAborted()

    const { size } = item.plan
    const words = this.#mail.connection.isStalwart ? toIndexedSubject(query) : query.trim()
    // In JMAP, minSize is inclusive and maxSize exclusive, so a size of 5000 gives the range 5000
    // to 5001 and matches only 5000. Without search words the text condition is left out, and the
    // size alone decides.
    const filter = { minSize: size, maxSize: size + 1, ...(words && { text: words }) }
    const page = await this.#mail.page(
      {
        filter,
        sort: NEWEST_FIRST,
        position,
        cursor: isNonEmptyString(queryState) ? queryState : undefined,
        limit: PAGE_SIZE,
      },
      ['id', 'size', 'subject', 'from', 'receivedAt', 'mailboxIds'],
      () =>
        new Failure(
          502,
          'IMPORT_SEARCH_UNAVAILABLE',
          'The server did not return a complete result page. Try searching again.',
        ),
    )
    const { ids, total, cursor } = page
    // Folders are later looked up by index, so they have to be derived from this filtered list and
    // not from the page. The next position, however, counts all ids of the page; counting only the
    // kept messages would make pages overlap.
    const emails = page.emails.filter((email) => email.size === size)
    const folders = emails.map(({ mailboxIds }) => trueKeys(mailboxIds).slice(0, MAX_FOLDERS))
    const names = await this.#folderNames([...new Set(folders.flat())])
    return {
      total,
      queryState: cursor,
      nextPosition: nextPosition(position, ids.length, total),
      items: emails.map((email, index) => ({
        id: String(email.id),
        subject: displaySubject(email.subject),
        from: displayAddresses(email.from, 10),
        receivedAt:
          isNonEmptyString(email.receivedAt) && !Number.isNaN(Date.parse(email.receivedAt)) ? email.receivedAt : null,
        folders: folders[index]!.flatMap((folder) => names.get(folder) ?? []),
      })),
    }
  }

  /** Accepts the message that the user has selected, if it has exactly the content of the file. */
  async resolve(action: unknown, signal: AbortSignal): Promise<ImportReceipt> {
    const { id, revision, emailId } = objectOf(action)
    const item = this.#get(id)
    // A repeated request for a settled attempt gets its receipt, even with an outdated revision.
    if (item.phase !== 'pending') return importReceipt(item)
    if (item.revision !== revision || !isId(emailId))
      throw new Failure(409, 'IMPORT_CHANGED', 'Import status changed. Check its current result.')
    if (!(await verifyImport(this.#mail, emailId, item.plan, { anywhere: true, signal })))
      throw new Failure(
        409,
        'IMPORT_NOT_MATCHING',
        'This message does not match the original file exactly. Choose another message.',
      )
    return importReceipt(this.#journal.finish(this.#mail.scope, item, { phase: 'present', emailId }))
  }

  /**
   * Throws if the id is malformed or no longer in the history. After its requests, check calls
   * this again, since another request may have settled the attempt meanwhile.
   */
  #get(id: unknown): ImportAttempt {
    return this.#journal.get(this.#mail.scope, id)
  }

  /**
   * Returns either a complete list or throws. With a partial list, check could miss a second
   * identical message and record the first as the only match. Pending attempts have a sinceState
   * because the journal saves it when they start.
   */
  async #changedSince({ sinceState = '', plan }: ImportAttempt): Promise<string[]> {
    const ids = new Set<string>()
    let state = sinceState
    for (let requests = 0; requests < MAX_CHANGE_REQUESTS; requests++) {
      const changes = await changesSince(this.#mail.call, 'Email', { since: state, max: 100 }, uncertain)
      // Ids gathered from earlier rounds are dropped here, as the folder search replaces them.
      if (!changes) return this.#searchFolder(plan.mailboxId, plan.size)
      const { created, updated, newState, hasMoreChanges } = changes
      // A message can be created in one round and updated in the next; the set keeps it once, so
      // it is not mistaken for two matches.
      for (const id of [...created, ...updated]) ids.add(id)
      if (ids.size > MAX_CANDIDATES) throw checkLimitReached(TOO_MANY_CHANGES)
      if (!hasMoreChanges) return [...ids]
      state = newState
    }
    throw checkLimitReached(TOO_MANY_CHANGES)
  }

  /** Called if the mail server no longer knows the changes. Then only the destination folder can be searched. */
  async #searchFolder(mailboxId: string, size: number): Promise<string[]> {
    // For a plan with several folders, mailboxId is the first of them in sorted order, and only
    // that one is searched.
    const filter = { inMailbox: mailboxId, minSize: size, maxSize: size + 1 }
    const { ids, total } = await this.#mail.call('Email/query', {
      filter,
      limit: MAX_CANDIDATES,
      calculateTotal: true,
    })
    // A server may return fewer ids than requested. Only a total equal to the number of ids shows
    // that none are left out: 1200 matches with 1000 ids are refused.
    if (isIdList(ids) && total === ids.length && total <= MAX_CANDIDATES) return ids
    throw checkLimitReached(
      'There are too many possible matches to check this import automatically. Review the destination folder.',
    )
  }

  async #withSize(ids: string[], size: number): Promise<string[]> {
    if (ids.length === 0) return []
    const response = await this.#mail.call('Email/get', { ids, properties: MESSAGE_FILE_PROPERTIES })
    const emails = objectsIn(response, 'Invalid message data.')
    return emails.filter((email) => email.size === size).map(({ id }) => String(id))
  }

  async #folderNames(ids: string[]): Promise<Map<string, string>> {
    if (ids.length === 0) return new Map()
    const response = await this.#mail.call('Mailbox/get', { ids, properties: ['id', 'name', 'myRights'] })
    // Folders that are unnamed or that the user may not read get no entry, and candidates then
    // leaves them out of the message's folders.
    const readableFolders = objectsIn(response, 'Invalid mailbox data.').filter(
      ({ name, myRights }) => isNonEmptyString(name) && isObject(myRights) && myRights.mayReadItems === true,
    )
    return new Map(readableFolders.map(({ id, name }) => [String(id), String(name).slice(0, 500)]))
  }
}

function checkLimitReached(message: string): Failure {
  return new Failure(409, 'IMPORT_CHECK_LIMIT', message)
}
