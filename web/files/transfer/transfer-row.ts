import { isPending, type ReviewedRow } from '../../api/write-in-turn.ts'
import type { Store } from '../../lib/store.ts'

/** A file on its way. */
export interface TransferRow<Action = unknown> extends ReviewedRow<Action> {
  id: string
  /** As it was chosen; what the user made of it is in the `TransferNames`. */
  name: string
  size: number
  phase?: 'checking' | 'uploading' | 'saving'
  /** Bytes that are there. */
  sent?: number
}

/** The names that were changed, by the ids of their rows: also while others are uploaded. */
export type TransferNames = Store<Record<string, string>>

/** Left out by the user. */
export function isSkipped(row: TransferRow): boolean {
  return isPending(row) && row.selected === false
}

export function transferState(row: TransferRow, running: boolean): string {
  const { status, phase, size, sent = 0, error } = row
  if (status === 'done') return 'Saved and verified'
  if (isSkipped(row)) return 'Skipped'
  if (status === 'open' && !running) return 'Needs confirmation'
  if (error) return 'Needs attention'
  if (running && phase === 'checking') return 'Checking original file...'
  if (running && phase === 'saving') return 'Verifying and saving...'
  if (running && phase === 'uploading') return `${size ? Math.floor((sent * 100) / size) : 0}% uploaded`
  return 'Queued'
}
