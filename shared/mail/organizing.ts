import type { ErrorReply } from '../accounts/session.ts'

interface MembershipChange {
  id: string
  /** The folders of the message, as the user has seen them. */
  expectedMailboxIds: string[]
}

/** Changes the folders of a message. */
export type MembershipAction = MembershipChange &
  (
    | { kind: 'move'; sourceId: string; targetId: string }
    | { kind: 'add' | 'remove'; targetId: string }
    /** `targetIds` replaces all folders. */
    | { kind: 'restore'; targetIds: string[] }
  )

/** Sets or clears a flag or a tag of a message. */
export interface KeywordAction {
  id: string
  keyword: string
  value: boolean
  /** Whether the keyword was set, as the user has seen it. */
  expectedValue: boolean
}

export interface MessageActionResult {
  id: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
  /** The message already had these values. */
  unchanged?: true
}

/** The result for one message, if several are changed at the same time. */
export type MessageActionOutcome = MessageActionResult | MessageActionRefusal

interface MessageActionRefusal extends ErrorReply {
  id: string
  status: number
}

interface ExpectedMailbox {
  id: string
  /** As the user has seen it, like `expectedParentId`. */
  expectedName: string
  expectedParentId: string | null
  /** Only for new folders, like `role`. */
  sortOrder?: undefined
  role?: undefined
}

export type MailboxAction =
  /** With the role "archive", an existing folder with that name may be used. */
  | { kind: 'create'; name: string; parentId: string | null; sortOrder?: number; role?: 'archive' }
  /** Renames or moves a folder. Always needs both the name and the parent. */
  | ({ kind: 'update'; name: string; parentId: string | null } & ExpectedMailbox)
  | ({ kind: 'delete' } & ExpectedMailbox)

export interface MailboxActionResult {
  id: string
  unchanged?: true
  /** Who can see the new folder, if it is hidden from others who may use the folder above it. */
  visibleTo?: 'owner' | 'creatorAndOwner'
}

/** How a tag is shown. On messages, a tag is a keyword. */
export interface TagDefinition {
  keyword: string
  name: string
  /** "#" and six lower-case hexadecimal digits. */
  color: string
  hidden?: true
  /** The keyword of the parent tag. */
  parent?: string
}

/** The tags of an account, stored on the mail server for all devices. Null if none are stored. */
export interface TagCatalogDocument {
  tags: TagDefinition[] | null
  revision: string
  unchanged?: true
}

export interface TagCatalogAction {
  revision: string
  tags: TagDefinition[] | null
}

/** The senders whose remote images are always loaded. */
export interface ImageTrustRules {
  senders: string[]
  /** These don't include their subdomains. */
  domains: string[]
}

/** The rules of an account, stored on the mail server for all devices. Null if none are stored. */
export interface ImageTrustDocument {
  rules: ImageTrustRules | null
  revision: string
  unchanged?: true
}

export interface ImageTrustAction {
  revision: string
  rules: ImageTrustRules | null
}
