/*
 * Turns the state of `connections` into the page: the mailbox workspace, the connection dialog and
 * the idle warning. Each render works out two sources, one that may be shown and one that may
 * merely stay mounted while a session is suspended. The workspace, the backdrop and the dialog
 * follow from which of them exist. While the state is still starting, a status line takes the
 * place of all this.
 */
import { Activity, useEffect } from 'react'
import type { MailSource } from '../api/source.ts'
import { preventFileDrops } from '../lib/prevent-file-drops.ts'
import { WorkspaceShell } from '../shell/WorkspaceShell.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { useUnsavedWork } from '../ui/use-unsaved-work.ts'
import { ConnectionDialog } from './ConnectionDialog.tsx'
import { isExpired, withSuspended } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'
import { IdleWarningDialog } from './IdleWarningDialog.tsx'
import { currentSource, workspaceKey } from './live-sources.ts'
import { ConnectionNotifications } from './notifications/ConnectionNotifications.tsx'
import { showNotice } from './notifications/show-notice.ts'
import { signOutAll } from './sign-out.ts'
import { UpdateNotice } from './UpdateNotice.tsx'
import { useIdleSignOut } from './use-idle-sign-out.ts'
import './app-root.css'

const AccountSettingsPanel = lazyComponent(
  () => import('./AccountSettingsPanel.tsx').then((module) => module.AccountSettingsPanel),
  'Opening settings...',
)

const NotificationSettings = lazyComponent(
  () => import('./notifications/NotificationSettings.tsx').then((module) => module.NotificationSettings),
  'Opening settings...',
)

/** The root component: shows the selected mailbox or, if no user is signed in, `sample` and the sign-in dialog. */
export function AppRoot({ connections, sample }: { connections: Connections; sample?: MailSource | undefined }) {
  const state = useConnections(connections)
  useEffect(() => preventFileDrops(window), [])
  // A single session that hasn't expired is enough, so expired mailboxes beside it don't end the
  // idle timer.
  const isSignedIn = state.sessions.some((session) => !isExpired(state, session))
  const { warning, stay } = useIdleSignOut(isSignedIn || state.suspended !== null, () => signOutAll(connections))
  useUnsavedWork(state.suspended !== null)

  // The hooks above have to stay before this return, because React needs the same hook calls on
  // each render.
  if (state.starting) {
    return (
      <p role="status" className="startup-error">
        Opening Tavro…
      </p>
    )
  }
  const visibleSource = currentSource(state) ?? sample
  // The workspace key is computed from this state whether the workspace is visible or hidden. A
  // changed key would make React discard the workspace together with what the user has open in it.
  const workspaceState = withSuspended(state)
  // Without a visible source, a suspended one is still rendered, but in a hidden `Activity`. That
  // keeps its DOM and component state until it can be shown again, while the dialog covers the
  // page.
  const source = visibleSource ?? currentSource(workspaceState)
  return (
    <ConnectionNotifications connections={connections}>
      {!visibleSource && <div className="signin-ground" aria-hidden="true" />}
      <UpdateNotice />
      {source && (
        <Activity mode={visibleSource ? 'visible' : 'hidden'}>
          <WorkspaceShell
            key={source.mode === 'live' ? workspaceKey(workspaceState, source) : 'sample'}
            source={source}
            onAccount={() => connections.openDialog()}
            onAllInboxes={
              source.mode === 'live' && source.peers && !source.unified ? () => connections.showAllInboxes() : undefined
            }
            accountSettings={
              state.active
                ? {
                    name: state.active.username,
                    panel: <AccountSettingsPanel connections={connections} />,
                    notifications: <NotificationSettings />,
                    onOpen: () => connections.refresh(),
                  }
                : undefined
            }
            showNotification={state.notice && !state.busy ? (commands) => showNotice(connections, commands) : undefined}
          />
        </Activity>
      )}
      {(state.dialogOpen || !visibleSource) && <ConnectionDialog connections={connections} />}
      {warning !== null && (
        <IdleWarningDialog seconds={warning} onStay={stay} onSignOut={() => signOutAll(connections, true)} />
      )}
    </ConnectionNotifications>
  )
}
