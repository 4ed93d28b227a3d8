import { hash } from 'node:crypto'
import { token } from '../../http/tokens.ts'
import { ShortMemory } from '../../jmap/sign-in-memory.ts'
import { ownRound } from '../../lib/turns.ts'
import { BridgeError } from '../bridge-error.ts'
import { isNameablePath, mailboxId, mailboxPath } from '../ids.ts'
import { isClaim } from '../imap/claims.ts'
import type { FolderEntry, FolderList, FolderStatus, MailboxConnection } from '../imap/mailbox-connection.ts'
import { assignRoles, isInbox, type Role } from './folder-roles.ts'

/** Milliseconds for which a list is good enough to read from, and to find messages that are known already. */
const FRESH = 3000
const USABLE = 60_000
/** Milliseconds after which nobody is to wait for a list who only reads: some servers take long to count many folders. */
const SLOW = 500
const MOST_RENAMES = 100
const MOST_NAMED = 100
/** So many that others come in between before they are dealt with. */
const MANY = 1000
/** Folders in all the lists of before together. */
const MOST_REMEMBERED = 20_000

/** Without a status, the folder cannot be opened. */
export interface ListedFolder extends FolderEntry {
  id: string
  role: Role | null
  /** Holds folders whose parent the server does not list, and exists only here. */
  virtual: boolean
}

/** All folders at one moment. */
export interface Listing {
  at: number
  /** By path, in the server's order. */
  folders: ReadonlyMap<string, ListedFolder>
  /** Another one after each change of mail that the server's counters show, or that was made here. */
  mailState: string
  /** Another one when folders come, go, or get another role. */
  folderState: string
  /** Another one when a folder holds more or fewer messages or unread ones. */
  countState: string
  /** Names what was changed here as far as the server's counters do not show it. */
  unseenChanges: string
  delimiter: string
  /** What the paths of one's own folders begin with. */
  prefix: string
  /** Claims on drafts, which are no folders for anybody. */
  claims: readonly FolderEntry[]
}

/** The folders of an account. Reading them is the most frequent question of all, so those who ask together share it. */
export class Folders {
  readonly #mailbox: MailboxConnection
  readonly #now: () => number
  readonly #earlier = new ShortMemory<Listing>({ most: MOST_REMEMBERED, weigh: ({ folders }) => folders.size })
  /** What the states that were named before they were known have turned out to be. */
  readonly #named = new ShortMemory<Promise<string | undefined>>({ most: MOST_NAMED })
  #last?: Listing
  #latest?: Listing
  #reading?: Promise<Listing>
  #isSlow = false
  #writes = 0
  #marks = 0
  #renames: { from: string; to: string; delimiter: string }[] = []

  constructor(mailbox: MailboxConnection, now: () => number) {
    this.#mailbox = mailbox
    this.#now = now
  }

  /** Whether the server counts each change of a message, and not only how many there are. */
  get countsChanges(): boolean {
    const { capabilities } = this.#mailbox
    return capabilities.has('CONDSTORE') || capabilities.has('QRESYNC')
  }

  /** As they stood some seconds ago at most, and after all that was written here. */
  async recent(): Promise<Listing> {
    const listing = this.#last && this.#now() - this.#last.at < FRESH ? this.#last : await this.current()
    if (listing.folders.size > MANY) await ownRound()
    return listing
  }

  /** As they stood a minute ago at most. Whoever reads a message finds out by himself when its folder was made anew. */
  async usable(): Promise<Listing> {
    return this.#last && this.#now() - this.#last.at < USABLE ? this.#last : this.recent()
  }

  /** Reads messages by such a list, and by a new one when a folder of theirs has gone since, or was made anew. */
  async whileUsable<T>(read: (listing: Listing) => Promise<T>): Promise<T> {
    try {
      return await read(await this.usable())
    } catch (error) {
      if (!(error instanceof BridgeError && error.kind === 'missing')) throw error
      this.outdated()
      return read(await this.recent())
    }
  }

  /** As they stood when they were listed last, however long ago. */
  get latest(): Listing | undefined {
    return this.#latest
  }

  current(): Promise<Listing> {
    this.#reading ??= this.#read(this.#writes)
    return this.#reading
  }

