import type { FileItem, FilePage, FolderName } from '../../shared/files/files.ts'
import { FILE_SORTS } from '../../shared/files/files.ts'
import { initialAccount } from '../api/initial-account.ts'
import type { FilesSource } from '../api/files-source.ts'
import { ApiError } from '../api/request.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { downloadLocation, startDownload } from '../lib/start-download.ts'
import { Store } from '../lib/store.ts'
import { Task } from '../lib/task.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'
import { workspaceScope } from '../workspace/account.ts'
import { type Listing, PagedList } from '../workspace/paged-list.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { FileDialog, FilePlace, OpenFileDialog } from './file-dialog.ts'
import { compareFiles } from './file-names.ts'
import { FileLibrary } from './library/file-library.ts'
import type { FileCollectionName, FilesView } from './view.ts'

interface FilesState {
  view: FilesView
  /** The way to the shown folder, known before the folder has come. Until then its name can be missing. */
  path: FolderName[]
  /** The item whose details are shown. */
  open: FileItem | null
  /** One that was shown before the page was left, until it is there. */
  openingId: string | null
  /** Several items are being picked. */
  selecting: boolean
  selection: FileItem[]
  /** Items to be pasted into another folder of the account. */
  clipboard: FileClipboard | null
  dialog: OpenFileDialog | null
  /** Uploads that go on while something else is done. */
  hiddenDialogs: OpenFileDialog[]
}

interface FileClipboard {
  mode: 'copy' | 'cut'
  items: FileItem[]
}

/** Where the user was, while the page stays open. */
interface FilesNavigationState extends Pick<FilesState, 'view' | 'path'> {
  selected: string | null
}

export const MOST_SELECTED = 200

const TYPING_PAUSE = 180
const LOOK_INTERVAL = 20_000

const NOTHING_OPEN = { open: null, openingId: null, selecting: false, selection: [] }

/** The files of the sign-in: which are listed, and what is done with them. */
export class Files extends Store<FilesState> {
  readonly workspace: Workspace
  readonly list: PagedList<FileItem, FilePage>
  readonly library: FileLibrary
  /** One at a time; its target is the id of the file. */
  readonly downloads: Task
  #opened = 0

  constructor(workspace: Workspace) {
    const { source } = workspace.account.state
    const scope = workspaceScope(source)
    const memory = openNavigationMemory<FilesNavigationState>(scope, 'files')
    const { view, path, selected } = savedOf(memory.saved, source.files)
    const list = new PagedList<FileItem, FilePage>(workspace.environment, {
      errorMessages: { first: 'Files could not load.', more: 'More files could not load.' },
    })
    const libraryOf = (accountId: string) => JSON.stringify([scope, accountId])
    const library = new FileLibrary(libraryOf(view.accountId))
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
      () => [this.state.view, this.state.path, this.state.open, this.state.openingId],
      (view, path, open, openingId) => memory.save({ view, path, selected: open?.id ?? openingId }),
    )
    this.effect(
      () => [this.state.view.accountId],
      (accountId) => library.open(libraryOf(accountId)),
    )
    this.effect(
      () => [this.state.view, this.source],
      ({ query }) => {
        const listing = this.#listing()
        if (!listing) return
        list.open(listing, query ? TYPING_PAUSE : 0)
        return () => list.close()
      },
    )
    this.effect(
      () => [this.#collected().join(' ')],
      () => {
        if (list.state.position) this.refresh()
      },
    )
    // Others work in the same folder.
    this.effect(
      () => [workspace.navigation.state.section === 'files'],
      (isShown) => {
        if (!isShown) return
        if (list.state.position) this.#reload().catch(() => list.state.position || list.reopen())
        return pollWhileVisible(workspace.environment, LOOK_INTERVAL, list.sync)
      },
    )
    this.effect(
      () => [list.state.lastPage],
      (page) => {
        if (page && this.state.view.collection === 'folder') this.set({ path: page.breadcrumbs })
      },
    )
    this.effect(
      () => [list.state.rows, list.state.position === null, this.state.openingId],
      () => this.#followOpen(),
    )
  }

