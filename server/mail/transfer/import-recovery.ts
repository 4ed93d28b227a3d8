import { asObject, isNonEmptyString, isObject, isWholeNumber, trueKeys } from '../../../shared/lib/json.ts'
import type { ImportCandidates, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { changesSince } from '../../jmap/changes.ts'
import { isId } from '../../jmap/ids.ts'
import { nextPosition } from '../../jmap/paged-read.ts'
import { isIdList, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import { type ImportAttempt, type ImportJournal, importReceipt, uncertain } from './import-journal.ts'
import { proveImport } from './import-proof.ts'
import { shownAddresses, shownSubject } from './shown-headers.ts'
import type { TransferMail } from './transfer-mail.ts'

const MOST_ROUNDS = 10
const MOST_CANDIDATES = 1000
const PAGE = 25
const MOST_FOLDERS = 6
const TOO_MUCH = 'Too much mail changed to check this import automatically. Review the destination folder.'
const NEWEST_FIRST = [{ property: 'receivedAt', isAscending: false }]

/** Finds out what became of an import whose answer was lost. It only reads: nothing is ever sent again. */
export class ImportRecovery {
  readonly #mail: TransferMail
  readonly #journal: ImportJournal

  constructor(mail: TransferMail, journal: ImportJournal) {
    this.#mail = mail
    this.#journal = journal
  }

  /** Looks for the message in what has changed since the import was sent. */
  async check(id: unknown): Promise<ImportReceipt> {
    const item = this.#get(id)
    if (item.phase !== 'pending') return importReceipt(item)
    const { plan } = item
    const found: { emailId: string; lostKeywords: string[] }[] = []
    for (const emailId of await this.#sameSize(await this.#changedSince(item), plan.size)) {
      const proof = await proveImport(this.#mail, emailId, plan)
      if (proof) found.push({ emailId, ...proof })
    }
    const [match, ...others] = found
    if (others.length > 0)
      throw new Failure(
        409,
        'IMPORT_MULTIPLE_MATCHES',
        'Several identical messages are present. Review the folder before resolving this import.',
      )
    // That it is not there yet does not prove that the request cannot still end well.
    if (!match) return importReceipt(this.#get(id))
    return importReceipt(this.#journal.finish(this.#mail.scope, item, { phase: 'present', ...match }))
  }

  /** Messages of the same size in the whole account, since the imported one may have been moved. */
  async candidates(action: unknown, signal: AbortSignal): Promise<ImportCandidates> {
    const { id, revision, position = 0, query = '', queryState } = asObject(action)
    const item = this.#get(id)
    if (item.phase !== 'pending' || item.revision !== revision)
      throw new Failure(409, 'IMPORT_CHANGED', 'Import status changed. Check its current result.')
    const isSearch = isWholeNumber(position, 0, 10_000_000) && typeof query === 'string' && query.length <= 200
    if (!isSearch || !(queryState === undefined ? position === 0 : isId(queryState)))
      throw new Failure(400, 'INVALID_IMPORT_SEARCH', 'Use a shorter search and restart the result list.')
    signal.throwIfAborted()

    const { size } = item.plan
    const words = query.trim()
    const filter = { minSize: size, maxSize: size + 1, ...(words && { text: words }) }
    const page = await this.#mail.page(
      {
        filter,
        sort: NEWEST_FIRST,
        position,
        after: isNonEmptyString(queryState) ? queryState : undefined,
        limit: PAGE,
      },
      ['id', 'size', 'subject', 'from', 'receivedAt', 'mailboxIds'],
      () =>
        new Failure(
          502,
          'IMPORT_SEARCH_UNAVAILABLE',
          'The server did not return a complete result page. Try searching again.',
        ),
    )
    const { ids, total, end } = page
    const emails = page.emails.filter((email) => email.size === size)
    const folders = emails.map(({ mailboxIds }) => trueKeys(mailboxIds).slice(0, MOST_FOLDERS))
    const names = await this.#folderNames([...new Set(folders.flat())])
    return {
      total,
      queryState: end,
      nextPosition: nextPosition(position, ids.length, total),
      items: emails.map((email, index) => ({
        id: String(email.id),
        subject: shownSubject(email.subject),
        from: shownAddresses(email.from, 10),
        receivedAt:
          isNonEmptyString(email.receivedAt) && !Number.isNaN(Date.parse(email.receivedAt)) ? email.receivedAt : null,
        folders: folders[index]!.flatMap((folder) => names.get(folder) ?? []),
      })),
    }
  }

  /** Takes the message that the user picked, when it has exactly the bytes of the file. */
  async resolve(action: unknown, signal: AbortSignal): Promise<ImportReceipt> {
    const { id, revision, emailId } = asObject(action)
    const item = this.#get(id)
    if (item.phase !== 'pending') return importReceipt(item)
    if (item.revision !== revision || !isId(emailId))
      throw new Failure(409, 'IMPORT_CHANGED', 'Import status changed. Check its current result.')
    if (!(await proveImport(this.#mail, emailId, item.plan, { anywhere: true, signal })))
      throw new Failure(
        409,
        'IMPORT_NOT_MATCHING',
        'This message does not match the original file exactly. Choose another message.',
      )
    return importReceipt(this.#journal.finish(this.#mail.scope, item, { phase: 'present', emailId }))
  }

  #get(id: unknown): ImportAttempt {
    return this.#journal.get(this.#mail.scope, id)
  }

  async #changedSince({ sinceState = '', plan }: ImportAttempt): Promise<string[]> {
    const ids = new Set<string>()
    let state = sinceState
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const changes = await changesSince(this.#mail.call, 'Email', { since: state, max: 100 }, uncertain)
      if (!changes) return this.#inFolder(plan.mailboxId, plan.size)
      const { created, updated, newState, hasMoreChanges } = changes
      for (const id of [...created, ...updated]) ids.add(id)
      if (ids.size > MOST_CANDIDATES) throw tooMuch(TOO_MUCH)
      if (!hasMoreChanges) return [...ids]
      state = newState
    }
    throw tooMuch(TOO_MUCH)
  }

  /** The mail server has forgotten what changed: the message can only be looked for where it was to go. */
  async #inFolder(mailboxId: string, size: number): Promise<string[]> {
    const filter = { inMailbox: mailboxId, minSize: size, maxSize: size + 1 }
    const { ids, total } = await this.#mail.call('Email/query', {
      filter,
      limit: MOST_CANDIDATES,
      calculateTotal: true,
    })
    if (isIdList(ids) && total === ids.length && total <= MOST_CANDIDATES) return ids
    throw tooMuch(
      'There are too many possible matches to check this import automatically. Review the destination folder.',
    )
  }

  async #sameSize(ids: string[], size: number): Promise<string[]> {
    if (ids.length === 0) return []
    const answer = await this.#mail.call('Email/get', { ids, properties: MESSAGE_FILE_PROPERTIES })
    const emails = objectsIn(answer, 'Invalid message data.')
    return emails.filter((email) => email.size === size).map(({ id }) => String(id))
  }

  async #folderNames(ids: string[]): Promise<Map<string, string>> {
    if (ids.length === 0) return new Map()
    const answer = await this.#mail.call('Mailbox/get', { ids, properties: ['id', 'name', 'myRights'] })
    const readable = objectsIn(answer, 'Invalid mailbox data.').filter(
      ({ name, myRights }) => isNonEmptyString(name) && isObject(myRights) && myRights.mayReadItems === true,
    )
    return new Map(readable.map(({ id, name }) => [String(id), String(name).slice(0, 500)]))
  }
}

function tooMuch(message: string): Failure {
  return new Failure(409, 'IMPORT_CHECK_LIMIT', message)
}