  /** Names the state that the mail is in from now on. Whoever has written something need not wait until it is known. */
  nameState(): string {
    const name = `after ${token()}`
    this.#named.set(
      name,
      this.recent().then(
        ({ mailState }) => mailState,
        () => undefined,
      ),
    )
    return name
  }

  /** A state as the listings have it; nothing when it never became known. */
  async knownState(mailState: string): Promise<string | undefined> {
    return this.#named.get(mailState) ?? mailState
  }

  /** Something was written here. */
  changed(): void {
    this.#writes++
    this.outdated()
  }

  /** What was read before, or is being read, no longer holds. */
  outdated(): void {
    this.#last = undefined
    this.#reading = undefined
  }

  /** A mark was changed that only this process keeps. */
  marked(): void {
    this.#marks++
    this.changed()
  }

  renamed(from: string, to: string, delimiter: string): void {
    this.#renames = [...this.#renames, { from, to, delimiter }].slice(-MOST_RENAMES)
  }

  /** How the folders stood when the mail was in this state, unless that is long ago. */
  at(mailState: string): Listing | undefined {
    return this.#earlier.get(mailState)
  }

  /** Names a moment since a listing at which these folders already stood so, and all others as before. */
  between(before: Listing, statuses: ReadonlyMap<string, FolderStatus>): string {
    const folders = new Map(before.folders)
    for (const [path, status] of statuses) folders.set(path, { ...folders.get(path)!, status })
    const mailState = mailStateOf(before.unseenChanges, folders)
    this.#earlier.set(mailState, { ...before, folders, mailState })
    return mailState
  }

  /** The folder that an id names; one from before a folder was renamed here still leads to it. */
  find(listing: Listing, id: unknown): ListedFolder | undefined {
    const path = mailboxPath(id)
    return path === undefined ? undefined : this.under(listing, path)
  }

  /** The folder that lies, or once lay, at this path. */
  under({ folders }: Listing, path: string): ListedFolder | undefined {
    return folders.get(path) ?? folders.get(this.#pathNow(path))
  }

  #pathNow(path: string): string {
    return this.#renames.reduce(
      (current, { from, to, delimiter }) =>
        current === from || (delimiter && current.startsWith(from + delimiter))
          ? to + current.slice(from.length)
          : current,
      path,
    )
  }

  async #read(writes: number): Promise<Listing> {
    try {
      const begun = this.#now()
      const list = await (this.#isSlow ? this.#mailbox.aside() : this.#mailbox).list()
      this.#isSlow = this.#now() - begun > SLOW
      if (list.folders.length > MANY) await ownRound()
      const listing = this.#listing(list)
      this.#earlier.set(listing.mailState, listing)
      this.#latest = listing
      // What was written meanwhile may be missing from it.
      if (writes === this.#writes) this.#last = listing
      return listing
    } finally {
      if (writes === this.#writes) this.#reading = undefined
    }
  }

  #listing({ folders: entries, prefix }: FolderList): Listing {
    const named = entries.filter((entry) => isNameablePath(entry.path) && !isClaim(entry))
    const roles = assignRoles(named.filter(({ status }) => status))
    const folders = new Map(
      [...named.map((entry) => ({ ...entry, virtual: false })), ...missingParents(named)].map((entry) => [
        entry.path,
        { ...entry, id: mailboxId(entry.path), role: roles.get(entry.path) ?? null },
      ]),
    )
    const unseenChanges = `${this.countsChanges ? 0 : this.#writes} ${this.#marks}`
    return {
      at: this.#now(),
      folders,
      mailState: mailStateOf(unseenChanges, folders),
      folderState: digest(['mailbox', inOrder(folders).map(({ path, role, flags }) => [path, role, lasting(flags)])]),
      countState: digest(inOrder(folders).map(({ status }) => [status?.messages, status?.unseen])),
      unseenChanges,
      delimiter: (named.find(({ path }) => isInbox(path)) ?? named.find((entry) => entry.delimiter))?.delimiter || '/',
      prefix,
      claims: entries.filter(isClaim),
    }
  }
}

/** A server may list a folder without those it lies in. */
function missingParents(entries: FolderEntry[]): (FolderEntry & { virtual: true })[] {
  const paths = new Set(entries.map(({ path }) => path))
  const missing: (FolderEntry & { virtual: true })[] = []
  for (const { parentPath, delimiter } of entries) {
    for (let path = parentPath; path && !paths.has(path); ) {
      const end = path.lastIndexOf(delimiter)
      const above = path.slice(0, Math.max(end, 0))
      missing.push({
        path,
        name: path.slice(end + 1),
        delimiter,
        parentPath: above,
        flags: new Set(['\\Noselect']),
        subscribed: false,
        virtual: true,
      })
      paths.add(path)
      path = above
    }
  }
  return missing
}

function mailStateOf(unseenChanges: string, folders: Listing['folders']): string {
  return digest(['email', unseenChanges, inOrder(folders).flatMap(counters)])
}

function inOrder(folders: Listing['folders']): ListedFolder[] {
  return [...folders.values()].sort((a, b) => (a.path < b.path ? -1 : 1))
}

function counters({ path, status }: ListedFolder) {
  if (!status) return []
  const { uidValidity, uidNext, messages, unseen, highestModseq } = status
  return [[path, uidValidity, uidNext, messages, unseen, highestModseq]]
}

/** The attributes that belong to the folder. Two of them only tell whether mail has come in. */
function lasting(flags: ReadonlySet<string>): string[] {
  return Array.from(flags, (flag) => flag.toLowerCase())
    .filter((flag) => flag !== '\\marked' && flag !== '\\unmarked')
    .sort()
}

/** A short name for a state of things. */
export function digest(value: unknown): string {
  return hash('sha256', JSON.stringify(value), 'base64url').slice(0, 27)
}
