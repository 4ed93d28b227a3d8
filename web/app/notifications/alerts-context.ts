import { createContext, useContext, useState } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import type { SharedItem } from '../connection-state.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

interface AlertsContextValue {
  /** One per connection. */
  all: ConnectionAlerts[]
  /** The alerts of the current mailbox. */
  active: ConnectionAlerts | undefined
  /** The keys of the connections that have sharing updates. */
  connectionsWithUpdates: ReadonlySet<string>
  /** Reloads the accounts that are shared with the user. */
  refreshAccounts(session: PublicSession): Promise<void>
  /** Opens a shared item and closes the notifications dialog. */
  openShared(session: PublicSession, item: SharedItem): Promise<void>
  /** Opens the sign-in form for an expired connection. */
  onReconnect(alerts: ConnectionAlerts): void
}

export const AlertsContext = createContext<AlertsContextValue | null>(null)

export function useAlertsContext(): AlertsContextValue {
  const page = useContext(AlertsContext)
  if (!page) throw new Error('Alerts missing')
  return page
}

/** Returns the alerts whose settings are shown: those of the current mailbox, until the user selects another one. */
export function useSelectedAlerts() {
  const { all, active } = useAlertsContext()
  const [selectedKey, setSelectedKey] = useState('')
  const alerts = all.find(({ state }) => connectionHealthKey(state.session) === selectedKey) ?? active ?? all[0]
  return { alerts, select: setSelectedKey }
}
