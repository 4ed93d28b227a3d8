/** What to export: a whole account, or one folder without its subfolders. */
export type ExportScope = { kind: 'account' } | { kind: 'folder'; mailboxId: string }

/** A prepared archive. It can be downloaded for ten minutes. */
export interface ExportTicket {
  ticket: string
  name: string
  /** The number of files in the archive, and their total size. */
  count: number
  bytes: number
}

/**
 * The state of an import. "pending" means that it has started, but its outcome is unknown. "present" means that the
 * message was found in the account. The last three never change again.
 */
export type ImportPhase = 'prepared' | 'pending' | 'imported' | 'present' | 'rejected'

export function isSettled(phase?: ImportPhase): boolean {
  return phase === 'imported' || phase === 'present' || phase === 'rejected'
}

/** The folders and keywords of a message from a backup. */
export interface ImportOrganization {
  mailboxIds: string[]
  keywords: string[]
}

/** An import as the page sees it. */
export interface ImportReceipt {
  id: string
  revision: string
  phase: ImportPhase
  name: string
  size: number
  mailboxId: string
  seen: boolean
  /** If null, the mail server chooses the date. */
  receivedAt: string | null
  organization?: ImportOrganization
  /** In milliseconds. */
  createdAt: number
  updatedAt: number
  emailId?: string
  /** The type of the mail server's error, if it has rejected the message. */
  reason?: string
  /** The keywords that the mail server has not saved. */
  lostKeywords?: string[]
}

export interface ImportFolder {
  id: string
  name: string
  role: string | null
  parentId: string | null
  maySetSeen: boolean
  maySetKeywords: boolean
}

export interface ImportOptions {
  enabled: boolean
  /** The largest message that can be uploaded, in bytes. */
  uploadBytes: number
  /** The folders to which messages can be added. Empty while imports are disabled. */
  folders: ImportFolder[]
  /** The history, oldest first. */
  items: ImportReceipt[]
}

/** An uploaded message file. The mail server keeps it for half an hour, and has read its headers. */
export interface ImportUpload {
  uploadId: string
  name: string
  size: number
  subject: string
  from: string
  to: string
  sentAt: string | null
  hasAttachment: boolean
}

/** A message in a backup, with the folders that the user has chosen for it. */
export interface RestoredMessage extends ImportOrganization {
  sha256: string
  receivedAt: string
}

export type ImportReviewAction =
  | {
      uploadId: string
      mailboxId: string
      seen: boolean
      useMessageDate: boolean
      /** For a message without a Date header. */
      fallbackDate?: string
    }
  | { uploadId: string; restore: RestoredMessage }

export interface ImportRenewAction {
  id: string
  revision: string
  uploadId: string
}

export interface ImportReview {
  item: ImportReceipt
  /** The account already contains exactly the same message. */
  duplicate: boolean
}

export interface ImportCandidatesAction {
  id: string
  revision: string
  position?: number
  query?: string
  /** From the response with the first page. Needed for all later pages. */
  queryState?: string
}

export interface ImportCandidate {
  id: string
  subject: string
  from: string
  receivedAt: string | null
  folders: string[]
}

export interface ImportCandidates {
  total: number
  queryState: string
  nextPosition: number | null
  items: ImportCandidate[]
}

export interface ImportResolveAction {
  id: string
  revision: string
  /** The message that the user has recognized as the imported one. */
  emailId: string
}
