/*
 * Gives each merge phase the heading that `MergeProgress` shows; the compiler requires an entry
 * for each.
 */
import type { MergePhase } from '../../../shared/contacts/contact-merges.ts'

export const MERGE_PHASE_LABELS: Record<MergePhase, string> = {
  reviewed: 'Updates ready',
  pending: 'Status not confirmed',
  'updates-confirmed': 'Updates confirmed',
  removing: 'Removal paused',
  complete: 'Merge complete',
  blocked: 'Merge stopped',
  abandoned: 'Merge ended',
}
