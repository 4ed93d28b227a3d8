import type { WorkspaceCommands } from '../../workspace/workspace-commands.ts'
import { isNoticeMailboxOpen, type PendingNotice } from '../connection-state.ts'
import type { Connections } from '../connections.ts'

/** Opens the item of a clicked notification. If another mailbox is shown, switches to the right one first. */
export function showNotice(connections: Connections, commands: Partial<WorkspaceCommands>): void {
  const state = connections.state
  const { notice } = state
  if (!notice) return
  if (!isNoticeMailboxOpen(state, notice)) {
    connections.openNoticeMailbox()
    return
  }
  const openItem = findCommand(notice, commands)
  if (!openItem) return
  openItem()
  connections.clearNotice()
}

/** Returns undefined while the section that can open the item isn't ready. */
function findCommand(
  { session, target }: PendingNotice,
  commands: Partial<WorkspaceCommands>,
): (() => void) | undefined {
  const { openMessage, openReminder, openFiles, openContacts, openCalendars } = commands
  if (!('kind' in target)) return openMessage && (() => openMessage(target.id))
  if (target.kind === 'calendar') {
    const { connectionId, connectionVersion } = session
    return openReminder && (() => openReminder({ ...target, connectionId, connectionVersion }))
  }
  const open = { FileNode: openFiles, AddressBook: openContacts, Calendar: openCalendars }[target.objectType]
  return open && (() => open(target.accountId))
}
