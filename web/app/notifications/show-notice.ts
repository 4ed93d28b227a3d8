import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { finishPendingWork } from '../../lib/unsaved-work.ts'
import type { WorkspaceCommands } from '../../workspace/workspace-commands.ts'
import {
  allSessions,
  isExpired,
  isNoticeMailboxOpen,
  type PendingNotice,
  type SharedItem,
} from '../connection-state.ts'
import type { Connections } from '../connections.ts'

/** Opens the item of a clicked notification. If another mailbox is shown, switches to the right one first. */
export function showNotice(connections: Connections, commands: Partial<WorkspaceCommands>): void {
  const state = connections.state
  const { notice } = state
  if (!notice) return
  if (!isNoticeMailboxOpen(state, notice)) {
    openNoticeMailbox(connections)
    return
  }
  const openItem = findCommand(notice, commands)
  if (!openItem) return
  openItem()
  clearNotice(connections)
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

/**
 * Handles a clicked notification. If a workspace is open or suspended, that workspace opens the item once there is no
 * unsaved work.
 */
export function openNotice(connections: Connections, session: PublicSession, target: PendingNotice['target']): void {
  connections.set({ notice: { session, target } })
  const { active, suspended } = connections.state
  if (!active && !suspended) openNoticeMailbox(connections)
}

/** Opens a shared item. The accounts are reloaded first, because the item may be in a new one. */
export async function openShared(connections: Connections, session: PublicSession, item: SharedItem): Promise<void> {
  await connections.refreshAccounts(session)
  const updated = currentSession(connections, session)
  if (!updated || !sharedAccounts(updated, item).some(({ id }) => id === item.accountId))
    throw new Error('This item was not found. It may no longer be shared with you.')
  openNotice(connections, updated, item)
}

async function openNoticeMailbox(connections: Connections): Promise<void> {
  const { notice } = connections.state
  if (!notice || connections.state.busy || !(await finishPendingWork())) return
  const session = currentSession(connections, notice.session)
  if (!session || isExpired(connections.state, session)) return clearNotice(connections)
  connections.set({ allInboxes: false, dialogOpen: false })
  const { target } = notice
  // Calendar reminders aren't tied to the selected mail account.
  connections.activateSession(session, 'kind' in target ? undefined : target.accountId)
}

/** Returns the session with its current accounts, or undefined after signing out. */
function currentSession({ state }: Connections, session: PublicSession): PublicSession | undefined {
  const key = connectionHealthKey(session)
  return allSessions(state).find((one) => connectionHealthKey(one) === key)
}

function clearNotice(connections: Connections): void {
  connections.set({ notice: null })
}

function sharedAccounts(session: PublicSession, { objectType }: SharedItem): { id: string }[] {
  if (objectType === 'FileNode') return session.fileAccounts
  return objectType === 'Calendar' ? session.calendarAccounts : session.contactAccounts
}
