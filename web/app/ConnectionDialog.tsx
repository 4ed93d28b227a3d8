/*
 * Lays out one modal for three situations: signing in, adding another mailbox and managing the
 * connected ones. `active` and `adding` from the shared state select the title, the style and the
 * content, and `isPage` decides whether the modal can be closed. The parts below read the same
 * state through `useConnections`, so they get `connections` and hardly any other props. Errors
 * appear in two places: connection errors under the header, sign-in errors below the form.
 */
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
import { finishSignOuts } from './sign-out.ts'
import './connection-dialog.css'

const AccountTransfer = lazyComponent(
  () => import('./AccountTransfer.tsx').then((module) => module.AccountTransfer),
  'Opening settings...',
)

const ConnectionView = lazyComponent(
  () => import('./ConnectionView.tsx').then((module) => module.ConnectionView),
  'Opening settings...',
)

/** The dialog for signing in and for managing signed-in mailboxes. Fills the whole page if no user is signed in. */
export function ConnectionDialog({ connections }: { connections: Connections }) {
  const titleId = useId()
  const state = useConnections(connections)
  // `adding` and `form` also make up the key of the sign-in form. They are compared as JSON, so an
  // equal copy of `form` keeps what the user has typed, while a changed value starts a new form.
  const { active, adding, busy, form, signInError } = state
  // On a page that isn't secure the dialog stays closable even without a mailbox, because nobody
  // can sign in there.
  const isPage = !active && isSecurePage()
  const close = () => connections.closeDialog()

  // Runs when the dialog mounts, not on each state change, so the server list is refreshed
  // whenever the dialog opens.
  useEffect(() => {
    connections.refreshConfig()
  }, [connections])

  return (
    <Modal
      className={`connection-dialog scroller ${variantClass(state, isPage)}`.trimEnd()}
      labelledBy={titleId}
      busy={busy}
      onClose={isPage ? undefined : close}
    >
      <header>
        <BrandLockup />
        {!isPage && <IconButton name="x" label="Close account settings" disabled={busy} onClick={close} />}
        <h1 id={titleId}>{dialogTitle(state)}</h1>
      </header>
      <Notices connections={connections} />
      {active && !adding ? (
        <ConnectionView connections={connections} active={active} />
      ) : (
        <>
          {!adding && <SavedConnections connections={connections} />}
          {/* A different preset resets the form. */}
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

/** Messages about mailboxes that were signed out or couldn't be opened. */
function Notices({ connections }: { connections: Connections }) {
  const { active, connectionError, idleNotice, pendingSignOuts } = useConnections(connections)
  // Pending sign-outs are what the retry button finishes, so an error without them has no button.
  // They also hold back the idle notice until they are done.
  const isSigningOut = pendingSignOuts.length > 0
  return (
    <>
      {connectionError && (
        <Alert className="connection-error" onRetry={isSigningOut ? () => finishSignOuts(connections) : undefined}>
          {connectionError}
        </Alert>
      )}
      {isSigningOut && !connectionError && <StatusLine busy>Signing out…</StatusLine>}
      {idleNotice && !active && !isSigningOut && (
        <p role="status" className="connection-note idle-notice">
          {idleNotice}
        </p>
      )}
    </>
  )
}

/** Scrolls into view, because it is below the form and may be outside of a small screen. */
function SignInError({ children }: { children: string }) {
  // The ref runs when the paragraph mounts. The dialog uses the message as key, so a different
  // error mounts a new paragraph and scrolls again.
  return (
    <p role="alert" className="connection-error" ref={showInView}>
      {children}
    </p>
  )
}

function variantClass({ active, adding }: ConnectionState, isPage: boolean): string {
  // The page style comes first, so it also applies while adding without an active mailbox. An
  // empty result leaves a space at the end of the class name, which the caller trims.
  if (isPage) return 'signin-page'
  if (adding) return 'connection-adding'
  return active ? 'connection-wide' : ''
}

function dialogTitle({ active, adding }: ConnectionState): string {
  if (adding) return 'Add a mailbox'
  return active ? 'Your connection' : 'Connect your mailbox'
}
