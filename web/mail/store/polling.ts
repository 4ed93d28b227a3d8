import type { StoreCore } from './core.ts'
import { holdsFolder, listedRows, refreshMailboxes, reloadRows, withFreshRows } from './loading.ts'
import { mergeFirstPage } from './merge-first-page.ts'
import { applyOverlays, firstPageQuery } from './view.ts'

const VISIBLE_INTERVAL = 10_000
const HIDDEN_INTERVAL = 60_000

/** Asks now and then whether the account's mail changed, and only then for the list. */
export function pollMailState(core: StoreCore): void {
  core.effect(
    () => [core.source, holdsFolder(core.state)],
    () => (core.source.mailState && holdsFolder(core.state) ? poll(core, core.source.mailState) : undefined),
  )
}

function poll(core: StoreCore, mailState: (signal: AbortSignal) => Promise<string>): () => void {
  const { page } = core
  const ended = new AbortController()
  let known: string | undefined
  let last: string | undefined
  let checking = false
  let cancelNext = () => {}

  const check = async () => {
    if (checking) return
    checking = true
    cancelNext()
    try {
      const state = await mailState(ended.signal)
      // Some mail servers tell of new mail a moment before their lists have it, so each change is looked at twice.
      const isSecond = last === state
      last = state
      // A change that the list could not take yet is one for the next check.
      if (known !== state) known = (await refreshList(core, ended.signal)) && isSecond ? state : undefined
    } catch {
      // The next check asks again.
    }
    checking = false
    if (!ended.signal.aborted) cancelNext = page.clock.after(page.visible() ? VISIBLE_INTERVAL : HIDDEN_INTERVAL, check)
  }
  core.checkMail = check
  const stopListening = page.onReturn(check)
  check()
  return () => {
    ended.abort()
    cancelNext()
    stopListening()
  }
}

/** Puts a fresh first page on the loaded rows. False when another answer changed the list meanwhile. */
async function refreshList(core: StoreCore, signal: AbortSignal): Promise<boolean> {
  const { list } = core.state
  const stillShown = () => !signal.aborted && core.state.list === list && !core.state.loadingMore
  if (!list || !stillShown()) return false
  const asked = new Map(core.confirmed)
  const answer = await core.source.page(firstPageQuery(core.state), signal)
  if (!stillShown()) return false

  const { state } = core
  const { sourceErrors = [] } = answer
  if (sourceErrors.length < state.sourceErrors.length) {
    // The mail of an account that failed for a while is missing all over the list.
    if (!(await reloadRows(core, state.rows.length, stillShown))) return false
    // Nor was it known what can be written there.
    core.workspace.account.refreshWritingOptions().catch(() => {})
  } else {
    const fresh = applyOverlays(core, answer, asked)
    const held = { rows: listedRows(state), total: state.total ?? null, list }
    const merged = mergeFirstPage(held, fresh)
    core.set({ ...merged, ...withFreshRows(state, merged.rows), sourceErrors })
  }
  refreshMailboxes(core)
  return true
}
