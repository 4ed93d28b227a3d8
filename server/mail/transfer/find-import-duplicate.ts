import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import type { ImportPlan } from './import-plan.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'
import { isDeletedCopy } from './verify-import.ts'

const LIFETIME_MS = 30 * 60_000
const MAX_CHECKSUMS = 16_384
const MAX_SEARCHES = 2
/** How often the search is repeated if messages have arrived meanwhile. */
const MAX_PASSES = 8
const MAX_CANDIDATES = 100_000
/** The bytes that a search may download before the user has to continue it. */
const BYTE_BUDGET = 268_435_456
const OLDEST_FIRST = [{ property: 'receivedAt', isAscending: true }]

/** The results of earlier searches. They only contain checksums and ids, no messages. */
const searchCache = perSignIn(() => ({
  /** By account and blob id. */
  checksums: new ExpiringCache<string>({ lifetimeMs: LIFETIME_MS, maxSize: MAX_CHECKSUMS }),
  /** By account, size and checksum of a file, the ids of messages that are different. */
  searches: new ExpiringCache<Set<string>>({ lifetimeMs: LIFETIME_MS, maxSize: MAX_SEARCHES }),
}))

/** The id of an identical message, or the state at which the account had none. */
export type DuplicateResult = { emailId: string } | { emailId?: undefined; state: string }

/**
 * Finds a message with exactly the content of a file. To be sure that there is none, it checks all messages of that
 * size, including those that arrive meanwhile. If too much has to be downloaded for that, it throws, and the next call
 * continues where this one stopped. Deleted messages don't count.
 */
export async function findImportDuplicate(
  mail: TransferMail,
  plan: ImportPlan,
  now: () => number,
  signal?: AbortSignal,
): Promise<DuplicateResult> {
  const { size, fingerprint } = plan
  const { checksums: cachedChecksums, searches } = searchCache(mail.connection.session)
  const key = JSON.stringify([mail.account.id, size, fingerprint])
  const checkedIds = searches.get(key, now()) ?? new Set<string>()
  const checksums = new Checksums(mail, cachedChecksums, now)
  // The mail server calculates the checksums of a whole page in one request, which must not take too long.
  const limit = Math.min(maxObjectsPerCall(mail.connection), Math.max(1, Math.floor(BYTE_BUDGET / size)))
  const query = { filter: { minSize: size, maxSize: size + 1 }, sort: OLDEST_FIRST, limit }
  const budget = { left: Math.max(size, BYTE_BUDGET) }
  for (let pass = 1; ; pass++) {
    const previousCount = checkedIds.size
    let state: string | undefined
    let cursor: string | undefined
    for (let position = 0, isLast = false; !isLast; ) {
      const page = await mail.page({ ...query, position, cursor }, MESSAGE_FILE_PROPERTIES, incomplete)
      if (page.total > MAX_CANDIDATES)
        throw new Failure(
          409,
          'IMPORT_CHECK_LIMIT',
          'More than 100,000 messages have this file size. This duplicate search needs a smaller mailbox.',
        )
      // Courier searches by the size on disk, where lines end with one character instead of two.
      const files = page.emails
        .map((email) => mail.file(email))
        .filter((file) => file.size === size && !checkedIds.has(file.id))
      await checksums.request(files)
      for (const file of files) {
        signal?.throwIfAborted()
        const checksum = checksums.get(file) ?? (await checksums.download(file, budget, signal))
        if (checksum === undefined) {
          searches.set(key, checkedIds, now())
          throw unfinished(checkedIds.size, page.total)
        }
        if (checksum !== fingerprint) checkedIds.add(file.id)
        else if (!(await isDeletedCopy(mail, file.id, plan))) return { emailId: file.id }
      }
      state ??= page.state
      cursor = page.cursor
      position += page.ids.length
      isLast = page.isLast
    }
    searches.set(key, checkedIds, now())
    const isDone = checkedIds.size === previousCount || pass === MAX_PASSES || (await mail.state()) === state
    if (isDone) return { state: state! }
  }
}

class Checksums {
  readonly #mail: TransferMail
  readonly #cache: ExpiringCache<string>
  readonly #now: () => number

  constructor(mail: TransferMail, checksums: ExpiringCache<string>, now: () => number) {
    this.#mail = mail
    this.#cache = checksums
    this.#now = now
  }

  /** Requests the checksums that the mail server can calculate. */
  async request(files: MessageFile[]): Promise<void> {
    const serverChecksums = await this.#mail.serverChecksums(files.filter((file) => this.get(file) === undefined))
    for (const file of files) {
      const checksum = serverChecksums.get(file.blobId)
      if (checksum) this.#store(file, checksum)
    }
  }

  get(file: MessageFile): string | undefined {
    const checksum = this.#cache.get(this.#key(file), this.#now())
    // Setting it again extends its lifetime.
    if (checksum !== undefined) this.#store(file, checksum)
    return checksum
  }

  /** Returns undefined if the budget is used up, and an empty string if the message was deleted meanwhile. */
  async download(file: MessageFile, budget: { left: number }, signal?: AbortSignal): Promise<string | undefined> {
    if (file.size > budget.left) return undefined
    budget.left -= file.size
    try {
      const checksum = await this.#mail.checksum(file, signal)
      this.#store(file, checksum)
      return checksum
    } catch (error) {
      signal?.throwIfAborted()
      if ((await this.#mail.files([file.id])).length > 0) throw error
      return ''
    }
  }

  #store(file: MessageFile, checksum: string): void {
    this.#cache.set(this.#key(file), checksum, this.#now())
  }

  #key({ blobId }: MessageFile): string {
    return JSON.stringify([this.#mail.account.id, blobId])
  }
}

function incomplete(): Failure {
  return new Failure(
    502,
    'IMPORT_DUPLICATE_CHECK',
    'The server did not return a complete duplicate search. Try the review again.',
  )
}

function unfinished(checked: number, total: number): Failure {
  return new Failure(
    409,
    'IMPORT_CHECK_CONTINUE',
    `Checked ${checked.toLocaleString()} of ${total.toLocaleString()} matching-size messages. Continue the duplicate check to finish this review. Progress is kept for 30 minutes while mail is unchanged.`,
  )
}
