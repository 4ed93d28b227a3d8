import type { ErrorReply } from '../accounts/session.ts'

interface MembershipChange {
  id: string
  /** The folders that held the message when the user acted. */
  expectedMailboxIds: string[]
}

/** A change of the folders and labels that hold a message. */
export type MembershipAction = MembershipChange &
  (
    | { kind: 'move'; sourceId: string; targetId: string }
    | { kind: 'add' | 'remove'; targetId: string }
    /** `targetIds` is the complete set afterwards. */
    | { kind: 'restore'; targetIds: string[] }
  )

/** Sets or clears a flag or a tag of a message. */
export interface KeywordAction {
  id: string
  keyword: string
  value: boolean
  /** Whether the keyword was set when the user acted. */
  expectedValue: boolean
}

export interface MessageActionResult {
  id: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
  /** Nothing had to be written. */
  unchanged?: true
}

/** What became of one message of a change to many. */
export type MessageActionOutcome = MessageActionResult | MessageActionRefusal

interface MessageActionRefusal extends ErrorReply {
  id: string
  status: number
}

interface ExpectedMailbox {
  id: string
  /** As the user was shown them. */
  expectedName: string
  expectedParentId: string | null
  /** Only a new folder is given its place and its role. */
  sortOrder?: undefined
  role?: undefined
}

export type MailboxAction =
  /** The archive may be a folder of that name which is there already. */
  | { kind: 'create'; name: string; parentId: string | null; sortOrder?: number; role?: 'archive' }
  /** Renames and moves: the complete new name and parent. */
  | ({ kind: 'update'; name: string; parentId: string | null } & ExpectedMailbox)
  | ({ kind: 'delete' } & ExpectedMailbox)

export interface MailboxActionResult {
  id: string
  unchanged?: true
}

/** How a tag is shown; the tag itself is the mail keyword. */
export interface TagDefinition {
  keyword: string
  name: string
  /** "#" and six lower-case hexadecimal digits. */
  color: string
  hidden?: true
  /** The keyword of the tag above it. */
  parent?: string
}

/** The tags of an account as the mail server keeps them for all devices; null when it keeps none. */
export interface TagCatalogDocument {
  tags: TagDefinition[] | null
  revision: string
  unchanged?: true
}

export interface TagCatalogAction {
  revision: string
  tags: TagDefinition[] | null
}

/** Whose remote images are shown without asking. */
export interface ImageTrustRules {
  senders: string[]
  /** Exact host names; a domain does not cover its subdomains. */
  domains: string[]
}

/** The rules as the mail server keeps them for all devices; null when it keeps none. */
export interface ImageTrustDocument {
  rules: ImageTrustRules | null
  revision: string
  unchanged?: true
}

export interface ImageTrustAction {
  revision: string
  rules: ImageTrustRules | null
}
