import type { BodyStructure } from '../../mime/body-structure.ts'
import type { SearchNode } from './search-node.ts'

/**
 * Everything that the bridge does with an IMAP mailbox. All failures are `BridgeError`s. Messages are identified by
 * UID, and reading one never sets the flag \Seen.
 */
export interface MailboxConnection {
  /** The server's capabilities in upper case. Empty before the first connection. */
  readonly capabilities: ReadonlySet<string>
  /**
   * Whether the server is known to return the new UIDs of moved messages in an order that doesn't match the old ones.
   */
  readonly mixesUpMovedUids: boolean
  /**
   * Returns the same mailbox for a caller that may leave. When the signal is aborted, reading stops, but writing is
   * completed.
   */
  withSignal: (signal: AbortSignal) => MailboxConnection
  /** Returns the same mailbox for long work: it runs several operations at the same time, on connections of its own. */
  inBackground: () => MailboxConnection
  /** Connects and signs in. */
  verify: () => Promise<void>
  /** Signs in again as soon as nobody has needed the mailbox for a moment, to check whether the password has changed. */
  signInAgain: () => void
  /** Returns all folders with their current STATUS. */
  list: () => Promise<FolderList>
  select: (path: string) => Promise<FolderSelection>
  /** Returns UIDs in ascending order. */
  search: (path: string, node: SearchNode) => Promise<number[]>
  /** Returns UIDs, the newest message first. Requires the capability SORT. */
  sort: (path: string, node: SearchNode) => Promise<number[]>
  /** Skips messages that don't exist. */
  fetch: (path: string, uids: Uids, request: FetchRequest) => Promise<FetchedMessage[]>
  /** Changes flags. Returns the messages that were skipped because they have changed after `unchangedSince`. */
  store: (path: string, uids: readonly number[], change: FlagChange) => Promise<number[]>
  /** Moves the messages that still exist. */
  move: (path: string, uids: readonly number[], destination: string) => Promise<Moved>
  /** Permanently deletes these messages and no others. */
  expunge: (path: string, uids: readonly number[]) => Promise<void>
  append: (path: string, message: NewMessage) => Promise<Appended>
  /** Returns the path of the new folder, which the server may have changed. */
  createFolder: (path: string) => Promise<string>
  /** Creates a lock folder, then reads the flags of messages in another folder. */
  createLock: (name: string, path: string, uids: readonly number[]) => Promise<FetchedMessage[]>
  renameFolder: (path: string, newPath: string) => Promise<void>
  deleteFolder: (path: string) => Promise<void>
  /** In bytes. Undefined if there is no limit. */
  quota: () => Promise<{ used: number; limit: number } | undefined>
  close: () => void
}

export interface FolderList {
  folders: FolderEntry[]
  /** The prefix of all personal folders, such as "INBOX.", or an empty string. */
  prefix: string
}

export interface FolderEntry {
  path: string
  /** The last segment of the path. */
  name: string
  /** Empty if the folder can't have subfolders. */
  delimiter: string
  /** Empty for a top-level folder. */
  parentPath: string
  /** The attributes as the server wrote them. */
  flags: ReadonlySet<string>
  /** The special use, only if the server reports it (RFC 6154). */
  specialUse?: string
  subscribed: boolean
  /** The user who shares the folder. Undefined for one's own folders. */
  owner?: string
  /** Undefined if the folder can't be opened. */
  status?: FolderStatus
}

export interface FolderStatus {
  messages: number
  unseen: number
  uidNext?: number
  uidValidity?: number
  /** A string, since it can exceed the precision of a `number`. */
  highestModseq?: string
}

export interface FolderSelection {
  uidValidity: number
  uidNext?: number
  exists: number
  /** Undefined if the server doesn't report any, which means that all flags can be stored. */
  permanentFlags?: ReadonlySet<string>
  highestModseq?: string
  readOnly: boolean
}

/** UIDs, or a range such as "7:90" or "1:*". */
export type Uids = readonly number[] | `${number}:${number | '*'}`

/** Which data of messages to read. The UID is always included. */
export interface FetchRequest {
  flags?: boolean
  internalDate?: boolean
  size?: boolean
  /** All header fields, or a list of names. */
  headers?: boolean | string[]
  bodyStructure?: boolean
  /** The whole message or a piece of it. */
  source?: boolean | Piece
  /** Gmail's conversation id (X-GM-THRID). */
  threadId?: boolean
  /** Gmail's labels (X-GM-LABELS). */
  labels?: boolean
  /** Sections such as "1.2" or "1.2.MIME", or pieces of them. */
  parts?: (Piece & { key: string })[]
}

export interface Piece {
  start?: number
  /** The default is the rest. */
  maxLength?: number
}

export interface FetchedMessage {
  uid: number
  /** The server's own id of the message, if there is one. At Gmail, it is the same in all folders. */
  serverId?: string
  /** Set if the server supports CONDSTORE. */
  modseq?: string
  flags?: ReadonlySet<string>
  internalDate?: Date
  size?: number
  headers?: Buffer
  bodyStructure?: BodyStructure
  source?: Buffer
  threadId?: string
  /** Without the one of the folder in which the message was read. */
  labels?: ReadonlySet<string>
  /** By section. Some may be missing if the server doesn't return them. */
  parts?: ReadonlyMap<string, Buffer>
}

export interface FlagChange {
  add?: string[]
  remove?: string[]
  /** Skips messages that were changed after this `modseq`, so of two simultaneous changes only one succeeds. */
  unchangedSince?: string
  /**
   * Also returns the messages for which the server doesn't confirm that this command has changed them. Some servers
   * compare first and write a moment later: they report success to both of two clients, but send the new flags only to
   * the first.
   */
  isFirst?: boolean
}

export interface Moved {
  /** Undefined if the server doesn't report it. */
  uidValidity?: number
  /** The new UID of each old one. */
  uids?: ReadonlyMap<number, number>
  /** Messages that somebody else had already removed. */
  gone: number[]
}

export interface NewMessage {
  source: Uint8Array
  flags: string[]
  receivedAt: Date
}

export interface Appended {
  /** Both are undefined if the server doesn't report them. */
  uid?: number
  uidValidity?: number
}
