import type { ImportReceipt, ImportUpload } from '../../../shared/mail/mail-transfer.ts'
import { randomId } from '../../lib/random-id.ts'
import type { ImportMessageFile } from './message-files.ts'

/** The server keeps an upload for half an hour; a little less is safe. */
const UPLOAD_LIFETIME = 29 * 60_000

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

/** A message on its way into the account. Several rows can share one receipt: they hold the same bytes. */
export interface ImportRow {
  key: string
  file: ImportMessageFile
  state: RowState
  /** Bytes uploaded so far. */
  loaded: number
  error?: string
  upload?: ImportUpload & { since: number }
  receipt?: ImportReceipt
  /** The account has the message, or another row stands for it. */
  duplicate: boolean
  needsReview: boolean
}

export function importRow(file: ImportMessageFile, uploadBytes: number): ImportRow {
  const fits = isImportable(file, uploadBytes)
  const error = fits ? undefined : (file.issue ?? `Use a nonempty .eml file up to ${formatImportSize(uploadBytes)}.`)
  const state = fits ? 'selected' : 'error'
  return { key: randomId(), file, state, loaded: 0, error, duplicate: false, needsReview: false }
}

export function isImportable({ issue, name, size }: ImportMessageFile, uploadBytes: number): boolean {
  return !issue && /\.eml$/i.test(name) && size >= 1 && size <= uploadBytes
}

/** A review whose file the server no longer holds. */
export function needsUpload({ receipt, upload, needsReview }: ImportRow, now: number): boolean {
  return receipt?.phase === 'prepared' && (needsReview || !upload || now - upload.since > UPLOAD_LIFETIME)
}

/** All rows with what the server has told of an import; only the first that holds it has imported it. */
export function withReceipt(rows: readonly ImportRow[], receipt: ImportReceipt): ImportRow[] {
  const first = rows.findIndex((row) => row.receipt?.id === receipt.id)
  return rows.map((row, index) => {
    if (row.receipt?.id !== receipt.id) return row
    const { phase } = receipt
    const state = phase === 'prepared' ? 'ready' : phase === 'imported' && index !== first ? 'present' : phase
    return { ...row, receipt, state, error: undefined }
  })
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
