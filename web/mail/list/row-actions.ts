/*
 * Builds the context menu of a message row from what the mail controller permits. `rowActions`
 * chooses between the actions for all checked messages and those for the row alone, then gives
 * them a common group. Both lists leave out what is not permitted instead of disabling it; the
 * disabled state is used while another action is running.
 */
import type { MailMessage } from '../../api/message.ts'
import type { ContextMenuAction } from '../../ui/context-menu.ts'
import { ROLE_MOVE_LABELS } from '../role-move-labels.ts'
import type { MailController, RoleMove } from '../store/record.ts'
import { threadHasUnread } from '../threads.ts'

/** Opens the dialog that moves or labels the checked messages. */
export type Organize = (mode: 'move' | 'label') => void

/**
 * The key order of the labels is also the order of the menu entries.
 */
const ROLES = Object.keys(ROLE_MOVE_LABELS) as RoleMove[]

/** What the context menu of a row offers: for the checked messages when it is one of several, else for itself. */
export function rowActions(mail: MailController, message: MailMessage, organize: Organize): ContextMenuAction[] {
  // An unchecked row gets its own actions even while others are checked, and so does a row that is
  // the only checked one.
  const several = mail.checkedRows.length > 1 && mail.checked.includes(message.id)
  const actions = several ? checkedActions(mail, organize) : ownActions(mail, message)
  // The spread comes last, so an action with a group of its own would keep it.
  return actions.map((action) => ({ group: 'other', ...action }))
}

function checkedActions(mail: MailController, organize: Organize): ContextMenuAction[] {
  // These functions are called without the controller, so they must not rely on `this`.
  const { bulkAction, canBulk, bulkReadKind, bulkStarKind } = mail
  // With three checked rows, an entry reads "Star messages (3)".
  const count = ` (${mail.checkedRows.length})`
  const kinds = [
    ...ROLES.map((role) => [role, ROLE_MOVE_LABELS[role]] as const),
    [bulkReadKind, `Mark as ${bulkReadKind}`] as const,
    [bulkStarKind, bulkStarKind === 'star' ? 'Star messages' : 'Remove stars'] as const,
  ]
  return [
    ...kinds
      .filter(([kind]) => canBulk(kind))
      .map(([kind, label]) => ({ label: label + count, run: () => void bulkAction(kind) })),
    ...(mail.canBulkOrganize
      ? [
          { label: `Move to folder${count}`, run: () => organize('move') },
          { label: `Labels${count}`, run: () => organize('label') },
        ]
      : []),
    ...(mail.checkedRows.some(mail.canTag)
      ? [{ label: `Tags${count}`, disabled: mail.actionBusy, run: mail.openBulkTags }]
      : []),
  ]
}

function ownActions(mail: MailController, message: MailMessage): ContextMenuAction[] {
  const { actionBusy: disabled, setFlag, moveToRole, canRoleMove, permittedFlag } = mail
  const { id, star } = message
  // Also the new value of the flag: an unread thread gets `$seen` set to true, a read one to
  // false. Stars work the other way round, with `!star` as the new value.
  const unread = threadHasUnread(message)
  return [
    ...ROLES.filter((role) => canRoleMove(role, message)).map((role) => ({
      label: ROLE_MOVE_LABELS[role],
      disabled,
      run: () => void moveToRole(role, id),
    })),
    ...(permittedFlag(message, '$seen')
      ? [
          {
            label: unread ? 'Mark as read' : 'Mark as unread',
            disabled,
            run: () => void setFlag('$seen', unread, id),
          },
        ]
      : []),
    ...(permittedFlag(message, '$flagged')
      ? [{ label: star ? 'Remove star' : 'Star message', disabled, run: () => void setFlag('$flagged', !star, id) }]
      : []),
    ...(mail.canTag(message) ? [{ label: 'Tags', disabled, run: () => mail.editTags(id) }] : []),
  ]
}
