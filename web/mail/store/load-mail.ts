import type { MailMessage } from '../../api/message.ts'
import type { MailFolder } from '../../api/source.ts'
import { unifiedId } from '../../api/unified-accounts.ts'
import { retryUntilAborted } from '../../lib/clock.ts'
import { errorMessage } from '../../lib/error-message.ts'
import type { MailState, StoreCore } from './core.ts'
import { firstPageQuery, isDraftFolder, isReadable, setFolders, viewKey } from './view.ts'

const SEARCH_DELAY_MS = 250

/** After a reload or signing in again, selects the same message as before. */
export function restoreSelection(core: StoreCore): void {
  const { account } = core.workspace
  let lastState = account.state
  core.effect(
    () => [core.source, account.state.reloadCount],
    (source, reloads) => {
      if (source === lastState.source && reloads === lastState.reloadCount) return
      // An open draft may have been sent, or replaced when it was saved.
      const draft = source === lastState.source && core.state.opened?.isDraft ? core.state.opened : undefined
      lastState = account.state
      if (core.list.state.position)
        core.pendingSelection ??= { view: viewKey(core.state), id: core.state.selected, draft }
      core.set({ foldersLoaded: false })
    },
  )
}

/** Loads the folders and the first page of the list, and again when something they depend on changes. */
export function loadMail(core: StoreCore): void {
  const { account } = core.workspace
  core.effect(
    () => [core.source, account.state.reloadCount],
    () => loadFolders(core),
  )
  core.effect(
    () => [hasFolder(core.state), core.source, account.state.reloadCount, viewKey(core.state)],
    (hasFolder) => (hasFolder ? openList(core) : undefined),
  )
}

export function hasFolder({ folder, foldersLoaded, mailboxes }: MailState): boolean {
  return foldersLoaded && mailboxes.some(({ id }) => id === folder)
}

/**
 * Updates the folders and their message counts. If that fails, the old ones stay. With `keepsOpenFolder`, that folder
 * stays, too, even if another device has renamed or deleted it, or its owner no longer shares it. `changes` returns what
 * else changes with the new folders.
 */
export async function refreshMailboxes(
  core: StoreCore,
  keepsOpenFolder = false,
  changes: (folders: MailFolder[]) => Partial<MailState> = () => ({}),
): Promise<void> {
  const { source } = core
  const request = ++core.folderRequests
  const folders = await source.mailboxes().catch(() => null)
  if (!folders || source !== core.source || request < core.shownFolderRequest) return
  core.shownFolderRequest = request
  setFolders(core, keepsOpenFolder ? withOpenFolder(core, folders) : folders, changes(folders))
}

function withOpenFolder({ state }: StoreCore, folders: MailFolder[]): MailFolder[] {
  const open = state.mailboxes.find(({ id }) => id === state.folder)
  const readable = folders.filter(isReadable)
  return open && !readable.some(({ id }) => id === open.id) ? [...readable, open] : folders
}

function loadFolders(core: StoreCore): () => void {
  core.shownFolderRequest = ++core.folderRequests
  core.set({ foldersLoaded: false, folderError: '' })
  const load = async (signal: AbortSignal) => {
    try {
      return await core.source.mailboxes(signal)
    } catch (error) {
      if (!signal.aborted) core.set({ folderError: errorMessage(error, 'Folders could not load.') })
      throw error
    }
  }
  return core.request(
    // Retry, because an application that starts with the computer often runs before the network is available.
    (signal) => retryUntilAborted(load, signal, core.page.clock),
    (folders) => setFolders(core, folders, { foldersLoaded: true, folderError: '' }),
    () => {},
  )
}

function openList(core: StoreCore): () => void {
  const { list } = core
  const query = firstPageQuery(core.state)
  const name = viewKey(core.state)
  const { selectionCount } = core
  const select = () => {
    if (selectionCount === core.selectionCount) core.set(initialSelection(core))
  }
  list.open(
    {
      name,
      page: (position, signal, isAwaited) =>
        core.source.page({ ...query, ...position, ...(isAwaited && query.collapse && { rowsFirst: true }) }, signal),
    },
    query.query ? SEARCH_DELAY_MS : 0,
  )
  core.set({ checked: [], kept: null, selected: null })
  // Rows that are cached from an earlier visit can be used immediately.
  if (list.state.rows.length && !list.state.outdated) select()
  const unsubscribe = list.subscribe(() => {
    if (!list.state.position) return
    unsubscribe()
    select()
    core.pendingSelection = null
  })
  return () => {
    unsubscribe()
    list.close()
  }
}

/** Selects the message that was selected before, or the first row. The first row is only selected, not opened. */
function initialSelection(core: StoreCore): Partial<MailState> {
  const { pendingSelection, state, rows } = core
  if (pendingSelection?.view === viewKey(state)) {
    const { draft, row: oldRow } = pendingSelection
    const isListed = rows.some((row) => row.id === pendingSelection.id)
    const newRow = isListed ? undefined : rows.find((row) => oldRow && isSameMessage(row, oldRow))
    const id = newRow?.id ?? pendingSelection.id
    if (draft && !rows.some((row) => row.id === id)) return afterWriting(core, draft)
    return { selected: id, mailOpen: state.mailOpen && id !== null }
  }
  if (rows.some(({ id }) => id === state.selected)) return {}
  return { selected: rows[0]?.id ?? null, mailOpen: false }
}

function isSameMessage(one: MailMessage, other: MailMessage): boolean {
  return one.receivedAt === other.receivedAt && one.subject === other.subject && one.email === other.email
}

/**
 * Selects another message after a draft was replaced or sent: in its folder the saved draft, which may be listed a moment
 * later, and elsewhere its conversation. Unrelated messages are never opened, because on phones, another draft would look
 * like the one that was just sent.
 */
function afterWriting(core: StoreCore, draft: MailMessage): Pick<MailState, 'selected' | 'mailOpen'> {
  const { rows, state } = core
  const isInFolder = isDraftFolder(state)
  const related = isInFolder ? savedDraftId(core) : rows.find(({ threadId }) => threadId === draft.threadId)?.id
  if (related) return { selected: related, mailOpen: state.mailOpen }
  return { selected: (isInFolder && rows[0]?.id) || null, mailOpen: false }
}

/**
 * Closes the old version of a draft that was just saved, before the list is loaded. It no longer exists, so people could
 * neither continue nor delete it.
 */
export function closeReplacedDraft(core: StoreCore): void {
  const { opened, selected: openId } = core.state
  if (opened && savedDraftId(core, 'openedId') === openId) core.set(afterWriting(core, opened))
}

function savedDraftId({ source, workspace }: StoreCore, version: 'id' | 'openedId' = 'id'): string | undefined {
  const { savedDraft } = workspace.navigation.state
  const id = savedDraft?.[version]
  if (!id || source.mode !== 'live') return undefined
  if (source.unified) return unifiedId(savedDraft.scope, id)
  return savedDraft.scope === source.draftScope ? id : undefined
}
