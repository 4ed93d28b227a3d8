/*
 * Renders the fallback for a message that failed to display, with the reason, a retry that is left
 * to the caller, and a download of the original whose state starts afresh when the message ID
 * changes.
 */
import { EmptyState } from '../../ui/EmptyState.tsx'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'

interface UnshownMessageProps {
  id: string
  reason: string
  onOpen(): void
}

/** Shown instead of a message that could not be displayed. */
export function UnshownMessage({ id, reason, onOpen }: UnshownMessageProps) {
  return (
    <EmptyState icon="mail" title="This message can't be shown" role="alert">
      <p>{reason}</p>
      <button type="button" onClick={onOpen}>
        Try again
      </button>
      <DownloadOriginalButton key={id} id={id} />
    </EmptyState>
  )
}
