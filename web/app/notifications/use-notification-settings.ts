import { useEffect } from 'react'
import { useStore } from '../../lib/use-store.ts'
import type { ConnectionNotifier } from './connection-notifier.ts'

/**
 * Returns the state for the notification settings of a mailbox, which are shown both in the settings and in the
 * notifications dialog.
 */
export function useNotificationSettings(notifier: ConnectionNotifier) {
  const state = useStore(notifier, (current) => current)
  useEffect(() => {
    notifier.set({ isSettingsOpen: true })
    return () => notifier.set({ isSettingsOpen: false })
  }, [notifier])
  const { session, scope, permission, expired, busy, closedAlerts } = state
  const { isOn } = notifier
  return {
    ...state,
    isOn,
    isDisabled: !scope || busy,
    isDenied: permission === 'denied',
    canTurnOn: scope !== '' && !busy && !expired,
    canTest: scope !== '' && !busy && permission === 'granted',
    canAlertWhenClosed: isOn && !closedAlerts.busy,
    calendars: session.calendarAlertsAvailable ? session.calendarAccounts : [],
    warning: notifier.hasNoAccounts ? 'Choose at least one account to receive alerts.' : '',
  }
}
