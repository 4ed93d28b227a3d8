import type { FileItem, FilePage, FolderName } from '../../shared/files/files.ts'
import { FILE_SORTS } from '../../shared/files/files.ts'
import { toSearchForm, toSearchText } from '../../shared/lib/search-form.ts'
import type { FilesSource } from '../api/files-source.ts'
import { initialAccount } from '../api/initial-account.ts'
import { ApiError } from '../api/request.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { downloadLocation, startDownload } from '../lib/start-download.ts'
import { Store } from '../lib/store.ts'
import { Task } from '../lib/task.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'
import { workspaceScope } from '../workspace/account.ts'
import { type Listing, PagedList } from '../workspace/paged-list.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { DialogContext, FileDialog, OpenFileDialog } from './file-dialog.ts'
import { compareFiles } from './file-names.ts'
import type { FileCollectionName, FilesView } from './files-view.ts'
import { FileLibrary } from './library/file-library.ts'

interface FilesState {
  view: FilesView
  /** The path of the current folder, even while it is still loading. Until it has loaded, its name may be empty. */
  path: FolderName[]
  /** The item whose details are open. */
  openItem: FileItem | null
  /** The id of the item whose details were open when the user left the section, until it has loaded. */
  openingId: string | null
  /** Whether the user is selecting several items. */
  selecting: boolean
  selection: FileItem[]
  /** Items to be pasted into another folder of the account. */
  clipboard: FileClipboard | null
  dialog: OpenFileDialog | null
  /** Uploads that continue in the background. */
  hiddenDialogs: OpenFileDialog[]
}

interface FileClipboard {
  mode: 'copy' | 'cut'
  items: FileItem[]
}

/** Where the user was in the files section. Remembered until the page is closed. */
interface FilesNavigationState extends Pick<FilesState, 'view' | 'path'> {
  selected: string | null
}

export const MAX_SELECTED = 200

const SEARCH_DELAY_MS = 180
const POLL_INTERVAL_MS = 20_000

const NOTHING_OPEN = { openItem: null, openingId: null, selecting: false, selection: [] }

/** The state of the files section, and the actions that change it. */
export class Files extends Store<FilesState> {
  readonly workspace: Workspace
  readonly list: PagedList<FileItem, FilePage>
  readonly library: FileLibrary
  /** Runs one download at a time. Its target is the id of the file. */
  readonly downloads: Task
  #dialogCount = 0

  constructor(workspace: Workspace) {
    const { source } = workspace.account.state
    const scope = workspaceScope(source)
    const memory = openNavigationMemory<FilesNavigationState>(scope, 'files')
    const { view, path, selected } = restoreState(memory.saved, source.files)
    const list = new PagedList<FileItem, FilePage>(workspace.environment, {
      errorMessages: { first: 'Files could not load.', more: 'More files could not load.' },
    })
    const libraryScope = (accountId: string) => JSON.stringify([scope, accountId])
    const library = new FileLibrary(libraryScope(view.accountId))
    super(
      { ...NOTHING_OPEN, view, path, openingId: selected, clipboard: null, dialog: null, hiddenDialogs: [] },
      workspace.account,
      workspace.navigation,
      list,
      library,
    )
    this.workspace = workspace
    this.list = list
    this.library = library
    this.downloads = new Task()

    this.effect(
      () => [this.source],
      (source) => {
        // The current account may no longer be shared with the user.
        const accountId = initialAccount(source, this.state.view.accountId)?.id
        if (accountId && accountId !== this.state.view.accountId) this.showAccount(accountId)
      },
    )
    this.effect(
      () => [this.state.view, this.state.path, this.state.openItem, this.state.openingId],
      (view, path, open, openingId) => memory.save({ view, path, selected: open?.id ?? openingId }),
    )
    this.effect(
      () => [this.state.view.accountId],
      (accountId) => library.open(libraryScope(accountId)),
    )
    this.#loadList()
    this.effect(
      () => [list.state.rows, list.state.position === null, this.state.openingId],
      () => this.#updateOpenItem(),
    )
  }

