import { useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import { onUnsavedWorkChange, hasUnsavedWork } from '../lib/unsaved-work.ts'
import { useStore } from '../lib/use-store.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'

/** Shows what waits, with what the workspaces offer now; it is called again when they offer more. */
export type ShowWhenFree = (offered: Partial<WorkspaceCommands>) => void

interface WaitingNoticeProps {
  onFree: ShowWhenFree
  onShow(): void
}

/** A clicked notification must not cost what the user is working on: it waits until that is saved or left. */
export function WaitingNotice({ onFree, onShow }: WaitingNoticeProps) {
  const { commands, navigation } = useWorkspace()
  const offered = useStore(commands, (state) => state)
  const composing = useStore(navigation, (state) => state.isComposing)
  const isFree = !useSyncExternalStore(onUnsavedWorkChange, hasUnsavedWork) && !composing
  const show = useEffectEvent(() => {
    onShow()
    onFree(offered)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: more may be offered now
  useEffect(() => {
    if (isFree) show()
  }, [isFree, offered])
  return null
}
