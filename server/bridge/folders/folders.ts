import { hash } from 'node:crypto'
import { token } from '../../http/tokens.ts'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { BridgeError } from '../bridge-error.ts'
import { isSupportedPath, mailboxId, mailboxPath } from '../ids.ts'
import { isLockFolder } from '../imap/lock-folders.ts'
import type { FolderEntry, FolderList, FolderStatus, MailboxConnection } from '../imap/mailbox-connection.ts'
import type { MovedMessages } from '../moved-messages.ts'
import { assignRoles, isInbox, type Role } from './folder-roles.ts'

/** How old a listing may be: in general, and to find messages that are already known. */
const FRESH_MS = 3000
const CACHE_LIFETIME_MS = 60_000
/**
 * If listing the folders takes longer than this, it is done on another connection, so that other requests don't have to
 * wait. Some servers take long to count the messages of many folders.
 */
const SLOW_LIST_MS = 500
const MAX_RENAMES = 100
const MAX_PENDING_STATES = 100
/** With more folders than this, other requests get their turn first. */
const MANY_FOLDERS = 1000
/** In all previous listings together. */
const MAX_REMEMBERED_FOLDERS = 20_000

/** A folder without a status can't be opened. */
export interface ListedFolder extends FolderEntry {
  id: string
  role: Role | null
  /** Whether the folder exists only here, as the parent of folders whose real parent the server doesn't list. */
  virtual: boolean
}

/** All folders at a certain time. */
export interface Listing {
  at: number
  /** By path, in the server's order. */
  folders: ReadonlyMap<string, ListedFolder>
  /** Changes whenever mail changes, if the STATUS of the folders shows it or the change was made here. */
  mailState: string
  /** Changes when a folder is added, removed or gets another role. */
  folderState: string
  /** Changes with the number of messages or unread messages in any folder. */
  countState: string
  /** Counts the changes made here that the STATUS of the folders doesn't show. */
  localChanges: string
  delimiter: string
  /** The prefix of all personal folders, such as "INBOX.", or an empty string. */
  prefix: string
  /** The folders that reserve drafts. They are never shown. */
  locks: readonly FolderEntry[]
}

interface FoldersOptions {
  /** Of the account. */
  id: string
  mailbox: MailboxConnection
  now: () => number
  movedMessages: MovedMessages
}

