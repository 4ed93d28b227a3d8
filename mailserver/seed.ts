import type { FileRight } from '../shared/files/files.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import type { Origin } from './store/blobs.ts'
import type { CalendarRight, CalendarView } from './store/calendars.ts'
import type { Rights } from './store/sharing.ts'

/** What an account of the development mail server holds when it starts. */
export interface SeedAccount {
  /** The address that signs in; it is the account's name too. */
  login: string
  password: string
  displayName: string
  /** Octets that the account may hold. A new account has no such limit, and then the server tells of none. */
  quota?: number
  /** Folders beside the five that every new account has (Inbox, Deleted Items, Junk Mail, Drafts, Sent Items). */
  mailboxes?: SeedMailbox[]
  messages?: Iterable<SeedMessage>
  /** The first is the one that every account has. */
  addressBooks?: SeedAddressBook[]
  /** The first is the one that every account has. */
  calendars?: SeedCalendar[]
  files?: Iterable<SeedFile>
}

export interface SeedFile {
  /** Names from the top, joined by "/"; folders on the way are made. */
  path: string
  /** Absent for a folder. */
  content?: string | Origin
  type?: string
  modified?: Date
  /** By address. */
  shareWith?: Record<string, Rights<FileRight>>
}

export interface SeedAddressBook {
  name?: string
  /** JSContact cards. */
  cards: Iterable<JsonObject>
}

export interface SeedCalendar extends Partial<CalendarView> {
  /** JSCalendar events and tasks. */
  events: Iterable<JsonObject>
  /** By address. */
  shareWith?: Record<string, Rights<CalendarRight>>
}

interface SeedMailbox {
  /** Names from the top, joined by "/": "Projects/Boat house". */
  path: string
  role?: string
}

export interface SeedMessage {
  /** Paths of the folders that hold it, "Inbox" among them. */
  mailboxes: string[]
  keywords?: string[]
  receivedAt: Date
  /** The message as it came over the wire, lines ending in CR LF. */
  readonly source: Buffer
  /** Given where `source` is made only when it is read: what its headers will say. */
  threading?: Threading
}

/** What joins messages to a thread: the same base subject, and a message id that both name. */
export interface Threading {
  subject: string
  messageIds: string[]
}
