import type { MailMessage } from '../../api/message.ts'
import { isListChanged } from '../../api/request.ts'
import type { MailPage } from '../../api/source.ts'
import { pause } from '../../lib/clock.ts'
import { messageOf } from '../../lib/message-of.ts'
import type { ListPosition, MailState, StoreCore } from './core.ts'
import { withoutRepeats, withRow } from './merge-first-page.ts'
import { applyOverlays, firstPageQuery, reuse, viewKey, withFolders } from './view.ts'

const TYPING_PAUSE = 250
/** A changed list is loaded again up to where it was, and one page further. */
const PAGE_SIZE = 50
const MOST_RELOADED = 2000
const LONGEST_WAIT = 4000

const NO_LIST: Partial<MailState> = {
  rows: [],
  total: undefined,
  list: null,
  keptRow: null,
  sourceErrors: [],
  checked: [],
  selected: null,
  loading: true,
  loadingMore: false,
  error: '',
}

/** Another source of the same mail, as after signing in again, goes on where this one was. */
export function keepSelection(core: StoreCore): void {
  let { source } = core
  core.effect(
    () => [core.source],
    () => {
      if (source === core.source) return undefined
      source = core.source
      rememberSelection(core)
      core.set({ foldersLoaded: false })
      return undefined
    },
  )
}

/** Loads folders and the first page of the view, and again when what they depend on changes. */
export function keepLoaded(core: StoreCore): void {
  core.effect(
    () => [core.source, core.state.reloads],
    () => abortable((signal) => loadFolders(core, signal)),
  )
  core.effect(
    () => [core.source, core.state.reloads, viewKey(core.state), holdsFolder(core.state)],
    () => {
      if (!holdsFolder(core.state)) return undefined
      core.set(NO_LIST)
      return abortable((signal) => {
        if (core.state.query === '') return loadFirstPage(core, signal)
        const cancel = core.page.clock.after(TYPING_PAUSE, () => loadFirstPage(core, signal))
        signal.addEventListener('abort', cancel)
      })
    },
  )
}

export function holdsFolder({ folder, foldersLoaded, mailboxes }: MailState): boolean {
  return foldersLoaded && mailboxes.some(({ id }) => id === folder)
}

/** Loads folders and list again. A draft that was open is not opened again: it may be another one by now. */
export function reload(core: StoreCore): void {
  if (!core.state.opened?.isDraft) rememberSelection(core)
  core.workspace.account.reload()
  core.set({ reloads: core.state.reloads + 1 })
}

/** The next first page of this view selects the same message again, or none. */
function rememberSelection(core: StoreCore): void {
  const { list, selected } = core.state
  if (list) core.pending ??= { view: viewKey(core.state), id: selected }
}

/** After a change the counts of the folders are asked for again; without an answer they stay. */
export async function refreshMailboxes(core: StoreCore): Promise<void> {
  const { source } = core
  const read = ++core.folderReads
  const folders = await source.mailboxes().catch(() => null)
  if (folders && source === core.source && read === core.folderReads) core.set(withFolders(core, folders))
}

export async function loadMore(core: StoreCore): Promise<void> {
  const { list, loadingMore, rows } = core.state
  if (!list || list.nextPosition === null || loadingMore) return
  core.set({ loadingMore: true })
  const stillShown = () => core.state.list === list
  try {
    const page = list.stale ? null : await nextPage(core, list.queryState, list.nextPosition)
    if (!stillShown()) return
    if (page) showMore(core, page)
    else await reloadRows(core, rows.length + PAGE_SIZE, stillShown)
  } catch (error) {
    if (stillShown()) core.set({ error: messageOf(error, 'More mail could not load.'), loadingMore: false })
  }
}

async function loadFolders(core: StoreCore, signal: AbortSignal): Promise<void> {
  core.confirmed.clear()
  core.folderReads++
  core.set({ ...NO_LIST, foldersLoaded: false })
  try {
    const folders = await core.source.mailboxes(signal)
    if (signal.aborted) return
    const found = withFolders(core, folders)
    core.set({ ...found, foldersLoaded: true, loading: found.folder !== '' })
  } catch (error) {
    if (!signal.aborted) core.set({ error: messageOf(error, 'Folders could not load.'), loading: false })
  }
}

async function loadFirstPage(core: StoreCore, signal: AbortSignal): Promise<void> {
  const { selections } = core
  const asked = new Map(core.confirmed)
  try {
    const answer = await core.source.page(firstPageQuery(core.state), signal)
    if (signal.aborted) return
    const { items, total, queryState, nextPosition, sourceErrors = [] } = applyOverlays(core, answer, asked)
    const selection = selections === core.selections ? firstSelection(core, items[0]?.id) : {}
    core.pending = null
    core.set({ rows: items, total, list: { queryState, nextPosition }, sourceErrors, loading: false, ...selection })
  } catch (error) {
    if (!signal.aborted) core.set({ error: messageOf(error, 'Mail could not load.'), loading: false })
  }
}

