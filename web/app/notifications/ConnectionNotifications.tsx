import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { NotificationsContext } from '../../ui/notifications-entry.ts'
import { allSessions, isExpired, type SharedItem } from '../connection-state.ts'
import { type Connections, useConnections } from '../connections.ts'
import { AlertsContext } from './alerts-context.ts'
import { ConnectionAlerts } from './connection-alerts.ts'
import { DueReminders } from './DueReminders.tsx'
import { usePushSubscription } from './push/push-subscription.ts'
import { watchSharingUpdates } from './sharing/sharing-updates.ts'

const NotificationDialog = lazyComponent(
  () => import('./NotificationDialog.tsx').then((part) => part.NotificationDialog),
  'Opening notifications...',
)

interface ConnectionNotificationsProps {
  connections: Connections
  /** The page, which contains the button that opens the notifications. */
  children: ReactNode
}

/**
 * Shows notifications for new mail, reminders and sharing updates of all signed-in mailboxes, including those that
 * aren't open.
 */
export function ConnectionNotifications({ connections, children }: ConnectionNotificationsProps) {
  const state = useConnections(connections)
  const [open, setOpen] = useState(false)
  const { connectionsWithUpdates, setHasUpdates } = useSharingUpdates()
  const sessions = allSessions(state)
  const alertsOf = useConnectionAlerts(connections)
  const all = sessions.map(alertsOf)
  const hasSessions = sessions.length > 0
  const sharingPending = connectionsWithUpdates.size > 0
  const calendarsWithReminders = useCalendarsWithReminders(all)
  const entry = useMemo(() => {
    if (!hasSessions) return null
    const showsReminders = (...calendar: [string, string]) => calendarsWithReminders.includes(JSON.stringify(calendar))
    return { open: () => setOpen(true), sharingPending, showsReminders }
  }, [hasSessions, sharingPending, calendarsWithReminders])
  const close = () => setOpen(false)
  const isShown = open && hasSessions
  if (open && !isShown) close()
  const context = {
    ...{ all, connectionsWithUpdates },
    active: state.active ? alertsOf(state.active) : undefined,
    refreshAccounts: (session: PublicSession) => connections.refreshAccounts(session),
    async openShared(session: PublicSession, item: SharedItem) {
      await connections.openShared(session, item)
      close()
    },
    onReconnect({ state: { session } }: ConnectionAlerts) {
      close()
      connections.add('connections', session)
    },
  }
  return (
    <AlertsContext value={context}>
      <NotificationsContext value={entry}>
        {children}
        {all.map((alerts, index) => (
          <ConnectionWatcher
            key={connectionHealthKey(sessions[index]!)}
            alerts={alerts}
            session={sessions[index]!}
            expired={isExpired(state, sessions[index]!)}
            onUpdatesChange={setHasUpdates}
            onShared={(session) => connections.refreshAccounts(session)}
          />
        ))}
        <DueReminders signedIn={all.filter((_, index) => !isExpired(state, sessions[index]!))} />
        {isShown && <NotificationDialog onClose={close} />}
      </NotificationsContext>
    </AlertsContext>
  )
}

/** Returns the same instance for each connection, even when its session object is replaced. */
function useConnectionAlerts(connections: Connections): (session: PublicSession) => ConnectionAlerts {
  const [alertsByKey] = useState(() => new Map<string, ConnectionAlerts>())
  return (session) => {
    const key = connectionHealthKey(session)
    const alerts =
      alertsByKey.get(key) ?? new ConnectionAlerts(session, (from, notice) => connections.openNotice(from, notice))
    alertsByKey.set(key, alerts)
    return alerts
  }
}

/**
 * Returns the calendar accounts whose reminders are shown as notifications. Joined into a string, so that the value
 * changes only with its content.
 */
function useCalendarsWithReminders(allAlerts: ConnectionAlerts[]): string {
  const subscribe = (listener: () => void) => {
    const unsubscribers = allAlerts.map((alerts) => alerts.subscribe(listener))
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }
  return useSyncExternalStore(subscribe, () =>
    allAlerts
      .flatMap((alerts) => {
        const { connectionId, calendarAccounts } = alerts.state.session
        const visibleAccounts = calendarAccounts.filter(({ id }) => alerts.showsReminders(id))
        return visibleAccounts.map(({ id }) => JSON.stringify([connectionId, id]))
      })
      .join(),
  )
}

/** Tracks which connections have sharing updates. */
function useSharingUpdates() {
  const [connectionsWithUpdates, setConnectionsWithUpdates] = useState<ReadonlySet<string>>(new Set())
  const setHasUpdates = useCallback(
    (session: PublicSession, hasUpdates: boolean) =>
      setConnectionsWithUpdates((current) => {
        const key = connectionHealthKey(session)
        if (current.has(key) === hasUpdates) return current
        return new Set(hasUpdates ? [...current, key] : [...current].filter((other) => other !== key))
      }),
    [],
  )
  return { connectionsWithUpdates, setHasUpdates }
}

interface ConnectionWatcherProps {
  alerts: ConnectionAlerts
  session: PublicSession
  expired: boolean
  onUpdatesChange(session: PublicSession, hasUpdates: boolean): void
  /** Called when something was shared with the user. It may be in a new account. */
  onShared(session: PublicSession): void
}

function ConnectionWatcher({ alerts, session, expired, onUpdatesChange, onShared }: ConnectionWatcherProps) {
  useEffect(() => alerts.set({ session, expired }), [alerts, session, expired])
  useEffect(() => alerts.start(), [alerts])

  const { scope, prefs, permission, isSettingsOpen } = useStore(alerts, (state) => state)
  const closedAlerts = usePushSubscription(session, { scope, prefs, permission, expired, isSettingsOpen })
  const { available, busy, status, error } = closedAlerts
  useEffect(
    () => alerts.set({ closedAlerts: { available, busy, status, error } }),
    [alerts, available, busy, status, error],
  )

  const onNewShare = useEffectEvent(() => onShared(session))
  const startWatching = useEffectEvent(() =>
    watchSharingUpdates(session, {
      onState: (hasUpdates) => onUpdatesChange(session, hasUpdates),
      onNewUpdate: () => onNewShare(),
      onUnavailable: (accountId) =>
        alerts.set({ accountsWithoutUpdates: new Set(alerts.state.accountsWithoutUpdates).add(accountId) }),
    }),
  )
  const accounts = session.sharingAccounts.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session object is replaced often, usually with the same accounts
  useEffect(() => (expired ? undefined : startWatching()), [accounts, expired])
  return null
}
