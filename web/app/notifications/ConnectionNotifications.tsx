import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { NotificationsContext } from '../../ui/notifications-entry.ts'
import { everySession, isExpired, type SharedThing } from '../connection-state.ts'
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
  /** The page, which has the button that opens them. */
  children: ReactNode
}

/** Tells of the new mail, the reminders and the sharing updates of each mailbox, also while another is shown. */
export function ConnectionNotifications({ connections, children }: ConnectionNotificationsProps) {
  const state = useConnections(connections)
  const [open, setOpen] = useState(false)
  const { waiting, note } = useWaiting()
  const sessions = everySession(state)
  const alertsOf = useAlerts(connections)
  const all = sessions.map(alertsOf)
  const any = sessions.length > 0
  const sharingPending = waiting.size > 0
  const reminding = useReminding(all)
  const entry = useMemo(() => {
    if (!any) return null
    const showsReminders = (...calendar: [string, string]) => reminding.includes(JSON.stringify(calendar))
    return { open: () => setOpen(true), sharingPending, showsReminders }
  }, [any, sharingPending, reminding])
  const close = () => setOpen(false)
  const isShown = open && any
  if (open && !isShown) close()
  const page = {
    ...{ all, waiting },
    active: state.active ? alertsOf(state.active) : undefined,
    renew: (session: PublicSession) => connections.renew(session),
    async onShared(session: PublicSession, thing: SharedThing) {
      await connections.openShared(session, thing)
      close()
    },
    onReconnect({ state: { session } }: ConnectionAlerts) {
      close()
      connections.add('connections', session)
    },
  }
  return (
    <AlertsContext value={page}>
      <NotificationsContext value={entry}>
        {children}
        {all.map((alerts, index) => (
          <Watch
            key={connectionHealthKey(sessions[index]!)}
            alerts={alerts}
            session={sessions[index]!}
            expired={isExpired(state, sessions[index]!)}
            onSharing={note}
            onShared={(session) => connections.renew(session)}
          />
        ))}
        <DueReminders signedIn={all.filter((_, index) => !isExpired(state, sessions[index]!))} />
        {isShown && <NotificationDialog onClose={close} />}
      </NotificationsContext>
    </AlertsContext>
  )
}

/** One for each sign-in, however often its session is told anew. */
function useAlerts(connections: Connections): (session: PublicSession) => ConnectionAlerts {
  const [known] = useState(() => new Map<string, ConnectionAlerts>())
  return (session) => {
    const key = connectionHealthKey(session)
    const alerts =
      known.get(key) ?? new ConnectionAlerts(session, (from, notice) => connections.openNotice(from, notice))
    known.set(key, alerts)
    return alerts
  }
}

/** The calendar accounts whose reminders come as notifications, in one text that changes only with them. */
function useReminding(all: ConnectionAlerts[]): string {
  const follow = (tell: () => void) => {
    const ends = all.map((alerts) => alerts.subscribe(tell))
    return () => {
      for (const end of ends) end()
    }
  }
  return useSyncExternalStore(follow, () =>
    all
      .flatMap((alerts) => {
        const { connectionId, calendarAccounts } = alerts.state.session
        const shown = calendarAccounts.filter(({ id }) => alerts.showsReminders(id))
        return shown.map(({ id }) => JSON.stringify([connectionId, id]))
      })
      .join(),
  )
}

/** The connections that have sharing updates. */
function useWaiting() {
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(new Set())
  const note = useCallback(
    (session: PublicSession, isWaiting: boolean) =>
      setWaiting((now) => {
        const key = connectionHealthKey(session)
        if (now.has(key) === isWaiting) return now
        return new Set(isWaiting ? [...now, key] : [...now].filter((other) => other !== key))
      }),
    [],
  )
  return { waiting, note }
}

interface WatchProps {
  alerts: ConnectionAlerts
  session: PublicSession
  expired: boolean
  onSharing(session: PublicSession, isWaiting: boolean): void
  /** Somebody has shared something, which can lie in an account that this sign-in did not know before. */
  onShared(session: PublicSession): void
}

function Watch({ alerts, session, expired, onSharing, onShared }: WatchProps) {
  useEffect(() => alerts.set({ session, expired }), [alerts, session, expired])
  useEffect(() => alerts.start(), [alerts])

  const { scope, prefs, permission, shown } = useStore(alerts, (state) => state)
  const closed = usePushSubscription(session, { scope, prefs, permission, lapsed: expired, shown })
  const { available, busy, status, error } = closed
  useEffect(
    () => alerts.set({ closedAlerts: { available, busy, status, error } }),
    [alerts, available, busy, status, error],
  )

  const tell = useEffectEvent(() => onShared(session))
  const watch = useEffectEvent(() =>
    watchSharingUpdates(session, {
      onState: (isWaiting) => onSharing(session, isWaiting),
      onNews: () => tell(),
      onRefused: (accountId) => alerts.set({ untold: new Set(alerts.state.untold).add(accountId) }),
    }),
  )
  const accounts = session.sharingAccounts.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session is often told anew, mostly with the same accounts
  useEffect(() => (expired ? undefined : watch()), [accounts, expired])
  return null
}
