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
  const write = useStore(commands, (offered) => offered.compose)
  const place = placement === 'sidebar' ? 'compose' : 'header-compose'
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${place} ${className}`.trimEnd()}
      aria-label="Compose new message"
      title={!write ? 'Draft writing is not enabled for this connection' : 'Compose new message (C)'}
      aria-keyshortcuts="C"
      disabled={!write}
      onClick={() => write?.()}
    >
      <Icon name="file-pen-line" />
      Compose
    </button>
  )
}
