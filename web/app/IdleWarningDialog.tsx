/*
 * Warns that the idle time is nearly over and offers to stay or to sign out at once; the countdown
 * itself runs in the caller.
 */
import { useId } from 'react'
import { Modal } from '../ui/Modal.tsx'

interface IdleWarningDialogProps {
  seconds: number
  onStay(): void
  onSignOut(): void
}

/**
 * Closing the dialog counts as staying, so dismissing it never signs anybody out. The number has
 * `aria-live` off to keep screen readers from announcing each second.
 */
export function IdleWarningDialog({ seconds, onStay, onSignOut }: IdleWarningDialogProps) {
  const titleId = useId()
  return (
    <Modal role="alertdialog" className="dialog idle-warning" labelledBy={titleId} onClose={onStay}>
      <header className="dialog-head">
        <h2 id={titleId}>Still there?</h2>
      </header>
      <div className="dialog-body">
        <p>
          To protect your mail, Tavro will sign out in <b aria-live="off">{seconds}</b>
          {seconds === 1 ? ' second' : ' seconds'}.
        </p>
      </div>
      <footer className="dialog-foot">
        <button type="button" onClick={onSignOut}>
          Sign out now
        </button>
        <button type="button" className="primary" data-autofocus onClick={onStay}>
          Stay signed in
        </button>
      </footer>
    </Modal>
  )
}
