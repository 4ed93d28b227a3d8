import type { WorkspaceCommands } from '../../workspace/workspace-commands.ts'
import { type PendingNotice, showsMailboxOf } from '../connection-state.ts'
import type { Connections } from '../connections.ts'

/** Shows what a clicked notification is about, or its mailbox first. */
export function showNotice(connections: Connections, offered: Partial<WorkspaceCommands>): void {
  const state = connections.state
  const { notice } = state
  if (!notice) return
  if (!showsMailboxOf(state, notice)) {
    connections.showMailboxOfNotice()
    return
  }
  const show = wayTo(notice, offered)
  if (!show) return
  show()
  connections.noticeOpened()
}

/** Nothing while nobody offers to show it. */
function wayTo({ session, target }: PendingNotice, offered: Partial<WorkspaceCommands>): (() => void) | undefined {
  const { openMessage, openReminder, openFiles, openContacts, openCalendars } = offered
  if (!('kind' in target)) return openMessage && (() => openMessage(target.id))
  if (target.kind === 'calendar') {
    const { connectionId, connectionVersion } = session
    return openReminder && (() => openReminder({ ...target, connectionId, connectionVersion }))
  }
  const open = { FileNode: openFiles, AddressBook: openContacts, Calendar: openCalendars }[target.objectType]
  return open && (() => open(target.accountId))
}
