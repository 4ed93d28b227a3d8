/*
 * Keeps a notifier for each session and connects it to the page. The sessions come from the
 * connection state, and each is matched with a notifier that outlives replaced session objects. A
 * `ConnectionWatcher` without output then passes the session and its expiry into the notifier,
 * runs the push subscription and watches for sharing updates. What the watchers find comes back
 * through callbacks or the notifier's store, and reaches the page and the dialog through two
 * contexts.
 */
import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { NotificationsContext } from '../../ui/notifications-entry.ts'
import { allSessions, isExpired, type SharedItem } from '../connection-state.ts'
import { type Connections, useConnections } from '../connections.ts'
import { ConnectionNotifier } from './connection-notifier.ts'
import { DueReminders } from './DueReminders.tsx'
import { NotifiersContext } from './notifiers-context.ts'
import { usePushSubscription } from './push/push-subscription.ts'
import { watchSharingUpdates } from './sharing/sharing-updates.ts'
import { openNotice, openShared } from './show-notice.ts'

const NotificationDialog = lazyComponent(
  () => import('./NotificationDialog.tsx').then((module) => module.NotificationDialog),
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
  const notifierOf = useNotifierOf(connections)
  // Has the same order as `sessions`, so an index into one is valid for the other. The code below
  // relies on this, so filter or sort both or neither.
  const all = sessions.map(notifierOf)
  const hasSessions = sessions.length > 0
  const sharingPending = connectionsWithUpdates.size > 0
  const calendarsWithReminders = useCalendarsWithReminders(all)
  // Memoized so that components that read this context render again only if one of the three
  // values changes. `calendarsWithReminders` is a string and is therefore compared by content.
  const entry = useMemo(() => {
    if (!hasSessions) return null
    // Looks for the pair as JSON text, so its order must be connection id, then calendar id, as in
    // `useCalendarsWithReminders`. The brackets and quotes prevent partial matches: ["c1","a"]
    // isn't found in ["c1","ab"].
    const showsReminders = (...calendar: [string, string]) => calendarsWithReminders.includes(JSON.stringify(calendar))
    return { open: () => setOpen(true), sharingPending, showsReminders }
  }, [hasSessions, sharingPending, calendarsWithReminders])
  const close = () => setOpen(false)
  const isShown = open && hasSessions
  // If the last session goes away while the dialog is open, this resets the state during
  // rendering. Otherwise the dialog would reappear by itself after the next sign-in.
  if (open && !isShown) close()
  const context = {
    ...{ all, connectionsWithUpdates },
    active: state.active ? notifierOf(state.active) : undefined,
    refreshAccounts: (session: PublicSession) => connections.refreshAccounts(session),
    async openShared(session: PublicSession, item: SharedItem) {
      // Calls the imported function, not this method, whose name isn't in scope here. If it fails,
      // the dialog stays open and the caller gets the error.
      await openShared(connections, session, item)
      close()
    },
    onReconnect({ state: { session } }: ConnectionNotifier) {
      close()
      connections.add('connections', session)
    },
  }
  return (
    <NotifiersContext value={context}>
      <NotificationsContext value={entry}>
        {children}
        {all.map((notifier, index) => (
          <ConnectionWatcher
            key={connectionHealthKey(sessions[index]!)}
            notifier={notifier}
            session={sessions[index]!}
            expired={isExpired(state, sessions[index]!)}
            onUpdatesChange={setHasUpdates}
            onShared={(session) => connections.refreshAccounts(session)}
          />
        ))}
        <DueReminders signedIn={all.filter((_, index) => !isExpired(state, sessions[index]!))} />
        {isShown && <NotificationDialog onClose={close} />}
      </NotificationsContext>
    </NotifiersContext>
  )
}

/** Returns the same instance for each connection, even when its session object is replaced. */
function useNotifierOf(connections: Connections): (session: PublicSession) => ConnectionNotifier {
  // Kept in state, so that the map lives as long as the component. Nothing is removed from it: a
  // connection that returns with the same key gets its earlier notifier back.
  const [notifiersByKey] = useState(() => new Map<string, ConnectionNotifier>())
  return (session) => {
    const key = connectionHealthKey(session)
    // The session given here is only the first one. Later ones reach the notifier through
    // `ConnectionWatcher`, after rendering.
    const notifier =
      notifiersByKey.get(key) ??
      new ConnectionNotifier(session, (from, notice) => openNotice(connections, from, notice))
    notifiersByKey.set(key, notifier)
    return notifier
  }
}