  override start(): () => void {
    const ends = [this.list.start(), this.library.start(), this.downloads.start(), super.start()]
    return () => {
      for (const end of ends) end()
    }
  }

  /** Absent in the sample mailbox and for accounts without files. */
  get source(): FilesSource | undefined {
    const { files } = this.workspace.account.state.source
    return files?.accounts.length ? files : undefined
  }

  /** The shown folder, or what stands for one in a collection; nothing until it has come. */
  get page(): FilePage | undefined {
    return this.list.state.lastPage
  }

  /** Shows other files. */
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

  /** Without an id it is the top. The way there is known at once where it leads through what is shown. */
  showFolder(id: string | null, name = ''): void {
    const { path } = this.state
    const place = path.findIndex((folder) => folder.id === id)
    const way = place >= 0 ? path.slice(0, place + 1) : id ? [...path, { id, name }] : []
    this.batch(() => {
      this.show({ collection: 'folder', folderId: id ?? '', query: '' })
      this.set({ path: way })
    })
  }

  /** What a press on an item does. */
  activate(item: FileItem): void {
    if (this.state.selecting) this.pick(item)
    else if (item.kind === 'folder') this.showFolder(item.id, item.name)
    else {
      this.openDetails(item)
      if (this.state.view.collection !== 'recent') this.library.opened(item.id)
    }
  }

  openDetails(item: FileItem): void {
    if (!this.downloads.state.busy) this.downloads.setError('')
    this.set({ open: item, openingId: null })
  }

  closeDetails = (): void => {
    this.set({ open: null, openingId: null })
  }

  /** Picks an item, or lets it go. */
  pick(item: FileItem): void {
    const { selection } = this.state
    const others = selection.filter(({ id }) => id !== item.id)
    this.set({ selection: others.length < selection.length ? others : [...others, item].slice(0, MOST_SELECTED) })
  }

  pickLoaded = (): void => {
    const { selection } = this.state
    const picked = new Set(selection.map(({ id }) => id))
    const others = this.list.state.rows.filter(({ id }) => !picked.has(id))
    this.set({ selection: [...selection, ...others].slice(0, MOST_SELECTED) })
  }

