import type { HandOvers } from '../../workspace/hand-overs.ts'
import { showsMailboxOf } from '../connection-state.ts'
import type { Connections } from '../connections.ts'

/** Shows what a clicked notification is about, or its mailbox first. */
export function showNotice(connections: Connections, { openMessage, openReminder }: Partial<HandOvers>): void {
  const state = connections.read()
  const { notice } = state
  if (!notice) return
  if (!showsMailboxOf(state, notice)) {
    connections.showMailboxOfNotice()
    return
  }
  const { session, target } = notice
  const { connectionId, connectionVersion } = session
  if (!('kind' in target)) openMessage?.(target.id)
  else openReminder?.({ ...target, connectionId, connectionVersion })
  if ('kind' in target ? openReminder : openMessage) connections.noticeOpened()
}