/**
 * Returns the calendar accounts whose reminders are shown as notifications. Joined into a string, so that the value
 * changes only with its content.
 */
function useCalendarsWithReminders(notifiers: ConnectionNotifier[]): string {
  // A new function on each render, so React subscribes again and follows changes in the list of
  // notifiers.
  const subscribe = (listener: () => void) => {
    const unsubscribers = notifiers.map((notifier) => notifier.subscribe(listener))
    return () => {
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }
  // React compares the results of this function by identity. A new array each time would never
  // count as unchanged and would render endlessly.
  return useSyncExternalStore(subscribe, () =>
    notifiers
      .flatMap((notifier) => {
        const { connectionId, calendarAccounts } = notifier.state.session
        const visibleAccounts = calendarAccounts.filter(({ id }) => notifier.showsReminders(id))
        return visibleAccounts.map(({ id }) => JSON.stringify([connectionId, id]))
      })
      .join(),
  )
}

/** Tracks which connections have sharing updates. */
function useSharingUpdates() {
  const [connectionsWithUpdates, setConnectionsWithUpdates] = useState<ReadonlySet<string>>(new Set())
  // Has no dependencies and gets the current set from React, so watchers can keep calling the same
  // function.
  const setHasUpdates = useCallback(
    (session: PublicSession, hasUpdates: boolean) =>
      setConnectionsWithUpdates((current) => {
        const key = connectionHealthKey(session)
        // Returning the same set avoids another render. This covers reporting updates twice as
        // well as reporting none for a key that isn't in the set.
        if (current.has(key) === hasUpdates) return current
        return new Set(hasUpdates ? [...current, key] : [...current].filter((other) => other !== key))
      }),
    [],
  )
  return { connectionsWithUpdates, setHasUpdates }
}

interface ConnectionWatcherProps {
  notifier: ConnectionNotifier
  session: PublicSession
  expired: boolean
  onUpdatesChange(session: PublicSession, hasUpdates: boolean): void
  /** Called when something was shared with the user. It may be in a new account. */
  onShared(session: PublicSession): void
}

/**
 * A component rather than a loop in the parent, because hooks can't be called for a varying number
 * of sessions.
 */
function ConnectionWatcher({ notifier, session, expired, onUpdatesChange, onShared }: ConnectionWatcherProps) {
  // Runs before the effect below, so the notifier has the current session and expiry when it
  // starts.
  useEffect(() => notifier.set({ session, expired }), [notifier, session, expired])
  // What `start` returns is handed to React as the cleanup, for when the watcher is removed or
  // gets another notifier.
  useEffect(() => notifier.start(), [notifier])

  const { scope, prefs, permission, isSettingsOpen } = useStore(notifier, (state) => state)
  const closedAlerts = usePushSubscription(session, { scope, prefs, permission, expired, isSettingsOpen })
  const { available, busy, status, error } = closedAlerts
  // Depends on the four values instead of the object that holds them. If that object were new on
  // each render, writing it to the store would cause the next render, and so on.
  useEffect(
    () => notifier.set({ closedAlerts: { available, busy, status, error } }),
    [notifier, available, busy, status, error],
  )

  // Uses the latest session and callback, even if the session object was replaced after watching
  // began.
  const onNewShare = useEffectEvent(() => onShared(session))
  const startWatching = useEffectEvent(() =>
    watchSharingUpdates(session, {
      onState: (hasUpdates) => onUpdatesChange(session, hasUpdates),
      onNewUpdate: () => onNewShare(),
      // Copies the set, so that the previous state isn't modified and accounts reported earlier
      // are kept.
      onUnavailable: (accountId) =>
        notifier.set({ accountsWithoutUpdates: new Set(notifier.state.accountsWithoutUpdates).add(accountId) }),
    }),
  )
  // Joined into a string, so that a replaced session with the same accounts doesn't restart the
  // watching. A new shared account or an expiry does.
  const accounts = session.sharingAccounts.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session object is replaced often, usually with the same accounts
  useEffect(() => (expired ? undefined : startWatching()), [accounts, expired])
  return null
}
