import type { MailMessage } from '../../api/message.ts'
import type { ContextMenuAction } from '../../ui/context-menu.ts'
import type { WorkspaceCommands } from '../../workspace/workspace-commands.ts'
import { checkedActions, eventFrom, messageActions, messageMenuItems, type Organize } from '../actions.ts'
import type { MailController } from '../store/mail-controller.ts'
import { threadHasUnread } from '../threads.ts'

/**
 * The context menu of a row in the message list. If it is one of several checked rows, the menu applies to all of them.
 * `readerContextMenu` is the one of the open message.
 */
export function messageContextMenu(
  mail: MailController,
  message: MailMessage,
  organize: Organize,
  addEvent?: WorkspaceCommands['addEvent'],
): ContextMenuAction[] {
  if (mail.checkedRows.length > 1 && mail.checked.includes(message.id)) {
    const { archive, junk, inbox, drafts, trash, move, label, tag, ...flags } = checkedActions(mail, organize, 'menu')
    const toggles = [flags[mail.bulkReadKind], flags[mail.bulkStarKind]]
    return messageMenuItems(mail, [archive, junk, inbox, drafts, trash, ...toggles, move, label, tag])
  }
  const { archive, junk, inbox, drafts, trash, tag, ...flags } = messageActions(mail, organize, message)
  const toggles = [flags[threadHasUnread(message) ? 'read' : 'unread'], flags[message.star ? 'unstar' : 'star']]
  const menu = messageMenuItems(mail, [archive, junk, inbox, drafts, trash, ...toggles, tag])
  return addEvent ? [...menu, eventFrom(message, addEvent)] : menu
}
