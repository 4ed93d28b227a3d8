import type { AddressBookItem, ContactPage, ContactSummary } from '../../shared/contacts/contacts.ts'
import { findContactByAddress, loadContactPage } from '../api/contact-pages.ts'
import type { ContactsSource } from '../api/contacts-source.ts'
import { initialAccount } from '../api/initial-account.ts'
import { ApiError } from '../api/request.ts'
import { errorMessage } from '../lib/error-message.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { Store } from '../lib/store.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'
import { workspaceScope } from '../workspace/account.ts'
import { type Listing, PagedList } from '../workspace/paged-list.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import { type ContactsView, NO_FILTERS } from './contacts-view.ts'
import type { ContactForm } from './editor/contact-form.ts'

interface ContactsState {
  view: ContactsView
  /** Whether a sorted list has alphabetical headings. */
  grouped: boolean
  /** The address books of the current account. */
  books: AddressBookItem[]
  booksLoaded: boolean
  booksError: string
  /** The contact that is displayed next to the list. */
  open: ContactSummary | null
  /** The selected contacts, in the order in which they were selected. Null if the checkboxes are hidden. */
  selection: ContactSummary[] | null
  /** The contact that is being loaded to open it. */
  opening: ContactTarget | null
  openingError: string
  /** The progress while the server loads the contacts of a sorted list or a search. */
  preparing: Pick<ContactPage, 'scanned' | 'sourceTotal'> | null
  dialog: ContactDialog | null
  /** The open import or export. A running import can be hidden. */
  transfer: { selection?: ContactSummary[]; isHidden?: boolean } | null
  /** Increased when contacts have changed, so that components load them again. */
  revision: number
}

export type ContactDialog =
  | { name: 'options' }
  | { name: 'books' }
  | { name: 'share'; contact: ContactSummary }
  /** An export while an import is running in the background. */
  | { name: 'export'; selection: ContactSummary[] }
  | { name: 'bulk'; selection: ContactSummary[] }
  | { name: 'duplicates' }
  | { name: 'merge'; selection?: ContactSummary[] }
  | { name: 'related-mail'; contact: ContactSummary }
  | { name: 'related-events'; contact: ContactSummary }
  /** Without an id, the editor creates a contact. */
  | { name: 'editor'; id?: string; kind: 'individual' | 'group'; fields?: Partial<ContactForm> }

interface ContactTarget {
  accountId: string
  id: string
  uid?: string
  /** Whether the contact is already open. If so, it stays open if it can't be loaded. */
  isReload?: boolean
}

/** The user's position, which is remembered until the page is closed. */
interface SavedView extends Pick<ContactsState, 'view' | 'grouped'> {
  openId: string | null
}

const SEARCH_DELAY_MS = 250
const PRELOAD_DELAY_MS = 3000
const SYNC_INTERVAL_MS = 60_000
export const MAX_SELECTED = 200

/** The state of the contacts section: the list, the open contact and the dialogs. */
export class Contacts extends Store<ContactsState> {
  readonly workspace: Workspace
  readonly list: PagedList<ContactSummary, ContactPage>
  /** The contact that the user has opened in another section. */
  requestedId = ''
  /** Whether contacts have changed since the open one was loaded. */
  #isOutdated = false
  /** The number of automatic attempts to load the address books. */
  #bookRetries = 0

