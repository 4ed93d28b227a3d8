import { useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import { hasUnsavedWork, onUnsavedWorkChange } from '../lib/unsaved-work.ts'
import { useStore } from '../lib/use-store.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'

/** Shows the item that the notification is about. Called again when more commands become available. */
export type ShowNotification = (commands: Partial<WorkspaceCommands>) => void

interface PendingNotificationProps {
  showNotification: ShowNotification
  onBeforeShow(): void
}

/** Opens the item of a clicked notification, but only once unsaved work has been saved or discarded. */
export function PendingNotification({ showNotification, onBeforeShow }: PendingNotificationProps) {
  const { commands, navigation } = useWorkspace()
  const availableCommands = useStore(commands, (state) => state)
  const isComposing = useStore(navigation, (state) => state.isComposing)
  const canShow = !useSyncExternalStore(onUnsavedWorkChange, hasUnsavedWork) && !isComposing
  const show = useEffectEvent(() => {
    onBeforeShow()
    showNotification(availableCommands)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again when more commands are available
  useEffect(() => {
    if (canShow) show()
  }, [canShow, availableCommands])
  return null
}
