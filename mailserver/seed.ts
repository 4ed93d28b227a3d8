import type { FileRight } from '../shared/files/files.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import type { Origin } from './store/blobs.ts'
import type { CalendarRight, CalendarView } from './store/calendars.ts'
import type { Rights } from './store/sharing.ts'

/** The content with which an account of the development mail server starts. */
export interface SeedAccount {
  /** The address with which the user signs in. It is also the name of the account. */
  login: string
  password: string
  displayName: string
  /** The octets that the account may use. Without a limit, as in a new account, the server reports no quota. */
  quota?: number
  /** Folders in addition to those of every new account: Inbox, Deleted Items, Junk Mail, Drafts and Sent Items. */
  mailboxes?: SeedMailbox[]
  messages?: Iterable<SeedMessage>
  /** The first one is the address book that every account has. */
  addressBooks?: SeedAddressBook[]
  /** The first one is the calendar that every account has. */
  calendars?: SeedCalendar[]
  files?: Iterable<SeedFile>
}

export interface SeedFile {
  /** The path from the top level, with names separated by "/". Missing folders are created. */
  path: string
  /** Undefined for a folder. */
  content?: string | Origin
  type?: string
  modified?: Date
  /** The rights of other users, by address. */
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
  /** The rights of other users, by address. */
  shareWith?: Record<string, Rights<CalendarRight>>
}

interface SeedMailbox {
  /** The path from the top level, such as "Projects/Boat house". */
  path: string
  role?: string
}

export interface SeedMessage {
  /** The paths of the folders that contain it, such as "Inbox". */
  mailboxes: string[]
  keywords?: string[]
  receivedAt: Date
  /** The message as it was transferred, with CR LF at the end of each line. */
  readonly source: Buffer
  /** Set if `source` is created only when it is read. Must match the headers in it. */
  threading?: Threading
}

/** Messages with the same base subject and a common message id belong to one thread. */
export interface Threading {
  subject: string
  messageIds: string[]
}
