import { retryUntilAborted } from '../../lib/clock.ts'
import { messageOf } from '../../lib/message-of.ts'
import type { MailState, StoreCore } from './core.ts'
import { firstPageQuery, takeFolders, viewKey } from './view.ts'

const TYPING_PAUSE = 250

/** Another source of the same mail, as after signing in again, and a reload go on where the user was. */
export function keepSelection(core: StoreCore): void {
  const { account } = core.workspace
  let { source, reloads } = account.state
  core.effect(
    () => [core.source, account.state.reloads],
    () => {
      if (source === core.source && reloads === account.state.reloads) return undefined
      // A draft that was open is not opened again: it may be another one by now.
      const remembers = source !== core.source || !core.state.opened?.isDraft
      source = core.source
      reloads = account.state.reloads
      if (remembers && core.list.state.position) core.pending ??= { view: viewKey(core.state), id: core.state.selected }
      core.set({ foldersLoaded: false })
      return undefined
    },
  )
}

/** Loads folders and the first page of the view, and again when what they depend on changes. */
export function keepLoaded(core: StoreCore): void {
  const { account } = core.workspace
  core.effect(
    () => [core.source, account.state.reloads],
    () => loadFolders(core),
  )
  core.effect(
    () => [core.source, account.state.reloads, viewKey(core.state), holdsFolder(core.state)],
    () => (holdsFolder(core.state) ? openList(core) : undefined),
  )
}

export function holdsFolder({ folder, foldersLoaded, mailboxes }: MailState): boolean {
  return foldersLoaded && mailboxes.some(({ id }) => id === folder)
}

/** After a change the counts of the folders are asked for again; without an answer they stay. */
export async function refreshMailboxes(core: StoreCore): Promise<void> {
  const { source } = core
  const read = ++core.folderReads
  const folders = await source.mailboxes().catch(() => null)
  if (folders && source === core.source && read === core.folderReads) takeFolders(core, folders)
}

function loadFolders(core: StoreCore): () => void {
  core.folderReads++
  core.set({ foldersLoaded: false, folderError: '' })
  const read = async (signal: AbortSignal) => {
    try {
      return await core.source.mailboxes(signal)
    } catch (error) {
      if (!signal.aborted) core.set({ folderError: messageOf(error, 'Folders could not load.') })
      throw error
    }
  }
  return core.ask(
    // An application that starts with the computer is often there before the network.
    (signal) => retryUntilAborted(read, signal, core.page.clock),
    (folders) => takeFolders(core, folders, { foldersLoaded: true, folderError: '' }),
    () => {},
  )
}

function openList(core: StoreCore): () => void {
  const { list } = core
  const query = firstPageQuery(core.state)
  const name = viewKey(core.state)
  const { selections } = core
  const select = () => {
    if (selections === core.selections) core.set(firstSelection(core))
  }
  list.open(
    {
      name,
      page: (from, signal, awaited) =>
        core.source.page({ ...query, ...from, ...(awaited && query.collapse && { rowsFirst: true }) }, signal),
    },
    query.query ? TYPING_PAUSE : 0,
  )
  core.set({ checked: [], kept: null, selected: null })
  // What was seen of it before can be read at once.
  if (list.state.rows.length && !list.state.outdated) select()
  const stop = list.subscribe(() => {
    if (!list.state.position) return
    stop()
    select()
    core.pending = null
  })
  return () => {
    stop()
    list.close()
  }
}

/** Only a message that the user had opened counts as open: the first row is merely selected. */
function firstSelection({ pending, state, rows }: StoreCore): Partial<MailState> {
  if (pending?.view === viewKey(state)) return { selected: pending.id, mailOpen: state.mailOpen && pending.id !== null }
  if (rows.some(({ id }) => id === state.selected)) return {}
  return { selected: rows[0]?.id ?? null, mailOpen: false }
}
