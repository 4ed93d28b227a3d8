/*
 * Subscribes a component to the alerts store of one mailbox, keeps that store marked as shown
 * while the component is mounted, and derives from its state which controls can be used.
 */
import { useEffect } from 'react'
import { useStore } from '../../lib/use-store.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

/** What the settings of a mailbox show, whichever form they have. */
export function useAlertChoices(alerts: ConnectionAlerts) {
  const state = useStore(alerts, (now) => now)
  // The cleanup also runs when another store is passed in, so the previous one doesn't stay marked
  // as shown.
  useEffect(() => {
    alerts.set({ shown: true })
    return () => alerts.set({ shown: false })
  }, [alerts])
  const { session, scope, permission, expired, busy, closedAlerts } = state
  const { isOn } = alerts
  return {
    ...state,
    isOn,
    isFixed: !scope || busy,
    isDenied: permission === 'denied',
    mayTurnOn: scope !== '' && !busy && !expired,
    mayTest: scope !== '' && !busy && permission === 'granted',
    mayAlertClosed: isOn && !closedAlerts.busy,
    calendars: session.calendarAlertsAvailable ? session.calendarAccounts : [],
    problem: alerts.isWithoutAccount ? 'Choose at least one account to receive alerts.' : '',
  }
}
