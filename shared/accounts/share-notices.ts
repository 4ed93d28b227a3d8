import type { ShareRights } from './sharing.ts'

/** A notification that somebody has granted, changed or removed the user's access to something. */
export interface ShareNotice {
  id: string
  created: string
  /** The name of the shared object. Empty if the mail server doesn't report it. */
  name: string
  /** "Mailbox", "Calendar", "AddressBook", "FileNode" or another type of the mail server. */
  objectType: string
  objectAccountId: string
  objectId: string
  /** Empty if the mail server doesn't report who it was. */
  changedBy: ShareChanger
  /** Null if the user had no access before. */
  oldRights: ShareRights | null
  newRights: ShareRights | null
  /** Changes with the content. A dismissal contains it, so that nobody dismisses something they haven't seen. */
  revision: string
}

export interface ShareChanger {
  name: string
  email: string | null
  principalId: string | null
}

export interface NamedShareNotice extends ShareNotice {
  /** The name of the owner's account, if the user can still open it. */
  accountName?: string
  displayName: string
  /** Where `displayName` comes from. "unavailable" means that it is only an id. */
  nameSource: 'notification' | 'current' | 'previous' | 'unavailable'
  /** The ids of notices about the contents. Mail servers send one for each file in a shared folder. */
  others: string[]
}

export interface ShareNoticePage {
  /** Newest first. */
  items: NamedShareNotice[]
  queryState: string
  nextPosition: number | null
  canDismiss: boolean
}

/** Removes a notice and its `others` on all devices. The access itself doesn't change. */
export type ShareNoticeDismissal = Pick<NamedShareNotice, 'id' | 'revision' | 'others'>

export interface DismissedShareNotice {
  id: string
  dismissed: true
  /** It had already been dismissed. */
  unchanged?: true
}

export const SHARED_OBJECT_LABELS: Record<string, string> = {
  Mailbox: 'Mail folder',
  Calendar: 'Calendar',
  CalendarEvent: 'Calendar event',
  AddressBook: 'Address book',
  FileNode: 'File or folder',
}