/** The folders of an account. They are needed for almost every request, so simultaneous requests share one listing. */
export class Folders {
  readonly #mailbox: MailboxConnection
  readonly #now: () => number
  readonly #accountId: string
  readonly #movedMessages: MovedMessages
  readonly #history = new ExpiringCache<Listing>({
    maxSize: MAX_REMEMBERED_FOLDERS,
    sizeOf: ({ folders }) => folders.size,
  })
  /** The states behind those that were returned before they were known. */
  readonly #pendingStates = new ExpiringCache<Promise<string | undefined>>({ maxSize: MAX_PENDING_STATES })
  #recent?: Listing
  #latest?: Listing
  #pendingRead?: Promise<Listing>
  #isSlow = false
  #writeCount = 0
  #volatileChanges = 0
  #renames: { from: string; to: string; delimiter: string }[] = []
  /** By path. See `noteDeletedUnread`. */
  readonly #deletedUnread = new Map<string, { uids: ReadonlySet<number>; removed: number }>()

  constructor({ id, mailbox, now, movedMessages }: FoldersOptions) {
    this.#mailbox = mailbox
    this.#now = now
    this.#accountId = id
    this.#movedMessages = movedMessages
  }

  /** Whether the server reports a modseq for each change, and not only the number of messages. */
  get hasModseq(): boolean {
    const { capabilities } = this.#mailbox
    return capabilities.has('CONDSTORE') || capabilities.has('QRESYNC')
  }

  /** Returns folders that were read a few seconds ago at most, including all changes made here. */
  async recent(): Promise<Listing> {
    const listing = this.#recent && this.#now() - this.#recent.at < FRESH_MS ? this.#recent : await this.current()
    if (listing.folders.size > MANY_FOLDERS) await waitForUserTurn()
    return listing
  }

  /**
   * Returns folders that were read a minute ago at most. Reading a message fails if its folder has been replaced since.
   */
  async cached(): Promise<Listing> {
    return this.#recent && this.#now() - this.#recent.at < CACHE_LIFETIME_MS ? this.#recent : this.recent()
  }

  /** Runs `read` with a cached listing, and again with a new one if a folder was deleted or replaced. */
  async withCached<T>(read: (listing: Listing) => Promise<T>): Promise<T> {
    try {
      return await read(await this.cached())
    } catch (error) {
      if (!(error instanceof BridgeError && error.kind === 'missing')) throw error
      this.invalidate()
      return read(await this.recent())
    }
  }

  /** The last listing, however old it is. */
  get latest(): Listing | undefined {
    return this.#latest
  }

  current(): Promise<Listing> {
    this.#pendingRead ??= this.#read(this.#writeCount)
    return this.#pendingRead
  }

  /**
   * Returns a temporary id for the current state of the mail. So after a change, the client doesn't have to wait until
   * the folders have been listed again.
   */
  createPendingState(): string {
    const name = `after ${token()}`
    this.#pendingStates.set(
      name,
      this.recent().then(
        ({ mailState }) => mailState,
        () => undefined,
      ),
    )
    return name
  }

  /** Returns the state that a listing has for this id. Undefined if it could not be read. */
  async resolveState(mailState: string): Promise<string | undefined> {
    return this.#pendingStates.get(mailState) ?? mailState
  }

  /** Called after each change made here. */
  noteChange(): void {
    this.#writeCount++
    this.invalidate()
  }

  /** Discards the cached listing, and the one that is being read. */
  invalidate(): void {
    this.#recent = undefined
    this.#pendingRead = undefined
  }

  /** Called when keywords have changed that are kept only in memory. */
  noteVolatileChange(): void {
    this.#volatileChanges++
    this.noteChange()
  }

  /**
   * Notes which unread messages another program has deleted but not removed yet. They are hidden, but the STATUS of the
   * folder counts them.
   */
  noteDeletedUnread({ path, status }: ListedFolder, uids: ReadonlySet<number>): void {
    const isChanged = uids.size !== this.deletedUnread(path).size
    this.#deletedUnread.set(path, { uids, removed: removedCount(status!) })
    if (isChanged) this.invalidate()
  }

  deletedUnread(path: string): ReadonlySet<number> {
    return this.#deletedUnread.get(path)?.uids ?? new Set()
  }

  /** Returns the STATUS without deleted messages, unless some of them may have been removed. */
  #visibleStatus({ path, status }: FolderEntry): FolderStatus | undefined {
    const deleted = this.#deletedUnread.get(path)
    if (!status || deleted?.removed !== removedCount(status)) return status
    return { ...status, unseen: Math.max(0, status.unseen - deleted.uids.size) }
  }

  noteRename(from: string, to: string, delimiter: string): void {
    this.#renames = [...this.#renames, { from, to, delimiter }].slice(-MAX_RENAMES)
  }

  /** Returns the listing for a state of the mail. Undefined if that was long ago. */
  atState(mailState: string): Listing | undefined {
    return this.#history.get(mailState)
  }

  /** Returns an id for a state between two listings, in which only some of the folders have changed. */
  addIntermediateState(before: Listing, statuses: ReadonlyMap<string, FolderStatus>): string {
    const folders = new Map(before.folders)
    for (const [path, status] of statuses) folders.set(path, { ...folders.get(path)!, status })
    const mailState = mailStateOf(before.localChanges, folders)
    this.#history.set(mailState, { ...before, folders, mailState })
    return mailState
  }

  /** Finds a folder by its id, or by the id that it had before it was renamed. */
  find(listing: Listing, id: unknown): ListedFolder | undefined {
    const path = mailboxPath(id)
    return path === undefined ? undefined : this.findByPath(listing, path)
  }

  /** Finds a folder by its current or previous path. */
  findByPath({ folders }: Listing, path: string): ListedFolder | undefined {
    return folders.get(path) ?? folders.get(this.#currentPath(path))
  }

  #currentPath(path: string): string {
    return this.#renames.reduce(
      (current, { from, to, delimiter }) =>
        current === from || (delimiter && current.startsWith(from + delimiter))
          ? to + current.slice(from.length)
          : current,
      path,
    )
  }

  async #read(writeCount: number): Promise<Listing> {
    try {
      const start = this.#now()
      const list = await (this.#isSlow ? this.#mailbox.inBackground() : this.#mailbox).list()
      this.#isSlow = this.#now() - start > SLOW_LIST_MS
      if (list.folders.length > MANY_FOLDERS) await waitForUserTurn()
      const listing = this.#listing(list)
      this.#history.set(listing.mailState, listing)
      this.#latest = listing
      // A change that was made in the meantime may be missing.
      if (writeCount !== this.#writeCount) return listing
      this.#recent = listing
      for (const { path, status } of listing.folders.values())
        this.#movedMessages.recordFolder(this.#accountId, status?.uidValidity, path)
      return listing
    } finally {
      if (writeCount === this.#writeCount) this.#pendingRead = undefined
    }
  }

  #listing({ folders: entries, prefix }: FolderList): Listing {
    const visible = entries
      .filter((entry) => isSupportedPath(entry.path) && !isLockFolder(entry))
      .map((entry) => ({ ...entry, status: this.#visibleStatus(entry) }))
    const roles = assignRoles(visible.filter(({ status }) => status))
    const folders = new Map(
      [...visible.map((entry) => ({ ...entry, virtual: false })), ...missingParents(visible)].map((entry) => [
        entry.path,
        { ...entry, id: mailboxId(entry.path), role: roles.get(entry.path) ?? null },
      ]),
    )
    const localChanges = `${this.#movedMessages.version} ${this.hasModseq ? 0 : this.#writeCount} ${this.#volatileChanges}`
    return {
      at: this.#now(),
      folders,
      mailState: mailStateOf(localChanges, folders),
      folderState: digest([
        'mailbox',
        sortedByPath(folders).map(({ path, role, flags }) => [path, role, lastingFlags(flags)]),
      ]),
      countState: digest(sortedByPath(folders).map(({ status }) => [status?.messages, status?.unseen])),
      localChanges,
      delimiter:
        (visible.find(({ path }) => isInbox(path)) ?? visible.find((entry) => entry.delimiter))?.delimiter || '/',
      prefix,
      locks: entries.filter(isLockFolder),
    }
  }
}

/** Returns a number that grows when messages are removed, but not when new ones arrive. */
function removedCount({ uidNext = 0, messages }: FolderStatus): number {
  return uidNext - messages
}

/** Adds missing parents, as some servers list a folder without those that contain it. */
function missingParents(entries: FolderEntry[]): (FolderEntry & { virtual: true })[] {
  const paths = new Set(entries.map(({ path }) => path))
  const missing: (FolderEntry & { virtual: true })[] = []
  for (const { parentPath, delimiter } of entries) {
    for (let path = parentPath; path && !paths.has(path); ) {
      const nameStart = path.lastIndexOf(delimiter)
      const parentOfMissing = path.slice(0, Math.max(nameStart, 0))
      missing.push({
        path,
        name: path.slice(nameStart + 1),
        delimiter,
        parentPath: parentOfMissing,
        flags: new Set(['\\Noselect']),
        subscribed: false,
        virtual: true,
      })
      paths.add(path)
      path = parentOfMissing
    }
  }
  return missing
}

function mailStateOf(unseenChanges: string, folders: Listing['folders']): string {
  return digest(['email', unseenChanges, sortedByPath(folders).flatMap(statusValues)])
}

function sortedByPath(folders: Listing['folders']): ListedFolder[] {
  return [...folders.values()].sort((a, b) => (a.path < b.path ? -1 : 1))
}

function statusValues({ path, status }: ListedFolder) {
  if (!status) return []
  const { uidValidity, uidNext, messages, unseen, highestModseq } = status
  return [[path, uidValidity, uidNext, messages, unseen, highestModseq]]
}

/** Returns the attributes without \Marked and \Unmarked, which only say whether there is new mail. */
function lastingFlags(flags: ReadonlySet<string>): string[] {
  return Array.from(flags, (flag) => flag.toLowerCase())
    .filter((flag) => flag !== '\\marked' && flag !== '\\unmarked')
    .sort()
}

/** Returns a short hash that identifies a value. */
export function digest(value: unknown): string {
  return hash('sha256', JSON.stringify(value), 'base64url').slice(0, 27)
}
