/*
 * Renders the button that starts a new message, styled for the place it appears in. It runs the
 * compose command of the workspace and is disabled while there is none.
 */
import { useStore } from '../lib/use-store.ts'
import { CLASS } from '../ui/class-names.ts'
import { Icon } from '../ui/Icon.tsx'
import { useWorkspace } from '../workspace/use-workspace.ts'
import './compose-button.css'

interface ComposeButtonProps {
  placement: 'sidebar' | 'header'
  className?: string
}

export function ComposeButton({ placement, className = '' }: ComposeButtonProps) {
  const { commands } = useWorkspace()
  // Subscribes to this command alone, so the button becomes enabled as soon as the command is
  // registered, and disabled when it goes away.
  const compose = useStore(commands, (state) => state.compose)
  const placementClass = placement === 'sidebar' ? 'compose' : 'header-compose'
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${placementClass} ${className}`.trimEnd()}
      aria-label="Compose new message"
      title={!compose ? 'Draft writing is not enabled for this connection' : 'Compose new message (C)'}
      aria-keyshortcuts="C"
      disabled={!compose}
      onClick={() => compose?.()}
    >
      <Icon name="file-pen-line" />
      Compose
    </button>
  )
}
