import type { BodyStructure } from '../../mime/body-structure.ts'
import type { SearchNode } from './search-node.ts'

/**
 * What the bridge asks of an IMAP mailbox. Every failure is a `BridgeError`. Messages are named by UID everywhere, and
 * reading never marks one as read.
 */
export interface MailboxConnection {
  /** What the server can do, in upper case; empty before the first connection. */
  readonly capabilities: ReadonlySet<string>
  /** Whether it is known to tell the new places of messages that were moved together without saying whose is which. */
  readonly mixesPlaces: boolean
  /** The same mailbox for somebody who may leave: what is only read then ends, what is written is finished. */
  until: (signal: AbortSignal) => MailboxConnection
  /** The same mailbox for who reads in many folders: several at once, and without holding up anybody else. */
  aside: () => MailboxConnection
  /** Connects and signs in. */
  verify: () => Promise<void>
  /** All folders with their counters, as they stand now. */
  list: () => Promise<FolderList>
  select: (path: string) => Promise<FolderSelection>
  /** In ascending order. */
  search: (path: string, node: SearchNode) => Promise<number[]>
  /** The same, newest arrival first; only where `capabilities` has SORT. */
  sort: (path: string, node: SearchNode) => Promise<number[]>
  /** Those of the messages that exist. */
  fetch: (path: string, uids: Uids, request: FetchRequest) => Promise<FetchedMessage[]>
  /** Changes flags and gives the messages that were left alone, having changed since `unchangedSince`. */
  store: (path: string, uids: readonly number[], change: FlagChange) => Promise<number[]>
  /** Moves those that are still there. */
  move: (path: string, uids: readonly number[], destination: string) => Promise<Moved>
  /** Deletes these messages for good, and no others. */
  expunge: (path: string, uids: readonly number[]) => Promise<void>
  append: (path: string, message: NewMessage) => Promise<Appended>
  /** Gives the path that the folder has got. */
  createFolder: (path: string) => Promise<string>
  /** Makes a folder that other programs do not show, and then reads how messages of another one are marked. */
  claim: (name: string, path: string, uids: readonly number[]) => Promise<FetchedMessage[]>
  renameFolder: (path: string, newPath: string) => Promise<void>
  deleteFolder: (path: string) => Promise<void>
  /** In bytes; nothing where the server sets no limit. */
  quota: () => Promise<{ used: number; limit: number } | undefined>
  close: () => void
}

export interface FolderList {
  folders: FolderEntry[]
  /** What the paths of one's own folders begin with, where the server wants that. */
  prefix: string
}

export interface FolderEntry {
  path: string
  /** The last step of the path. */
  name: string
  /** Empty for a folder that can hold no others. */
  delimiter: string
  /** Empty at the top. */
  parentPath: string
  /** Attributes, as the server wrote them. */
  flags: ReadonlySet<string>
  /** The special use that the server states; never a guess. */
  specialUse?: string
  subscribed: boolean
  /** Absent for a folder that cannot be opened. */
  status?: FolderStatus
}

export interface FolderStatus {
  messages: number
  unseen: number
  uidNext?: number
  uidValidity?: number
  /** These numbers can be larger than any that a `number` holds. */
  highestModseq?: string
}

export interface FolderSelection {
  uidValidity: number
  uidNext?: number
  exists: number
  /** Absent when the server names none, which means that all can be stored. */
  permanentFlags?: ReadonlySet<string>
  highestModseq?: string
  readOnly: boolean
}

/** Numbers, or a range such as "7:90" or "1:*". */
export type Uids = readonly number[] | `${number}:${number | '*'}`

/** What to read of messages; all but the UID is left out unless asked for. */
export interface FetchRequest {
  flags?: boolean
  internalDate?: boolean
  size?: boolean
  /** All header fields, or those named. */
  headers?: boolean | string[]
  bodyStructure?: boolean
  /** The whole message, or a piece. */
  source?: boolean | Piece
  /** Gmail's number of the conversation. */
  threadId?: boolean
  /** Sections such as "1.2" or "1.2.MIME", whole or a piece. */
  parts?: (Piece & { key: string })[]
}

export interface Piece {
  start?: number
  /** Without it, all the rest. */
  maxLength?: number
}

export interface FetchedMessage {
  uid: number
  /** Given without being asked for, where the server has one. At Gmail it is the same in all folders of a message. */
  serverId?: string
  /** Given without being asked for, where the server counts changes. */
  modseq?: string
  flags?: ReadonlySet<string>
  internalDate?: Date
  size?: number
  headers?: Buffer
  bodyStructure?: BodyStructure
  source?: Buffer
  threadId?: string
  /** By section; without those that the server does not give. */
  parts?: ReadonlyMap<string, Buffer>
}

export interface FlagChange {
  add?: string[]
  remove?: string[]
  /** Leaves alone what has changed after this `modseq`: of two that try at once, one wins. */
  unchangedSince?: string
  /**
   * Gives also those of which the server does not say that this very command has changed them. Some compare first and
   * write a moment later: they tell two that they have set a flag, but only the first one what the flags are now.
   */
  isFirst?: boolean
}

export interface Moved {
  /** Absent where the server does not tell. */
  uidValidity?: number
  /** From the old UID to the new one. */
  uids?: ReadonlyMap<number, number>
  /** Those that somebody else had taken away before. */
  gone: number[]
}

export interface NewMessage {
  source: Uint8Array
  flags: string[]
  receivedAt: Date
}

export interface Appended {
  /** Both absent where the server does not tell. */
  uid?: number
  uidValidity?: number
}
