/*
 * Renders a button that starts a new draft, with its state read from the mail store. It is
 * disabled while a mail action runs or when composing is not allowed.
 */
import { CLASS } from '../ui/class-names.ts'
import { Icon } from '../ui/Icon.tsx'
import { mayCompose, useMail } from './use-mail.ts'

interface ComposeButtonProps {
  placement: 'sidebar' | 'header'
  className?: string
}

/** Absent where no message can be written. */
export function ComposeButton({ placement, className = '' }: ComposeButtonProps) {
  const newDraft = useMail((mail) => mail.newDraft)
  const allowed = useMail(mayCompose)
  const busy = useMail((mail) => mail.actionBusy)
  // Hooks must run in the same order on each render, so this return comes after them.
  if (!newDraft) return null
  const disabled = busy || !allowed
  const place = placement === 'sidebar' ? 'compose' : 'header-compose'
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${place} ${className}`.trimEnd()}
      aria-label="Compose new message"
      title={disabled ? 'Draft writing is not enabled for this connection' : 'Compose new message (C)'}
      disabled={disabled}
      onClick={newDraft}
    >
      <Icon name="file-pen-line" />
      Compose
    </button>
  )
}
