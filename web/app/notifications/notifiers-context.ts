import { createContext, useContext, useState } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import type { SharedItem } from '../connection-state.ts'
import type { ConnectionNotifier } from './connection-notifier.ts'

interface Notifiers {
  /** One per connection. */
  all: ConnectionNotifier[]
  /** The notifier of the current mailbox. */
  active: ConnectionNotifier | undefined
  /** The keys of the connections that have sharing updates. */
  connectionsWithUpdates: ReadonlySet<string>
  /** Reloads the accounts that are shared with the user. */
  refreshAccounts(session: PublicSession): Promise<void>
  /** Opens a shared item and closes the notifications dialog. */
  openShared(session: PublicSession, item: SharedItem): Promise<void>
  /** Opens the sign-in form for an expired connection. */
  onReconnect(notifier: ConnectionNotifier): void
}

export const NotifiersContext = createContext<Notifiers | null>(null)

export function useNotifiers(): Notifiers {
  const page = useContext(NotifiersContext)
  if (!page) throw new Error('Notifiers missing')
  return page
}

/** Returns the notifier whose settings are shown: that of the current mailbox, until the user selects another one. */
export function useSelectedNotifier() {
  const { all, active } = useNotifiers()
  const [selectedKey, setSelectedKey] = useState('')
  const notifier = all.find(({ state }) => connectionHealthKey(state.session) === selectedKey) ?? active ?? all[0]
  return { notifier, select: setSelectedKey }
}
