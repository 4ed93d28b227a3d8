import { lookAgain } from '../../workspace/look-again.ts'
import type { StoreCore } from './core.ts'
import { holdsFolder, refreshMailboxes } from './loading.ts'

/** Keeps the list up to date with what happens to the account's mail elsewhere. */
export function pollMailState(core: StoreCore): void {
  core.effect(
    () => [core.source, holdsFolder(core.state)],
    () => {
      const state = core.source.mailState
      if (!state || !holdsFolder(core.state)) return undefined
      const { check, end } = lookAgain({
        surroundings: core.page,
        state,
        shown: () => core.list.state.answer?.state,
        answered() {
          if (core.source.foldersChanged?.()) refreshMailboxes(core)
          // What could not load while nobody answered comes by itself once somebody does.
          const { error, position } = core.list.state
          if (error && !position) core.list.keepUp()
        },
        look: (signal) => refreshList(core, signal),
        isOwn: () => {
          const { changedHere } = core
          core.changedHere = false
          return changedHere
        },
        lost: (lostSince) => core.workspace.account.set({ lostSince }),
      })
      core.checkMail = check
      return () => {
        end()
        core.workspace.account.set({ lostSince: null })
      }
    },
  )
}

async function refreshList(core: StoreCore, signal: AbortSignal): Promise<boolean> {
  const errors = () => core.list.state.answer?.sourceErrors?.length ?? 0
  const before = errors()
  if (!(await core.list.look(signal))) return false
  // Nor was it known what can be written in an account that had failed.
  if (errors() < before) core.workspace.account.refreshWritingOptions().catch(() => {})
  if (!core.source.foldersChanged) refreshMailboxes(core)
  return true
}
