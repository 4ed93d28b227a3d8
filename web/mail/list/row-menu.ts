/*
 * Puts together the context menu of a message row in a fixed order. Both branches fetch actions by
 * name, pick the two toggles that fit the current state, and pass the list to `menuOf`.
 */
import type { MailMessage } from '../../api/message.ts'
import type { ContextMenuAction } from '../../ui/context-menu.ts'
import type { HandOvers } from '../../workspace/hand-overs.ts'
import { eventFrom, menuOf, messageActions, type Organize, tickedActions } from '../actions.ts'
import type { MailController } from '../store/record.ts'
import { threadHasUnread } from '../threads.ts'

/** What the context menu of a row offers: for the ticked messages when it is one of several, else for itself. */
export function rowMenu(
  mail: MailController,
  message: MailMessage,
  organize: Organize,
  addEvent?: HandOvers['addEvent'],
): ContextMenuAction[] {
  // A single checked row, or an unchecked one next to checked rows, gets the menu for one message.
  if (mail.checkedRows.length > 1 && mail.checked.includes(message.id)) {
    const { archive, junk, inbox, drafts, trash, move, label, tag, ...flags } = tickedActions(mail, organize, 'menu')
    const toggles = [flags[mail.bulkReadKind], flags[mail.bulkStarKind]]
    return menuOf(mail, [archive, junk, inbox, drafts, trash, ...toggles, move, label, tag])
  }
  const { archive, junk, inbox, drafts, trash, tag, ...flags } = messageActions(mail, organize, message)
  // Only the change that makes a difference is offered: "read" for an unread thread, "unstar" for
  // a starred message.
  const toggles = [flags[threadHasUnread(message) ? 'read' : 'unread'], flags[message.star ? 'unstar' : 'star']]
  const menu = menuOf(mail, [archive, junk, inbox, drafts, trash, ...toggles, tag])
  // Added last, and only to the menu of a single message.
  return addEvent ? [...menu, eventFrom(message, addEvent)] : menu
}