  /** Loads the current folder or collection, and keeps it up to date. */
  #loadList(): void {
    const { list } = this
    const { environment, navigation } = this.workspace
    this.effect(
      () => [this.state.view, this.source],
      ({ query }) => {
        const listing = this.#listing()
        if (!listing) return
        list.open(listing, query ? SEARCH_DELAY_MS : 0)
        return () => list.close()
      },
    )
    this.effect(
      () => [this.#collectionIds().join(' ')],
      () => {
        if (list.state.position) this.refresh()
      },
    )
    // Other people and programs may change the folder.
    this.effect(
      () => [navigation.state.section === 'files'],
      (isVisible) => {
        if (!isVisible) return
        if (list.state.position) this.#reload().catch(() => list.state.position || list.reopen())
        else list.sync()
        return pollWhileVisible(environment, POLL_INTERVAL_MS, list.sync)
      },
    )
    this.effect(
      () => [list.state.lastPage],
      (page) => {
        if (page && this.state.view.collection === 'folder') this.set({ path: page.breadcrumbs })
      },
    )
  }

  override start(): () => void {
    const stopFunctions = [this.list.start(), this.library.start(), this.downloads.start(), super.start()]
    return () => {
      for (const end of stopFunctions) end()
    }
  }

  /** Undefined in the sample mailbox, and if no account has files. */
  get source(): FilesSource | undefined {
    const { files } = this.workspace.account.state.source
    return files?.accounts.length ? files : undefined
  }

  /** The current folder or collection. Undefined until it has loaded. */
  get page(): FilePage | undefined {
    return this.list.state.lastPage
  }

  /** Changes what is listed, and closes the open item. */
  show(changes: Partial<FilesView>): void {
    this.set({ ...NOTHING_OPEN, view: { ...this.state.view, ...changes } })
  }

  showAccount(accountId: string): void {
    this.batch(() => {
      this.show({ accountId, collection: 'folder', folderId: '', query: '' })
      this.set({ path: [], clipboard: null })
    })
  }

  showCollection(collection: FileCollectionName): void {
    this.batch(() => {
      this.show({ collection, folderId: '', query: '' })
      this.set({ path: [] })
    })
  }

  /**
   * Opens a folder, or the top level if the id is null. If the folder is on the current path or in the current folder,
   * the new path is shown immediately.
   */
  showFolder(id: string | null, name = ''): void {
    const { path } = this.state
    const index = path.findIndex((folder) => folder.id === id)
    const newPath = index >= 0 ? path.slice(0, index + 1) : id ? [...path, { id, name }] : []
    this.batch(() => {
      this.show({ collection: 'folder', folderId: id ?? '', query: '' })
      this.set({ path: newPath })
    })
  }

  /** Called when the user clicks an item. */
  activate(item: FileItem): void {
    if (this.state.selecting) this.toggleSelected(item)
    else if (item.kind === 'folder') this.showFolder(item.id, item.name)
    else {
      this.openDetails(item)
      if (this.state.view.collection !== 'recent') this.library.opened(item.id)
    }
  }

  openDetails(item: FileItem): void {
    if (!this.downloads.state.busy) this.downloads.setError('')
    this.set({ openItem: item, openingId: null })
  }

  closeDetails = (): void => {
    this.set({ openItem: null, openingId: null })
  }

  /** Selects or deselects an item. */
  toggleSelected(item: FileItem): void {
    const { selection } = this.state
    const others = selection.filter(({ id }) => id !== item.id)
    this.set({ selection: others.length < selection.length ? others : [...others, item].slice(0, MAX_SELECTED) })
  }

  selectLoaded = (): void => {
    const { selection } = this.state
    const selectedIds = new Set(selection.map(({ id }) => id))
    const others = this.list.state.rows.filter(({ id }) => !selectedIds.has(id))
    this.set({ selection: [...selection, ...others].slice(0, MAX_SELECTED) })
  }