  constructor(workspace: Workspace) {
    const { source } = workspace.account.state
    const memory = openNavigationMemory<SavedView>(workspaceScope(source), 'contacts')
    const { view, grouped = false, openId } = restoreView(memory.saved, source.contacts)
    const opening = openId ? { accountId: view.accountId, id: openId } : null
    super(
      {
        view,
        grouped,
        books: [],
        booksLoaded: false,
        booksError: '',
        open: null,
        selection: null,
        opening,
        openingError: '',
        preparing: null,
        dialog: null,
        transfer: null,
        revision: 0,
      },
      workspace.account,
      workspace.navigation,
    )
    this.workspace = workspace
    this.list = new PagedList(workspace.environment, {
      errorMessages: { first: 'Contacts could not load.', more: 'More contacts could not load.' },
    })
    this.effect(
      () => [this.source],
      (source) => {
        // The current account may no longer be shared with the user.
        const accountId = initialAccount(source, this.state.view.accountId)?.id
        if (accountId && accountId !== this.state.view.accountId) this.showAccount(accountId)
      },
    )
    this.effect(
      () => [this.source],
      () => this.#registerCommands(),
    )
    this.effect(
      () => [this.state.view, this.state.grouped, this.state.open, this.state.opening],
      (view, grouped, open, opening) => memory.save({ view, grouped, openId: open?.id ?? opening?.id ?? null }),
    )
    this.effect(
      () => [this.source, this.state.view.accountId],
      () => workspace.environment.clock.after(PRELOAD_DELAY_MS, () => this.#preload()),
    )
    this.#loadWhenVisited()
  }

  /** Loads the address books and contacts when the user opens this section, and keeps them up to date. */
  #loadWhenVisited(): void {
    const { environment, navigation } = this.workspace
    let wasVisited = false
    const isVisited = () => {
      wasVisited ||= navigation.state.section === 'contacts'
      return wasVisited
    }
    const isNeeded = () => isVisited() || this.state.dialog !== null || this.state.transfer !== null

    this.effect(
      () => [isNeeded() && this.source, this.state.view.accountId, this.state.revision, this.#bookRetries],
      (source, accountId) => (source ? this.#loadBooks(source, accountId) : undefined),
    )
    this.effect(
      () => [isVisited() && this.source, this.state.view],
      (source, { query, category }) => {
        const listing = source && this.#listing()
        if (!listing) return
        this.list.open(listing, query || category ? SEARCH_DELAY_MS : 0)
        return () => this.list.close()
      },
    )
    this.effect(
      // A dialog may be closed after a response never arrived, although its contact was saved.
      () => [navigation.state.section === 'contacts', this.state.dialog !== null],
      (isShown, hasDialog) => {
        if (!isShown) return
        if (!hasDialog) this.#sync()
        return pollWhileVisible(environment, SYNC_INTERVAL_MS, () => this.#sync())
      },
    )
    this.effect(
      () => [isVisited() && this.source, this.state.opening],
      (source, opening) => (source && opening ? this.#loadContact(source, opening) : undefined),
    )
  }

  override start(): () => void {
    const stops = [this.list.start(), super.start()]
    return () => {
      for (const end of stops) end()
    }
  }

  /** Undefined for the sample mailbox and accounts without contacts. */
  get source(): ContactsSource | undefined {
    const { contacts } = this.workspace.account.state.source
    return contacts?.accounts.length ? contacts : undefined
  }

  /** Whether contacts in the current account can be changed. */
  get writable(): boolean {
    const account = this.source?.accounts.find(({ id }) => id === this.state.view.accountId)
    return this.source?.writable === true && account?.readOnly === false
  }

  get mayAdd(): boolean {
    return this.writable && this.state.books.some(({ myRights }) => myRights.mayWrite)
  }

  mayEdit({ addressBookIds }: ContactSummary): boolean {
    const { books } = this.state
    return this.writable && addressBookIds.every((id) => books.some((book) => book.id === id && book.myRights.mayWrite))
  }

  /** Changes the list and closes the open contact. */
  show(changes: Partial<ContactsView>): void {
    const view = { ...this.state.view, ...changes }
    this.set({ view, open: null, selection: null, opening: null, openingError: '' })
  }

  /** Resets the address book and category, which don't exist in other accounts. */
  showAccount(accountId: string, changes?: Partial<ContactsView>): void {
    if (accountId !== this.state.view.accountId) this.set({ books: [], booksLoaded: false })
    this.show({ accountId, bookId: '', category: '', uncategorized: false, ...changes })
  }

  open(contact: ContactSummary): void {
    this.#isOutdated = false
    this.set({ open: contact, opening: null, openingError: '' })
  }

  close = (): void => {
    this.set({ open: null, opening: null, openingError: '' })
  }

  /** Opens a contact that may not be in the list. */
  openById(target: ContactTarget): void {
    this.set({ opening: target, openingError: '' })
  }

  /** Loads everything again after contacts were changed. */
  refresh = (): void => {
    const { open, revision, view } = this.state
    this.set({ revision: revision + 1, ...(open && { opening: { accountId: view.accountId, id: open.id } }) })
    this.reload()
  }

  /**
   * Opens the saved contact. If it is new, the list shows all contacts, or still the same address book if the contact
   * is in it.
   */
  handleSaved(id: string, newContact?: ContactForm): void {
    const { bookId } = this.state.view
    if (newContact)
      this.show({
        ...NO_FILTERS,
        kind: newContact.contactKind === 'group' ? 'group' : '',
        bookId: newContact.addressBookIds.includes(bookId) ? bookId : '',
      })
    this.refresh()
    this.openById({ accountId: this.state.view.accountId, id })
    this.workspace.notices.notify('Contact saved.', 'nav')
  }

  handleDeleted(): void {
    this.close()
    this.refresh()
    this.workspace.notices.notify('Contact deleted.', 'nav')
  }

  /** If an import is running, the export opens in another dialog. */
  export(selection: ContactSummary[]): void {
    this.set(this.state.transfer ? { dialog: { name: 'export', selection } } : { transfer: { selection } })
  }

  handleBulkChange(): void {
    this.set({ selection: null })
    this.refresh()
  }

  /**
   * Selects or deselects a contact. With `isRange`, selects all contacts between the last selected one and this one.
   */
  toggleSelected(contact: ContactSummary, isRange = false): void {
    const { selection } = this.state
    if (!selection) return
    const range = isRange ? this.#range(selection.at(-1), contact) : [contact]
    const others = selection.filter((other) => !range.some(({ id }) => id === other.id))
    const isDeselected = !isRange && others.length < selection.length
    this.set({ selection: isDeselected ? others : [...others, ...range].slice(0, MAX_SELECTED) })
  }

  /** The contacts from one to another. The latter is at the end, because the next range starts there. */
  #range(from: ContactSummary | undefined, to: ContactSummary): ContactSummary[] {
    const { rows } = this.list.state
    const [first, last] = [from, to].map((end) => rows.findIndex(({ id }) => id === end?.id)).sort((a, b) => a - b)
    const rowsBetween = first! < 0 ? [] : rows.slice(first, last! + 1)
    return [...rowsBetween.filter(({ id }) => id !== to.id), to]
  }

  selectLoaded = (): void => this.set({ selection: this.list.state.rows.slice(0, MAX_SELECTED) })

  /** Shows all address books, since the current one may be deleted and new ones should be visible. */
  handleBooksChange = (): void => {
    if (this.state.view.bookId) this.show({ bookId: '' })
    this.refresh()
  }

  /** Loads the list again, with as many contacts as before. */
  reload = (): void => {
    const { view } = this.state
    const listing = this.#listing()
    if (!listing) return
    if (this.list.state.error || !this.list.state.position) this.list.open(listing)
    else
      this.list.reload(this.list.state.rows.length, () => this.state.view === view).catch(() => this.list.open(listing))
  }

  /** Loads changes by other devices and users. */
  async #sync(): Promise<void> {
    if (this.state.booksError) {
      this.#bookRetries++
      this.set({ booksError: '' })
    }
    // The rows can't be compared, because they don't contain all fields of the contacts.
    const previousState = this.list.state.lastPage?.state
    await this.list.sync()
    const { open, opening, view } = this.state
    if (this.list.state.lastPage?.state !== previousState) this.#isOutdated = true
    if (open && !opening && this.#isOutdated) this.openById({ accountId: view.accountId, id: open.id, isReload: true })
  }

  #registerCommands(): (() => void) | undefined {
    const { commands, navigation } = this.workspace
    const { source } = this
    if (!source) return undefined
    const openContact: WorkspaceCommands['openContact'] = (accountId, id, uid) => {
      if (source.accounts.some((account) => account.id === accountId)) this.showAccount(accountId, NO_FILTERS)
      this.requestedId = id
      this.openById({ accountId, id, uid })
      navigation.show('contacts')
    }
    const openContacts: WorkspaceCommands['openContacts'] = (accountId) => {
      this.showAccount(accountId, NO_FILTERS)
      navigation.show('contacts')
    }
    commands.set({ openContact, openContacts, addContact: (person) => this.#addContact(person) })
    return () => commands.set({ openContact: undefined, openContacts: undefined, addContact: undefined })
  }

  async #addContact({ name, email }: { name: string; email: string }): Promise<void> {
    const { source, workspace } = this
    if (!source) return
    const open = async () => {
      const match = await findContactByAddress(source, email, this.lifetime)
      if (match) workspace.commands.state.openContact?.(match.accountId, match.contact.id)
      else {
        // The user may have looked at the contacts of somebody else.
        const ownId = initialAccount(source)?.id
        if (ownId && ownId !== this.state.view.accountId) this.showAccount(ownId)
        const { blankEmail } = await import('./editor/contact-form.ts')
        const fields = { name: name === email ? '' : name, emails: [{ ...blankEmail(), address: email }] }
        this.set({ dialog: { name: 'editor', kind: 'individual', fields } })
      }
    }
    await workspace.attempt(open).catch(() => {})
  }

  #listing(): Listing<ContactPage> | undefined {
    const { source } = this
    const { view } = this.state
    if (!source) return undefined
    const { accountId, ...query } = view
    const { clock } = this.workspace.environment
    const onProgress = (preparing: ContactPage) => {
      // A complete list stays visible until the new one is ready.
      if (this.state.view !== view || this.list.state.position) return
      this.set({ preparing })
      if (preparing.items.length > 0) this.list.set({ rows: preparing.items, outdated: false })
    }
    let lastPage: ContactPage | undefined
    return {
      name: JSON.stringify(view),
      page: async ({ position, queryState }, signal = this.lifetime) => {
        // Later pages belong to the same sorted list on the server.
        const continuation = position ? { position, queryState, state: lastPage?.state, viewId: lastPage?.viewId } : {}
        try {
          lastPage = await loadContactPage(source, accountId, { ...query, ...continuation }, signal, {
            clock,
            onProgress,
          })
          return lastPage
        } finally {
          if (this.state.view === view && this.state.preparing) this.set({ preparing: null })
        }
      },
    }
  }

  /** Lets the server load all contacts in advance, so that the first search is fast. */
  #preload(): void {
    const { source, lifetime } = this
    // Errors are ignored, because the contacts are loaded again when they are needed.
    if (source) loadContactPage(source, this.state.view.accountId, { sort: 'closest' }, lifetime).catch(() => {})
  }

  #loadBooks(source: ContactsSource, accountId: string): () => void {
    this.set({ booksError: '' })
    return this.request(
      (signal) => source.books(accountId, signal),
      (books) => {
        this.set({ books, booksLoaded: true, booksError: '' })
        const { bookId } = this.state.view
        if (bookId && !books.some(({ id, myRights }) => id === bookId && myRights.mayRead)) this.show({ bookId: '' })
      },
      (error) => this.set({ booksError: errorMessage(error, 'Address books could not load.') }),
    )
  }

  #loadContact(source: ContactsSource, { accountId, id, uid, isReload }: ContactTarget): (() => void) | undefined {
    if (!source.accounts.some((account) => account.id === accountId)) {
      this.set({ openingError: 'This contact account is no longer available.' })
      return undefined
    }
    return this.request(
      (signal) => source.card(accountId, id, uid, signal),
      (contact) => this.open(contact),
      (error) => {
        // If the open contact was deleted or merged into another one, just close it.
        const isDeleted = error instanceof ApiError && error.code === 'CONTACT_GONE' && this.state.open?.id === id
        if (isDeleted) this.close()
        else if (isReload) this.set({ opening: null })
        else this.set({ openingError: errorMessage(error, 'This contact could not open.'), open: null })
      },
    )
  }
}

/** The saved position, unless its account no longer exists. */
function restoreView(
  saved: SavedView | undefined,
  contacts?: ContactsSource,
): Partial<SavedView> & Pick<SavedView, 'view'> {
  const accountId = initialAccount(contacts, saved?.view.accountId)?.id ?? ''
  if (saved && accountId && accountId === saved.view.accountId) return saved
  return { view: { ...NO_FILTERS, accountId, sort: 'updated' } }
}
