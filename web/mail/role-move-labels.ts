import type { RoleMove } from './store/record.ts'

/** What moving a message to each of these folders is called. */
export const ROLE_MOVE_LABELS: Record<RoleMove, string> = {
  archive: 'Archive',
  junk: 'Mark as junk',
  inbox: 'Not junk',
  trash: 'Move to Trash',
}
