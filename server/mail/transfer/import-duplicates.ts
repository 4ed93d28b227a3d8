import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import type { ImportPlan } from './import-plan.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

const LIFETIME = 30 * 60_000
const MOST_CHECKSUMS = 16_384
const MOST_SEARCHES = 2
/** How often what has come in meanwhile is looked at as well. */
const MOST_LOOKS = 8
const MOST_CANDIDATES = 100_000
/** Bytes that one search may download before it asks to be continued. */
const BYTE_BUDGET = 268_435_456
const OLDEST_FIRST = [{ property: 'receivedAt', isAscending: true }]

/** What searches of one sign-in have learnt: checksums and ids, never mail. */
const memories = perSignIn(() => ({
  /** By account and blob. */
  checksums: new ExpiringCache<string>({ lifetimeMs: LIFETIME, maxSize: MOST_CHECKSUMS }),
  /** The messages that a file was compared with. */
  searches: new ExpiringCache<Set<string>>({ lifetimeMs: LIFETIME, maxSize: MOST_SEARCHES }),
}))

type Wanted = Pick<ImportPlan, 'size' | 'fingerprint'>

/** A message with certain bytes, or the state of the mail at which the account had none. */
export type Found = { emailId: string } | { emailId?: undefined; state: string }

/**
 * Finds a message with exactly these bytes. Nothing is found only when all mail of that size was looked at, what came in
 * meanwhile included; where that takes long downloads, the next call goes on where this one stopped.
 */
export async function findImportDuplicate(
  mail: TransferMail,
  { size, fingerprint }: Wanted,
  now: () => number,
  signal?: AbortSignal,
): Promise<Found> {
  const { checksums: remembered, searches } = memories(mail.connection.session)
  const key = JSON.stringify([mail.account.id, size, fingerprint])
  const checked = searches.get(key, now()) ?? new Set<string>()
  const checksums = new Checksums(mail, remembered, now)
  // The mail server works out the checksums of a page at once.
  const limit = Math.min(maxObjectsPerCall(mail.connection), Math.max(1, Math.floor(BYTE_BUDGET / size)))
  const query = { filter: { minSize: size, maxSize: size + 1 }, sort: OLDEST_FIRST, limit }
  const budget = { left: Math.max(size, BYTE_BUDGET) }
  for (let look = 1; ; look++) {
    const before = checked.size
    let state: string | undefined
    let after: string | undefined
    for (let position = 0, isLast = false; !isLast; ) {
      const page = await mail.page({ ...query, position, after }, MESSAGE_FILE_PROPERTIES, incomplete)
      if (page.total > MOST_CANDIDATES)
        throw new Failure(
          409,
          'IMPORT_CHECK_LIMIT',
          'More than 100,000 messages have this file size. This duplicate search needs a smaller mailbox.',
        )
      const files = page.emails.map((email) => mail.file(email)).filter(({ id }) => !checked.has(id))
      if (files.some((file) => file.size !== size)) throw incomplete()
      await checksums.ask(files)
      for (const file of files) {
        signal?.throwIfAborted()
        const checksum = checksums.known(file) ?? (await checksums.download(file, budget, signal))
        if (checksum === undefined) {
          searches.set(key, checked, now())
          throw unfinished(checked.size, page.total)
        }
        if (checksum === fingerprint) return { emailId: file.id }
        checked.add(file.id)
      }
      state ??= page.state
      after = page.end
      position += page.ids.length
      isLast = page.isLast
    }
    searches.set(key, checked, now())
    const isDone = checked.size === before || look === MOST_LOOKS || (await mail.state()) === state
    if (isDone) return { state: state! }
  }
}

class Checksums {
  readonly #mail: TransferMail
  readonly #memory: ExpiringCache<string>
  readonly #now: () => number

  constructor(mail: TransferMail, checksums: ExpiringCache<string>, now: () => number) {
    this.#mail = mail
    this.#memory = checksums
    this.#now = now
  }

  /** Learns what the mail server itself can tell. */
  async ask(files: MessageFile[]): Promise<void> {
    const told = await this.#mail.toldChecksums(files.filter((file) => this.known(file) === undefined))
    for (const file of files) {
      const checksum = told.get(file.blobId)
      if (checksum) this.#keep(file, checksum)
    }
  }

  known(file: MessageFile): string | undefined {
    const checksum = this.#memory.get(this.#key(file), this.#now())
    // What is used stays.
    if (checksum !== undefined) this.#keep(file, checksum)
    return checksum
  }

  /** Nothing when the budget does not allow it; no checksum at all when somebody has deleted the message just before. */
  async download(file: MessageFile, budget: { left: number }, signal?: AbortSignal): Promise<string | undefined> {
    if (file.size > budget.left) return undefined
    budget.left -= file.size
    try {
      const checksum = await this.#mail.checksum(file, signal)
      this.#keep(file, checksum)
      return checksum
    } catch (error) {
      signal?.throwIfAborted()
      if ((await this.#mail.files([file.id])).length > 0) throw error
      return ''
    }
  }

  #keep(file: MessageFile, checksum: string): void {
    this.#memory.set(this.#key(file), checksum, this.#now())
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
