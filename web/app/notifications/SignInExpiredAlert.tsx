import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { useAlertsContext } from './alerts-context.ts'
import type { ConnectionAlerts } from './connection-alerts.ts'

export function SignInExpiredAlert({ alerts }: { alerts: ConnectionAlerts }) {
  const { onReconnect } = useAlertsContext()
  if (!useStore(alerts, ({ expired }) => expired)) return null
  return (
    <Alert retryLabel="Reconnect mailbox" onRetry={() => onReconnect(alerts)}>
      This connection needs to sign in again. Its notifications are paused.
    </Alert>
  )
}