  endSelection = (): void => this.set({ selecting: false, selection: [] })

  /**
   * Puts items on the clipboard. Closes the details, which would hide the clipboard and the other folders on a phone.
   */
  setClipboard(mode: FileClipboard['mode'], items: FileItem[]): void {
    this.set({ clipboard: { mode, items }, selecting: false, openItem: null, openingId: null })
  }

  paste = (): void => {
    const { clipboard } = this.state
    if (!clipboard || !this.page?.mayCreate) return
    const { mode, items } = clipboard
    if (mode === 'cut') this.openDialog({ kind: 'selection', items })
    else this.openDialog({ kind: 'copy', items, parentId: this.page.folder?.id ?? null, duplicate: false })
  }

  openDialog(dialog: FileDialog): void {
    const { page } = this
    if (page) this.openDialogIn({ accountId: this.state.view.accountId, page }, dialog)
  }

  openDialogIn({ accountId, page }: DialogContext, dialog: FileDialog): void {
    this.#dialogCount++
    this.set({ dialog: { ...dialog, accountId, page, number: this.#dialogCount } })
  }

  /** Continues an upload in the background. The list shows what was uploaded until now. */
  hideDialog = (dialog: OpenFileDialog): void => {
    this.set({ dialog: null, hiddenDialogs: [...this.state.hiddenDialogs, dialog] })
    this.refresh()
  }

  /** Shows a background upload again, unless another dialog is open. */
  showDialog = (dialog: OpenFileDialog): void => {
    if (!this.state.dialog)
      this.set({ dialog, hiddenDialogs: this.state.hiddenDialogs.filter((one) => one !== dialog) })
  }

  closeDialog = (): void => this.set({ dialog: null })

  /** Leaves a deleted folder, or closes the details of a deleted file. */
  leaveRemoved({ id, parentId }: FileItem): void {
    if (this.state.view.folderId === id) this.showFolder(parentId)
    else if (this.state.openItem?.id === id) this.closeDetails()
  }

  /**
   * Closes the dialog after several items were moved or deleted, and removes these from the selection and the
   * clipboard.
   */
  finishSelection(ids: string[]): void {
    const { selection, selecting, clipboard } = this.state
    const remaining = (items: FileItem[]) => items.filter(({ id }) => !ids.includes(id))
    const stillSelected = remaining(selection)
    const cut = clipboard?.mode === 'cut' ? remaining(clipboard.items) : undefined
    this.batch(() => {
      this.set({ selection: stillSelected, selecting: selecting && stillSelected.length > 0 })
      if (cut) this.set({ clipboard: cut.length > 0 ? { mode: 'cut', items: cut } : null })
      this.finishDialog('')
    })
  }

  /** Closes the dialog after a change, and updates the list. */
  finishDialog(notice: string): void {
    this.closeDialog()
    this.refresh()
    if (notice) this.workspace.notices.notify(notice, 'nav')
  }

  /** Reloads all rows that were loaded before. */
  refresh = (): void => {
    this.downloads.setError('')
    if (this.list.state.error || !this.list.state.position) this.list.reopen()
    else this.#reload().catch(() => this.list.reopen())
  }

  async download(item: FileItem): Promise<void> {
    const { source } = this
    const { accountId } = this.state.view
    if (!source || !item.downloadable) return
    const isStarted = await this.downloads.run(
      async (signal) => {
        const link = await source.download(accountId, item, signal)
        signal.throwIfAborted()
        startDownload(link)
      },
      'The file could not download.',
      item.id,
    )
    const location = downloadLocation('in your browser downloads')
    if (isStarted) this.workspace.notices.notify(`Download started. Progress and cancellation are ${location}.`, 'nav')
  }

  /** The ids of the files in the current collection, in its order. */
  #collectionIds(): string[] {
    const { favorites, recent } = this.library.state.value
    const { collection } = this.state.view
    if (collection === 'folder') return []
    return collection === 'favorites' ? favorites : recent.map(({ id }) => id)
  }

  #listing(): Listing<FilePage> | undefined {
    const { source } = this
    const { view } = this.state
    if (!source) return undefined
    const { accountId, collection, folderId: parentId, ...order } = view
    const name = JSON.stringify(view)
    if (collection !== 'folder') return { name, page: (_, signal) => this.#readCollection(source, signal) }
    return {
      name,
      page: async (place, signal = this.lifetime) => {
        try {
          return await source.list(accountId, { parentId, ...order, ...place }, signal)
        } catch (error) {
          if (error instanceof ApiError && this.state.view === view) this.#handleListError(error)
          throw error
        }
      },
    }
  }

  #handleListError({ code, status }: ApiError): void {
    if (code === 'FILE_SORT_UNAVAILABLE' && this.state.view.sort !== 'name') this.show({ sort: 'name' })
    // The folder was deleted or is no longer shared.
    if (status === 403 || status === 404) {
      this.closeDetails()
      const { position, rows } = this.list.state
      if (position || rows.length > 0) this.list.clear()
    }
  }

  /** Reads the favorites or the recent files, in the form of a folder. */
  async #readCollection(source: FilesSource, signal = this.lifetime): Promise<FilePage> {
    const { accountId, collection, query, sort, descending } = this.state.view
    const ids = this.#collectionIds()
    const { items, unavailable, writable, uploadLimit } = await source.collection(accountId, ids, signal)
    if (!signal.aborted) this.library.prune(unavailable)
    const text = toSearchText(query)
    const matches = items.filter(({ name }) => toSearchForm(name).includes(text))
    const byCollectionOrder = (one: FileItem, other: FileItem) => ids.indexOf(one.id) - ids.indexOf(other.id)
    const bySort = (one: FileItem, other: FileItem) => compareFiles(one, other, sort, descending)
    return {
      writable,
      uploadLimit,
      mayCreate: false,
      canUpload: false,
      items: matches.sort(collection === 'recent' ? byCollectionOrder : bySort),
      folder: null,
      breadcrumbs: [],
      queryState: '',
      total: matches.length,
      nextPosition: null,
      sortOptions: [...FILE_SORTS],
    }
  }