  /** Keeps items to be pasted elsewhere. On a phone their details would hide that, and the way there. */
  keep(mode: FileClipboard['mode'], items: FileItem[]): void {
    this.set({ clipboard: { mode, items }, selecting: false, open: null, openingId: null })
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

  openDialogIn({ accountId, page }: FilePlace, dialog: FileDialog): void {
    this.#opened++
    this.set({ dialog: { ...dialog, accountId, page, number: this.#opened } })
  }

  /** Lets the open dialog work on unseen. What it has done until now is seen. */
  hideDialog = (dialog: OpenFileDialog): void => {
    this.set({ dialog: null, hiddenDialogs: [...this.state.hiddenDialogs, dialog] })
    this.refresh()
  }

  /** Shows it again, unless another one is open. */
  showDialog = (dialog: OpenFileDialog): void => {
    if (!this.state.dialog)
      this.set({ dialog, hiddenDialogs: this.state.hiddenDialogs.filter((one) => one !== dialog) })
  }

  closeDialog = (): void => this.set({ dialog: null })

  /** Leaves an item that is gone. */
  left({ id, parentId }: FileItem): void {
    if (this.state.view.folderId === id) this.showFolder(parentId)
    else if (this.state.open?.id === id) this.closeDetails()
  }

  /** Closes the dialog after several items were moved or deleted: those are no longer picked, nor to be pasted. */
  settled(ids: string[]): void {
    const { selection, selecting, clipboard } = this.state
    const left = (items: FileItem[]) => items.filter(({ id }) => !ids.includes(id))
    const picked = left(selection)
    const cut = clipboard?.mode === 'cut' ? left(clipboard.items) : undefined
    this.batch(() => {
      this.set({ selection: picked, selecting: selecting && picked.length > 0 })
      if (cut) this.set({ clipboard: cut.length > 0 ? { mode: 'cut', items: cut } : null })
      this.changed('')
    })
  }

  /** Closes the dialog after a change, and shows what that has left. */
  changed(notice: string): void {
    this.closeDialog()
    this.refresh()
    if (notice) this.workspace.notices.notify(notice, 'nav')
  }

  /** Asks anew for the list, as long as it is. */
  refresh = (): void => {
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
    const place = downloadLocation('in your browser downloads')
    if (isStarted) this.workspace.notices.notify(`Download started. Progress and cancellation are ${place}.`, 'nav')
  }

  /** The ids of the shown collection, in its order. */
  #collected(): string[] {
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
    if (collection !== 'folder') return { name, page: (_, signal) => this.#collection(source, signal) }
    return {
      name,
      page: async (place, signal = this.lifetime) => {
        try {
          return await source.list(accountId, { parentId, ...order, ...place }, signal)
        } catch (error) {
          if (error instanceof ApiError && this.state.view === view) this.#notListed(error)
          throw error
        }
      },
    }
  }

  #notListed({ code, status }: ApiError): void {
    if (code === 'FILE_SORT_UNAVAILABLE' && this.state.view.sort !== 'name') this.show({ sort: 'name' })
    // The folder is gone, or its owner shares it no more.
    if (status === 403 || status === 404) {
      this.closeDetails()
      const { position, rows } = this.list.state
      if (position || rows.length > 0) this.list.clear()
    }
  }

  /** Favorites or recent files, as if they lay in a folder. */
  async #collection(source: FilesSource, signal = this.lifetime): Promise<FilePage> {
    const { accountId, collection, query, sort, descending } = this.state.view
    const ids = this.#collected()
    const { items, unavailable, writable, uploadLimit } = await source.collection(accountId, ids, signal)
    if (!signal.aborted) this.library.prune(unavailable)
    const words = query.trim().toLocaleLowerCase()
    const found = items.filter(({ name }) => name.toLocaleLowerCase().includes(words))
    const byPlace = (one: FileItem, other: FileItem) => ids.indexOf(one.id) - ids.indexOf(other.id)
    const byOrder = (one: FileItem, other: FileItem) => compareFiles(one, other, sort, descending)
    return {
      writable,
      uploadLimit,
      mayCreate: false,
      canUpload: false,
      items: found.sort(collection === 'recent' ? byPlace : byOrder),
      folder: null,
      breadcrumbs: [],
      queryState: '',
      total: found.length,
      nextPosition: null,
      sortOptions: [...FILE_SORTS],
    }
  }

  #reload(): Promise<boolean> {
    const { view } = this.state
    return this.list.reload(this.list.state.rows.length, () => this.state.view === view)
  }

  /** Details stay open, and true, for as long as their item is there. */
  #followOpen(): (() => void) | undefined {
    const { open, openingId, view } = this.state
    const { source } = this
    const id = open?.id ?? openingId
    const { rows, position } = this.list.state
    if (!id || !source) return undefined
    const listed = rows.find((row) => row.id === id)
    if (listed) {
      if (listed !== open) this.set({ open: listed, openingId: null })
      return undefined
    }
    if (!position) return undefined
    return this.request(
      (signal) => source.inspect(view.accountId, id, signal),
      (item) => {
        const hasLeft = view.collection === 'folder' && item.parentId !== (view.folderId || null)
        if (hasLeft) this.closeDetails()
        else this.set({ open: item, openingId: null })
      },
      (error) => {
        if (error instanceof ApiError && error.status === 404) this.closeDetails()
      },
    )
  }
}

/** What was remembered, unless its account is gone. */
function savedOf(saved: FilesNavigationState | undefined, files?: FilesSource): FilesNavigationState {
  const accountId = initialAccount(files, saved?.view.accountId)?.id ?? ''
  if (saved && accountId && accountId === saved.view.accountId) return saved
  const view: FilesView = { accountId, collection: 'folder', folderId: '', query: '', sort: 'name', descending: false }
  return { view, path: [], selected: null }
}
