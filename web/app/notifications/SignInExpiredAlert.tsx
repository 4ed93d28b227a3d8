/*
 * Warns that a connection's sign-in has expired and offers to reconnect it; it follows the
 * notifier's state, so it appears and disappears without help from its parent.
 */
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import type { ConnectionNotifier } from './connection-notifier.ts'
import { useNotifiers } from './notifiers-context.ts'

export function SignInExpiredAlert({ notifier }: { notifier: ConnectionNotifier }) {
  const { onReconnect } = useNotifiers()
  if (!useStore(notifier, ({ expired }) => expired)) return null
  return (
    <Alert retryLabel="Reconnect mailbox" onRetry={() => onReconnect(notifier)}>
      This connection needs to sign in again. Its notifications are paused.
    </Alert>
  )
}
