import { pollForChanges } from '../../workspace/poll-for-changes.ts'
import type { StoreCore } from './core.ts'
import { hasFolder, refreshMailboxes } from './load-mail.ts'
import { hasUnsentReply } from './replying.ts'

/** Checks for mail that was changed elsewhere, and updates the list. */
export function pollMailState(core: StoreCore): void {
  core.effect(
    () => [core.source, hasFolder(core.state)],
    ({ mailState: readState }, hasFolder) => {
      if (!readState || !hasFolder) return
      const { check, stop } = pollForChanges({
        environment: core.page,
        readState,
        currentState: () => core.list.state.lastPage?.state,
        onResponse() {
          // With the folder, the message would disappear that the user is replying to.
          if (core.source.foldersChanged?.()) refreshMailboxes(core, hasUnsentReply(core))
          // If the list could not load while the server was unreachable, load it now.
          const { error, position } = core.list.state
          if (error && !position) core.list.sync()
        },
        refresh: (signal) => refreshList(core, signal),
        hasOwnChange: () => {
          const { hasOwnChanges } = core
          core.hasOwnChanges = false
          return hasOwnChanges
        },
        onConnectionChange: (disconnectedSince) => core.workspace.account.set({ disconnectedSince }),
      })
      core.checkMail = check
      return () => {
        stop()
        core.workspace.account.set({ disconnectedSince: null })
      }
    },
  )
}

async function refreshList(core: StoreCore, signal: AbortSignal): Promise<boolean> {
  const errorCount = () => core.list.state.lastPage?.sourceErrors?.length ?? 0
  const oldCount = errorCount()
  if (!(await core.list.refresh(signal))) return false
  // While an account could not load, its writing options were unknown, too.
  if (errorCount() < oldCount) core.workspace.account.refreshWritingOptions().catch(() => {})
  return true
}
