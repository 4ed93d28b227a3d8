import { useEffect } from 'react'
import { useStore } from '../../lib/use-store.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

/**
 * Returns the state for the notification settings of a mailbox, which are shown both in the settings and in the
 * notifications dialog.
 */
export function useAlertSettings(alerts: ConnectionAlerts) {
  const state = useStore(alerts, (current) => current)
  useEffect(() => {
    alerts.set({ isSettingsOpen: true })
    return () => alerts.set({ isSettingsOpen: false })
  }, [alerts])
  const { session, scope, permission, expired, busy, closedAlerts } = state
  const { isOn } = alerts
  return {
    ...state,
    isOn,
    isDisabled: !scope || busy,
    isDenied: permission === 'denied',
    canTurnOn: scope !== '' && !busy && !expired,
    canTest: scope !== '' && !busy && permission === 'granted',
    canAlertWhenClosed: isOn && !closedAlerts.busy,
    calendars: session.calendarAlertsAvailable ? session.calendarAccounts : [],
    warning: alerts.hasNoAccounts ? 'Choose at least one account to receive alerts.' : '',
  }
}
