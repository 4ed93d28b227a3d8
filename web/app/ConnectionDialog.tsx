import { useEffect, useId } from 'react'
import { isSecurePage } from '../lib/page-url.ts'
import { Alert } from '../ui/Alert.tsx'
import { BrandLockup } from '../ui/BrandLockup.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { Modal } from '../ui/Modal.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { showInView } from '../ui/show-in-view.ts'
import type { ConnectionState } from './connection-state.ts'
import { type Connections, useConnections } from './connections.ts'
import { SavedConnections } from './SavedConnections.tsx'
import { SignInForm } from './SignInForm.tsx'
import './connection-dialog.css'

const AccountTransfer = lazyComponent(
  () => import('./AccountTransfer.tsx').then((part) => part.AccountTransfer),
  'Opening settings...',
)

const ConnectionView = lazyComponent(
  () => import('./ConnectionView.tsx').then((part) => part.ConnectionView),
  'Opening settings...',
)

/** Signs in, adds a mailbox, or shows those that are there. With nobody signed in it is the whole page. */
export function ConnectionDialog({ connections }: { connections: Connections }) {
  const titleId = useId()
  const state = useConnections(connections)
  const { active, adding, busy, form, signInError } = state
  const isPage = !active && isSecurePage()
  const close = () => connections.closeDialog()

  useEffect(() => {
    connections.loadConfig()
  }, [connections])

  return (
    <Modal
      className={`connection-dialog scroller ${variant(state, isPage)}`.trimEnd()}
      labelledBy={titleId}
      busy={busy}
      onClose={isPage ? undefined : close}
    >
      <header>
        <BrandLockup />
        {!isPage && <IconButton name="x" label="Close account settings" disabled={busy} onClick={close} />}
        <h1 id={titleId}>{title(state)}</h1>
      </header>
      <Notices connections={connections} />
      {active && !adding ? (
        <ConnectionView connections={connections} active={active} />
      ) : (
        <>
          {!adding && <SavedConnections connections={connections} />}
          {/* Another mailbox to sign in to is another form. */}
          <SignInForm key={JSON.stringify([adding, form])} connections={connections} />
        </>
      )}
      {!active && !adding && !isPage && <AccountTransfer connections={connections} />}
      {signInError && <SignInError key={signInError}>{signInError}</SignInError>}
      <footer className="maker-endorsement">
        <img src="./brand/corvane-works-white.png" width={32} height={20} alt="" />
        Made by Corvane Works
      </footer>
    </Modal>
  )
}

/** What happened to the mailboxes before the dialog opened. */
function Notices({ connections }: { connections: Connections }) {
  const { active, connectionError, idleNotice, pendingSignOuts } = useConnections(connections)
  const leaving = pendingSignOuts.length > 0
  return (
    <>
      {connectionError && (
        <Alert className="connection-error" onRetry={leaving ? () => connections.finishSignOuts() : undefined}>
          {connectionError}
        </Alert>
      )}
      {leaving && !connectionError && <StatusLine busy>Signing out…</StatusLine>}
      {idleNotice && !active && !leaving && (
        <p role="status" className="connection-note idle-notice">
          {idleNotice}
        </p>
      )}
    </>
  )
}

/** It stands below the form: brought into view, because on a small screen nobody would see it. */
function SignInError({ children }: { children: string }) {
  return (
    <p role="alert" className="connection-error" ref={showInView}>
      {children}
    </p>
  )
}

function variant({ active, adding }: ConnectionState, isPage: boolean): string {
  if (isPage) return 'signin-page'
  if (adding) return 'connection-adding'
  return active ? 'connection-wide' : ''
}

function title({ active, adding }: ConnectionState): string {
  if (adding) return 'Add a mailbox'
  return active ? 'Your connection' : 'Connect your mailbox'
}
