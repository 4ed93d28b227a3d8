/*
 * Signs out of the active mailbox, in one step if nothing would be lost and otherwise after a
 * question that replaces the button. Both ways end in `signOutNow`.
 */
import { useState } from 'react'
import { connectionKey } from '../api/draft-scope.ts'
import { finishPendingWork, hasUnsavedWork } from '../lib/unsaved-work.ts'
import { hasQuickReplyDrafts } from '../mail/quick-replies.ts'
import { Confirmation } from '../ui/Confirmation.tsx'
import { type Connections, useConnections } from './connections.ts'
import { signOut } from './sign-out.ts'

interface SignOutButtonProps {
  connections: Connections
  className?: string
}

/**
 * Asks for confirmation if there are changes that the mail server hasn't received yet, or quick replies that weren't
 * sent. They would be lost.
 */
export function SignOutButton({ connections, className }: SignOutButtonProps) {
  const { busy, active } = useConnections(connections)
  const [isConfirming, setConfirming] = useState(false)
  // Closes the question first, so the plain button is back if the component stays mounted.
  const signOutNow = () => {
    setConfirming(false)
    signOut(connections)
  }
  const onSignOut = async () => {
    // Waits for running work before looking for unsaved changes, so changes that just got saved
    // don't cause a question. If the work couldn't be finished, the user stays signed in and no
    // question appears.
    if (!(await finishPendingWork())) return
    // Quick replies are checked separately and per connection, so drafts in other mailboxes don't
    // matter here.
    if (hasUnsavedWork() || (active && hasQuickReplyDrafts(connectionKey(active)))) setConfirming(true)
    else signOutNow()
  }
  if (!isConfirming) {
    return (
      <button type="button" className={className} disabled={busy} onClick={onSignOut}>
        Sign out
      </button>
    )
  }
  return (
    <Confirmation label="Unsaved changes" question="Some changes are not saved yet and would be lost.">
      <button type="button" onClick={() => setConfirming(false)}>
        Stay signed in
      </button>
      <button type="button" className="danger" disabled={busy} onClick={signOutNow}>
        Sign out
      </button>
    </Confirmation>
  )
}