  #reload(): Promise<boolean> {
    const { view } = this.state
    return this.list.reload(this.list.state.rows.length, () => this.state.view === view)
  }

  /** Keeps the open details up to date, and closes them once their item is gone. */
  #updateOpenItem(): (() => void) | undefined {
    const { openItem, openingId, view } = this.state
    const { source } = this
    const id = openItem?.id ?? openingId
    const { rows, position } = this.list.state
    if (!id || !source) return undefined
    const row = rows.find((row) => row.id === id)
    if (row) {
      if (row !== openItem) this.set({ openItem: row, openingId: null })
      return undefined
    }
    if (!position) return undefined
    return this.request(
      (signal) => source.inspect(view.accountId, id, signal),
      (item) => {
        const wasMoved = view.collection === 'folder' && item.parentId !== (view.folderId || null)
        if (wasMoved) this.closeDetails()
        else this.set({ openItem: item, openingId: null })
      },
      (error) => {
        if (error instanceof ApiError && error.status === 404) this.closeDetails()
      },
    )
  }
}

/** Returns the saved state, or the default if its account is no longer available. */
function restoreState(saved: FilesNavigationState | undefined, files?: FilesSource): FilesNavigationState {
  const accountId = initialAccount(files, saved?.view.accountId)?.id ?? ''
  if (saved && accountId && accountId === saved.view.accountId) return saved
  const view: FilesView = { accountId, collection: 'folder', folderId: '', query: '', sort: 'name', descending: false }
  return { view, path: [], selected: null }
}