/** Only a message that the user had opened counts as open: the first row is merely selected. */
function firstSelection({ pending, state }: StoreCore, firstRow: string | undefined): Partial<MailState> {
  if (pending?.view === viewKey(state)) return { selected: pending.id, mailOpen: state.mailOpen && pending.id !== null }
  return { selected: firstRow ?? null, mailOpen: false }
}

/** Nothing when the list changed on the server since its first page. */
async function nextPage(core: StoreCore, queryState: string, position: number): Promise<MailPage | null> {
  const asked = new Map(core.confirmed)
  try {
    const page = await core.source.page({ ...firstPageQuery(core.state), position, queryState })
    return applyOverlays(core, page, asked)
  } catch (error) {
    if (isListChanged(error)) return null
    throw error
  }
}

function showMore(core: StoreCore, page: MailPage): void {
  const { items, total, queryState, nextPosition, sourceErrors = [] } = page
  const rows = withoutRepeats(listedRows(core.state), items)
  // At the end, but not all there: something changed among the earlier rows without a trace.
  const lacksSome = nextPosition === null && total !== null && rows.length < Math.min(total, MOST_RELOADED)
  const list: ListPosition = lacksSome
    ? { queryState, nextPosition: rows.length, stale: true }
    : { queryState, nextPosition }
  core.set({ ...withFreshRows(core.state, rows), total, list, sourceErrors, loadingMore: false })
}

/** Asks again for as many rows. False when the list changed meanwhile and did not take them. */
export async function reloadRows(core: StoreCore, length: number, stillShown: () => boolean): Promise<boolean> {
  const asked = new Map(core.confirmed)
  const page = await readRows(core, length, stillShown)
  if (!stillShown()) return false
  const { items, total, queryState, nextPosition, sourceErrors = [] } = applyOverlays(core, page, asked)
  const list = { queryState, nextPosition }
  core.set({ ...withFreshRows(core.state, items), total, list, sourceErrors, loadingMore: false })
  return true
}

/** All pages up to that length as one. When the list changes meanwhile, it waits for an end of that and begins anew. */
async function readRows(core: StoreCore, length: number, stillShown: () => boolean, wait = 1000): Promise<MailPage> {
  const query = firstPageQuery(core.state)
  let page = await core.source.page(query)
  for (let pages = 0; page.nextPosition !== null && page.items.length < length; pages++) {
    if (!stillShown() || pages === MOST_RELOADED / PAGE_SIZE) break
    const { items } = page
    try {
      page = await core.source.page({ ...query, position: page.nextPosition, queryState: page.queryState })
    } catch (error) {
      if (wait > LONGEST_WAIT || !isListChanged(error)) throw error
      await pause(core.page.clock, wait, core.lifetime)
      return readRows(core, length, stillShown, 2 * wait)
    }
    page = { ...page, items: withoutRepeats(items, page.items) }
  }
  return page
}

/** Without an open message that is only kept. */
export function listedRows({ rows, keptRow }: MailState): MailMessage[] {
  return keptRow === null ? rows : rows.filter(({ id }) => id !== keptRow)
}

/** The shown rows with what the server says now. The open message stays in a list that it left by being read. */
export function withFreshRows(
  { rows, keptRow, opened, reverse }: MailState,
  fresh: MailMessage[],
): Pick<MailState, 'rows' | 'keptRow' | 'opened'> {
  const index = rows.findIndex(({ id }) => id === keptRow)
  const kept = rows[index]
  const below = fresh.findIndex(({ id }) => id === rows[index - 1]?.id) + 1
  const wanted = kept ? withRow(fresh, kept, reverse, below) : fresh
  const shown = reuse(rows, wanted)
  const news = shown.find((row) => row.id === opened?.id && !rows.includes(row))
  return {
    rows: shown,
    keptRow: wanted === fresh ? null : keptRow,
    opened: opened && news ? withStateOf(opened, news) : opened,
  }
}

function withStateOf(message: MailMessage, row: MailMessage): MailMessage {
  const { keywords, unread, star, isDraft, mailboxIds, folder, labels } = row
  return { ...message, keywords, unread, star, isDraft, mailboxIds, folder, labels }
}

function abortable(run: (signal: AbortSignal) => unknown): () => void {
  const controller = new AbortController()
  run(controller.signal)
  return () => controller.abort()
}
