import { useState } from 'react'
import { finishPendingWork, hasUnsavedWork } from '../lib/unsaved-work.ts'
import { Confirmation } from '../ui/Confirmation.tsx'
import { type Connections, useConnections } from './connections.ts'

interface SignOutButtonProps {
  connections: Connections
  className?: string
}

/** Asks first while changes wait for the mail server: they were shown as done, and would be lost. */
export function SignOutButton({ connections, className }: SignOutButtonProps) {
  const { busy } = useConnections(connections)
  const [asking, setAsking] = useState(false)
  const signOut = () => {
    setAsking(false)
    connections.signOut()
  }
  const ask = async () => {
    if (!(await finishPendingWork())) return
    if (hasUnsavedWork()) setAsking(true)
    else signOut()
  }
  if (!asking) {
    return (
      <button type="button" className={className} disabled={busy} onClick={ask}>
        Sign out
      </button>
    )
  }
  return (
    <Confirmation label="Unsaved changes" question="Some changes are not saved yet and would be lost.">
      <button type="button" onClick={() => setAsking(false)}>
        Stay signed in
      </button>
      <button type="button" className="danger" disabled={busy} onClick={signOut}>
        Sign out
      </button>
    </Confirmation>
  )
}
