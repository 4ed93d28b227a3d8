import { Failure } from '../../jmap/failure.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import type { ImportPlan } from './import-plan.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

const LIFETIME = 30 * 60_000
const MOST_CHECKSUMS = 16_384
const MOST_SEARCHES = 2
/** How often a search begins anew because other mail has changed. */
const MOST_LOOKS = 8
const MAIL_CHANGED = 'IMPORT_CHECK_CHANGED'
const MOST_CANDIDATES = 100_000
/** Bytes that one search may download before it asks to be continued. */
const BYTE_BUDGET = 268_435_456
const OLDEST_FIRST = [{ property: 'receivedAt', isAscending: true }]

/** A search that was stopped by its budget, or ended without a hit; good while the account's mail stays the same. */
interface Search {
  checked: Set<string>
  total: number
  state: string
}

/** What searches of one sign-in have learnt: checksums and ids, never mail. */
const memories = perSignIn(() => ({
  /** By account and blob. */
  checksums: new ShortMemory<string>({ lifetime: LIFETIME, most: MOST_CHECKSUMS }),
  searches: new ShortMemory<Search>({ lifetime: LIFETIME, most: MOST_SEARCHES }),
}))

type Wanted = Pick<ImportPlan, 'size' | 'fingerprint'>

/**
 * Finds a message with exactly these bytes. Nothing is found only when all mail of that size was looked at while the
 * account stayed the same; where that takes long downloads, the next call goes on where this one stopped.
 */
export async function findImportDuplicate(
  mail: TransferMail,
  wanted: Wanted,
  now: () => number,
  signal?: AbortSignal,
): Promise<string | undefined> {
  for (let look = 1; ; look++) {
    try {
      return await search(mail, wanted, now, signal)
    } catch (error) {
      // The checksums are remembered, so that looking again takes a moment only.
      if (!(error instanceof Failure && error.code === MAIL_CHANGED) || look === MOST_LOOKS) throw error
      signal?.throwIfAborted()
    }
  }
}

async function search(
  mail: TransferMail,
  { size, fingerprint }: Wanted,
  now: () => number,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const { checksums: remembered, searches } = memories(mail.connection.session)
  const key = JSON.stringify([mail.account.id, size, fingerprint])
  const earlier = searches.get(key, now())
  searches.delete(key)
  const remember = (search: Search) => searches.set(key, search, now())

  let known = earlier && (await mail.state()) === earlier.state ? earlier : undefined
  const checked = known?.checked ?? new Set<string>()
  // The mail server works out the checksums of a page at once.
  const limit = Math.min(mostObjects(mail.connection), Math.max(1, Math.floor(BYTE_BUDGET / size)))
  const budget = { left: Math.max(size, BYTE_BUDGET) }
  while (!known || checked.size < known.total) {
    const query = { filter: { minSize: size, maxSize: size + 1 }, sort: OLDEST_FIRST, position: checked.size }
    const page = await mail.page({ ...query, limit }, MESSAGE_FILE_PROPERTIES, incomplete)
    const { ids, total, emails, state } = page
    if (total > MOST_CANDIDATES)
      throw new Failure(
        409,
        'IMPORT_CHECK_LIMIT',
        'More than 100,000 messages have this file size. This duplicate search needs a smaller mailbox.',
      )
    const isSame = !known || (known.state === state && known.total === total)
    if (!state || !isSame || emails.length !== ids.length || ids.some((id) => checked.has(id))) throw mailChanged()
    const files = emails.map((email) => mail.file(email))
    if ((ids.length === 0 && checked.size < total) || files.some((file) => file.size !== size)) throw incomplete()
    known = { checked, total, state }

    const checksums = new Checksums(mail, remembered, now)
    await checksums.ask(files)
    for (const file of files) {
      signal?.throwIfAborted()
      const gone = async (error: unknown) => {
        signal?.throwIfAborted()
        // Somebody may have deleted it just before it was read.
        throw (await mail.state()) === state ? error : mailChanged()
      }
      const checksum = checksums.known(file) ?? (await checksums.download(file, budget, signal).catch(gone))
      if (checksum === undefined) {
        remember(known)
        throw unfinished(checked.size, total)
      }
      if (checksum === fingerprint) return file.id
      checked.add(file.id)
    }
  }
  if (checked.size > 0 && (await mail.state()) !== known.state) throw mailChanged()
  remember(known)
  return undefined
}

class Checksums {
  readonly #mail: TransferMail
  readonly #memory: ShortMemory<string>
  readonly #now: () => number

  constructor(mail: TransferMail, checksums: ShortMemory<string>, now: () => number) {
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

  /** Nothing when the budget does not allow it. */
  async download(file: MessageFile, budget: { left: number }, signal?: AbortSignal): Promise<string | undefined> {
    if (file.size > budget.left) return undefined
    budget.left -= file.size
    const checksum = await this.#mail.checksum(file, signal)
    this.#keep(file, checksum)
    return checksum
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

function mailChanged(): Failure {
  return new Failure(409, MAIL_CHANGED, 'Mail changed while checking duplicates. Review this file again.')
}

function unfinished(checked: number, total: number): Failure {
  return new Failure(
    409,
    'IMPORT_CHECK_CONTINUE',
    `Checked ${checked.toLocaleString()} of ${total.toLocaleString()} matching-size messages. Continue the duplicate check to finish this review. Progress is kept for 30 minutes while mail is unchanged.`,
  )
}
