import type { ImportReceipt, ImportUpload } from '../../../shared/mail/mail-transfer.ts'
import { randomId } from '../../lib/random-id.ts'
import type { ImportMessageFile } from './message-files.ts'

/** In milliseconds. The server keeps uploads for half an hour; this leaves a minute of margin. */
const UPLOAD_LIFETIME_MS = 29 * 60_000

const STATE_LABELS = {
  prepared: 'Ready for review',
  pending: 'Result unconfirmed',
  imported: 'Imported',
  present: 'Already present',
  rejected: 'Not imported',
  selected: 'Selected',
  extracting: 'Unpacking message',
  uploading: 'Uploading',
  reviewing: 'Checking message and duplicates',
  ready: 'Ready to import',
  expired: 'Review expired',
  importing: 'Importing',
  error: 'Needs attention',
}
export type RowState = keyof typeof STATE_LABELS

const FLAG_LABELS: Record<string, string> = {
  $seen: 'Read',
  $flagged: 'Starred',
  $answered: 'Replied',
  $forwarded: 'Forwarded',
  $draft: 'Draft',
  $junk: 'Junk',
  $notjunk: 'Not junk',
  $hasattachment: 'Has attachments',
  $hasnoattachment: 'No attachments',
}

/** A message to be imported. Several rows share one receipt if their messages are identical. */
export interface ImportRow {
  key: string
  file: ImportMessageFile
  state: RowState
  /** Bytes uploaded so far. */
  loaded: number
  error?: string
  upload?: ImportUpload & { uploadedAt: number }
  receipt?: ImportReceipt
  /** The account already has the message, or another row contains the same one. */
  duplicate: boolean
  needsReview: boolean
}

export function importRow(file: ImportMessageFile, uploadBytes: number): ImportRow {
  const isValid = isImportable(file, uploadBytes)
  const error = isValid ? undefined : (file.issue ?? `Use a nonempty .eml file up to ${formatImportSize(uploadBytes)}.`)
  const state = isValid ? 'selected' : 'error'
  return { key: randomId(), file, state, loaded: 0, error, duplicate: false, needsReview: false }
}

export function isImportable({ issue, name, size }: ImportMessageFile, uploadBytes: number): boolean {
  return !issue && /\.eml$/i.test(name) && size >= 1 && size <= uploadBytes
}

/** Whether a reviewed file has to be uploaded again, because the server no longer has it. */
export function needsUpload({ receipt, upload, needsReview }: ImportRow, now: number): boolean {
  return receipt?.phase === 'prepared' && (needsReview || !upload || now - upload.uploadedAt > UPLOAD_LIFETIME_MS)
}

/** Updates all rows that have this receipt. Only the first of them counts as imported; the others are duplicates. */
export function withReceipt(rows: readonly ImportRow[], receipt: ImportReceipt): ImportRow[] {
  const firstIndex = rows.findIndex((row) => row.receipt?.id === receipt.id)
  return rows.map((row, index) => {
    if (row.receipt?.id !== receipt.id) return row
    const { phase, reason } = receipt
    // Without the receipt, the user can try again, such as after making room.
    if (phase === 'rejected') return { ...row, receipt: undefined, state: phase, error: rejectionMessage(reason) }
    const state = phase === 'prepared' ? 'ready' : phase === 'imported' && index !== firstIndex ? 'present' : phase
    return { ...row, receipt, state, error: undefined }
  })
}

function rejectionMessage(reason?: string): string {
  return reason === 'overQuota'
    ? 'The mailbox is full, or it does not accept messages of this size. Make room, then import this message again.'
    : `The server declined this import (${reason}). Review the file and destination again.`
}

export function stateLabel({ state, duplicate }: { state: RowState; duplicate?: boolean }): string {
  return state === 'ready' && duplicate ? 'Duplicate, will skip' : STATE_LABELS[state]
}

export function flagLabels(keywords: readonly string[]): string {
  return keywords.map((keyword) => FLAG_LABELS[keyword] ?? keyword).join(', ') || 'Unread, no flags'
}

export function formatImportSize(bytes: number): string {
  return bytes < 1_048_576 ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / 1_048_576).toFixed(1)} MB`
}
