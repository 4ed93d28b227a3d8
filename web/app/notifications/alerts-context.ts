import { createContext, useContext, useState } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import type { SharedThing } from '../connection-state.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

interface AlertsOfPage {
  /** One for each sign-in. */
  all: ConnectionAlerts[]
  /** That of the shown mailbox. */
  active: ConnectionAlerts | undefined
  /** The connections that have sharing updates. */
  waiting: ReadonlySet<string>
  /** Has a sign-in look again for what others share with it. */
  renew(session: PublicSession): Promise<void>
  /** Shows the account in which something shared lies, and closes what the notifications are read in. */
  onShared(session: PublicSession, thing: SharedThing): Promise<void>
  /** Asks to sign in again. */
  onReconnect(alerts: ConnectionAlerts): void
}

export const AlertsContext = createContext<AlertsOfPage | null>(null)

export function useAlertsOfPage(): AlertsOfPage {
  const page = useContext(AlertsContext)
  if (!page) throw new Error('Alerts missing')
  return page
}

/** The sign-in whose choices are shown: that of the shown mailbox, until the user picks another. */
export function useChosenAlerts() {
  const { all, active } = useAlertsOfPage()
  const [chosen, setChosen] = useState('')
  const alerts = all.find(({ state }) => connectionHealthKey(state.session) === chosen) ?? active ?? all[0]
  return { alerts, choose: setChosen }
}
