import type { ShareRights } from './sharing.ts'

/** Tells that somebody gave the user access to something, or changed or withdrew it. */
export interface ShareNotice {
  id: string
  created: string
  /** What was shared, as the mail server tells; it may leave that out. */
  name: string
  /** "Mailbox", "Calendar", "AddressBook", "FileNode" or another type of the mail server. */
  objectType: string
  objectAccountId: string
  objectId: string
  /** Without a name and an address where the mail server does not tell who it was. */
  changedBy: ShareChanger
  /** Null when there were none. */
  oldRights: ShareRights | null
  newRights: ShareRights | null
  /** Binds a dismissal to what was shown. */
  revision: string
}

export interface ShareChanger {
  name: string
  email: string | null
  principalId: string | null
}

export interface NamedShareNotice extends ShareNotice {
  /** Whose it is, as long as the user can reach that account. */
  accountName?: string
  displayName: string
  /** Whether that is the name of then, of now, of shortly before, or only a reference. */
  nameSource: 'notification' | 'current' | 'previous' | 'unavailable'
  /** The notices of what lies below it, which came with it: a mail server tells of each file of a shared folder. */
  others: string[]
}

export interface ShareNoticePage {
  /** The newest first. */
  items: NamedShareNotice[]
  queryState: string
  nextPosition: number | null
  canDismiss: boolean
}

/** Removes the notice and its `others` on every device, never the access. */
export type ShareNoticeDismissal = Pick<NamedShareNotice, 'id' | 'revision' | 'others'>

export interface DismissedShareNotice {
  id: string
  dismissed: true
  /** It was gone before. */
  unchanged?: true
}

export const SHARED_OBJECT_LABELS: Record<string, string> = {
  Mailbox: 'Mail folder',
  Calendar: 'Calendar',
  CalendarEvent: 'Calendar event',
  AddressBook: 'Address book',
  FileNode: 'File or folder',
}
