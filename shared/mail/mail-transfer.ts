/** What an export takes in: a whole account, or one folder without those inside it. */
export type ExportScope = { kind: 'account' } | { kind: 'folder'; mailboxId: string }

/** A prepared archive, which can be fetched for ten minutes. */
export interface ExportTicket {
  ticket: string
  name: string
  /** Files in the archive, and their size. */
  count: number
  bytes: number
}

/**
 * Where an import stands: reviewed; sent, with an open outcome; made; found in the account; refused.
 * The last three never change again.
 */
export type ImportPhase = 'prepared' | 'pending' | 'imported' | 'present' | 'rejected'

export function isSettled(phase?: ImportPhase): boolean {
  return phase === 'imported' || phase === 'present' || phase === 'rejected'
}

/** Where a message from a backup goes, and the marks that it had. */
export interface ImportOrganization {
  mailboxIds: string[]
  keywords: string[]
}

/** What the page sees of an import; it can be told for good what became of a message. */
export interface ImportReceipt {
  id: string
  revision: string
  phase: ImportPhase
  name: string
  size: number
  mailboxId: string
  seen: boolean
  /** Null lets the mail server choose. */
  receivedAt: string | null
  organization?: ImportOrganization
  /** In milliseconds. */
  createdAt: number
  updatedAt: number
  emailId?: string
  /** Why the mail server refused it: a type of its errors. */
  reason?: string
  /** The keywords that the mail server did not keep. */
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
  /** Most bytes of a message. */
  uploadBytes: number
  /** Those that messages can be added to; none while imports are disabled. */
  folders: ImportFolder[]
  /** The history, oldest first. */
  items: ImportReceipt[]
}

/** A message file that the mail server holds for half an hour, and what it reads there. */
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

/** What a backup says of a message, with the destinations that the user chose for its folders. */
export interface RestoredMessage extends ImportOrganization {
  sha256: string
  receivedAt: string
}

export type ImportReviewAction =
  | { uploadId: string; mailboxId: string; seen: boolean; useMessageDate: boolean }
  | { uploadId: string; restore: RestoredMessage }

export interface ImportRenewAction {
  id: string
  revision: string
  uploadId: string
}

export interface ImportReview {
  item: ImportReceipt
  /** The account holds a message with exactly these bytes. */
  duplicate: boolean
}

export interface ImportCandidatesAction {
  id: string
  revision: string
  position?: number
  query?: string
  /** From the first page, for every later one. */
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
  /** The message that the user picked. */
  emailId: string
}
