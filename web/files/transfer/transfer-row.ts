import { isPending, type ReviewedRow } from '../../api/write-sequentially.ts'
import type { Store } from '../../lib/store.ts'
import { fileSizeText } from '../file-texts.ts'

/** The number of files that can be chosen at once. */
export const MAX_FILES = 100

/** A file that is being uploaded, or a folder that is being created. */
export interface TransferRow<Action = unknown> extends ReviewedRow<Action> {
  id: string
  /** The original name. If the user has changed it, the new one is in the `TransferNames`. */
  name: string
  /** Null for a folder. */
  size: number | null
  /** The file on this device. Undefined for an interrupted upload until the user chooses the file again. */
  file?: File
  phase?: 'checking' | 'uploading' | 'saving'
  /** The number of bytes that were uploaded. */
  sent?: number
  /**
   * Whether the server stores the uploaded part, under the row's id. Then the upload can be resumed later, even after
   * the page was closed.
   */
  isStored?: boolean
  /** Additional information for the user. */
  note?: string
  /** The name can't be changed. */
  fixedName?: boolean
}

/** The changed names, by row id. Kept separately, since users can also change names during the upload. */
export type TransferNames = Store<Record<string, string>>

/** Whether the user has skipped the row. */
export function isSkipped(row: TransferRow): boolean {
  return isPending(row) && row.selected === false
}

export function transferStatus(row: TransferRow, running: boolean): string {
  const { status, phase, size, sent = 0, isStored, error } = row
  if (status === 'done') return 'Saved and verified'
  if (isSkipped(row)) return 'Skipped'
  if (status === 'unconfirmed' && !running) return 'Needs confirmation'
  if (error) return 'Needs attention'
  if (status === 'blocked') return 'Original file needed'
  if (running && phase === 'checking') return 'Checking original file...'
  if (running && phase === 'saving') return 'Verifying and saving...'
  if (running && phase === 'uploading') return `${size ? Math.floor((sent * 100) / size) : 0}% uploaded`
  return isStored ? 'Ready to resume' : 'Queued'
}

/** Returns the size, and the uploaded part while it is incomplete. */
export function transferSize({ size, sent = 0 }: TransferRow): string {
  if (size === null) return 'Folder'
  const total = fileSizeText(size)
  return sent > 0 && sent < size ? `${fileSizeText(sent)} of ${total}` : total
}
