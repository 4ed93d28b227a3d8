import { isPending, type ReviewedRow } from '../../api/write-sequentially.ts'
import type { Store } from '../../lib/store.ts'
import { fileSizeText } from '../file-texts.ts'

/** Files that are chosen at a time. */
export const MOST_FILES = 100

/** A file on its way, or a folder that is made for others. */
export interface TransferRow<Action = unknown> extends ReviewedRow<Action> {
  id: string
  /** As it was chosen; what the user made of it is in the `TransferNames`. */
  name: string
  /** Null for a folder. */
  size: number | null
  /** On this device. Missing for an upload that was begun before, until it is chosen again. */
  file?: File
  phase?: 'checking' | 'uploading' | 'saving'
  /** Bytes that are there. */
  sent?: number
  /** The server keeps what has come, under the row's id: it can be gone on with later, also from another page. */
  kept?: boolean
  /** What else to know of it. */
  note?: string
  /** The name is given. */
  fixedName?: boolean
}

/** The names that were changed, by the ids of their rows: also while others are uploaded. */
export type TransferNames = Store<Record<string, string>>

/** Left out by the user. */
export function isSkipped(row: TransferRow): boolean {
  return isPending(row) && row.selected === false
}

export function transferState(row: TransferRow, running: boolean): string {
  const { status, phase, size, sent = 0, kept, error } = row
  if (status === 'done') return 'Saved and verified'
  if (isSkipped(row)) return 'Skipped'
  if (status === 'unconfirmed' && !running) return 'Needs confirmation'
  if (error) return 'Needs attention'
  if (status === 'blocked') return 'Original file needed'
  if (running && phase === 'checking') return 'Checking original file...'
  if (running && phase === 'saving') return 'Verifying and saving...'
  if (running && phase === 'uploading') return `${size ? Math.floor((sent * 100) / size) : 0}% uploaded`
  return kept ? 'Ready to resume' : 'Queued'
}

/** How large it is, and how much of that is there while it is not all. */
export function transferSize({ size, sent = 0 }: TransferRow): string {
  if (size === null) return 'Folder'
  const whole = fileSizeText(size)
  return sent > 0 && sent < size ? `${fileSizeText(sent)} of ${whole}` : whole
}
