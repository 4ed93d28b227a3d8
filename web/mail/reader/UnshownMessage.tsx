import { EmptyState } from '../../ui/EmptyState.tsx'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'

interface UnshownMessageProps {
  id: string
  reason: string
  onOpen(): void
}

/** Stands in the place of a message that the page could not read or draw. */
export function UnshownMessage({ id, reason, onOpen }: UnshownMessageProps) {
  return (
    <EmptyState icon="mail" title="This message can't be shown" role="alert">
      <p>{reason}</p>
      <button type="button" onClick={onOpen}>
        Try to open it
      </button>
      <DownloadOriginalButton key={id} id={id} />
    </EmptyState>
  )
}
