import { type ReactNode, useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react'
import type { PublicSession } from '../../../shared/session.ts'
import { connectionHealthKey } from '../../api/connection-health.ts'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { NotificationsContext } from '../../ui/notifications-entry.ts'
import { everySession, isExpired } from '../connection-state.ts'
import { type Connections, useConnections } from '../connections.ts'
import { watchSharingUpdates } from './sharing-updates.ts'

const NotificationDialog = lazyPart(
  () => import('./NotificationDialog.tsx').then((part) => part.NotificationDialog),
  'Opening notifications...',
)

interface ConnectionNotificationsProps {
  connections: Connections
  /** The page, which has the button that opens them. */
  children: ReactNode
}

/** Follows what each mailbox has to tell beside its mail, also while another is shown. */
export function ConnectionNotifications({ connections, children }: ConnectionNotificationsProps) {
  const state = useConnections(connections)
  const [open, setOpen] = useState(false)
  const { waiting, note } = useWaiting()
  const sessions = everySession(state).filter(({ sharingAccounts }) => sharingAccounts.length > 0)
  const any = sessions.length > 0
  const sharingPending = waiting.size > 0
  const entry = useMemo(() => (any ? { open: () => setOpen(true), sharingPending } : null), [any, sharingPending])
  return (
    <NotificationsContext value={entry}>
      {children}
      {sessions.map((session) => (
        <SharingWatch
          key={connectionHealthKey(session)}
          session={session}
          expired={isExpired(state, session)}
          onState={note}
        />
      ))}
      {open && any && (
        <NotificationDialog
          sessions={sessions}
          active={state.active}
          waiting={waiting}
          isExpired={(session) => isExpired(state, session)}
          onClose={() => setOpen(false)}
        />
      )}
    </NotificationsContext>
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

interface SharingWatchProps {
  session: PublicSession
  expired: boolean
  onState(session: PublicSession, isWaiting: boolean): void
}

function SharingWatch({ session, expired, onState }: SharingWatchProps) {
  const watch = useEffectEvent(() => watchSharingUpdates(session, (isWaiting) => onState(session, isWaiting)))
  const accounts = session.sharingAccounts.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session is often told anew, mostly with the same accounts
  useEffect(() => (expired ? undefined : watch()), [accounts, expired])
  return null
}
