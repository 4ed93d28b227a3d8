import type { BirthdayPage, ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'

/** All loaded pages merged into one. */
interface BirthdayLoad extends BirthdayPage {
  incomplete: number
  firstPage: BirthdayPage
}

interface BirthdayState {
  pages: BirthdayLoad | null
  busy: boolean
  error: string
}

/** The number of contacts to check until the user asks for more. */
const BATCH_SIZE = 2500
const EMPTY_STATE: BirthdayState = { pages: null, busy: false, error: '' }

type FetchPage = (place: Parameters<ContactsSource['birthdays']>[1], signal: AbortSignal) => Promise<BirthdayPage>

/** The birthdays of an account's contacts. */
export class BirthdayList extends Store<BirthdayState> {
  readonly #repeatedPageError: string
  readonly #onChange: () => void
  #fetchPage: FetchPage | undefined
  #cancelLoading = () => {}

  /** `advice` tells the user what to do if the server repeats a page, for example "Refresh birthdays." */
  constructor(advice: string, onChange = () => {}) {
    super(EMPTY_STATE)
    this.#repeatedPageError = `The server repeated a contact page. ${advice}`
    this.#onChange = onChange
  }

  get items(): ContactBirthday[] {
    return this.state.pages?.items ?? []
  }

  /** Loads the birthdays of an account. The returned function clears them. */
  open(contacts: ContactsSource, accountId: string): () => void {
    this.#fetchPage = (place, signal) => contacts.birthdays(accountId, place, signal)
    this.#load(null)
    return () => {
      this.#cancelLoading()
      this.#fetchPage = undefined
      this.set(EMPTY_STATE)
    }
  }

  loadMore = (): void => {
    this.#load(this.state.pages)
  }

  /** Reloads at least as many contacts as before. The old birthdays stay visible until then. */
  refresh = (): void => {
    if (!this.state.busy) this.#load(null)
  }

  #load(from: BirthdayLoad | null): void {
    const fetchPage = this.#fetchPage
    if (!fetchPage) return
    const previous = this.state.pages
    this.#cancelLoading()
    this.set({ busy: true, error: '' })
    this.#cancelLoading = this.request(
      (signal) => this.#fetchPages(fetchPage, from, signal),
      (pages) => {
        this.set({ pages, busy: false })
        if (pages !== previous) this.#onChange()
      },
      (error) => this.set({ busy: false, error: errorMessage(error, 'Birthdays could not load.') }),
    )
  }

  /** Returns the previous birthdays if no contact has changed. */
  async #fetchPages(fetchPage: FetchPage, from: BirthdayLoad | null, signal: AbortSignal): Promise<BirthdayLoad> {
    const previous = this.state.pages
    const targetCount = from ? from.scanned + BATCH_SIZE : Math.max(BATCH_SIZE, previous?.scanned ?? 0)
    let pages = from
    do {
      const next = await fetchPage(pages ? positionAfter(pages) : {}, signal)
      signal.throwIfAborted()
      if (!pages && previous && isUnchanged(next, previous)) return previous
      const isRepeated = next.scanned <= 0 || Number(next.nextPosition) <= (pages?.nextPosition ?? 0)
      if (next.nextPosition !== null && isRepeated) throw new Error(this.#repeatedPageError)
      pages = mergePages(pages, next)
      if (from || !previous) this.set({ pages })
    } while (pages.nextPosition !== null && pages.scanned < targetCount)
    return pages
  }
}

function positionAfter({ nextPosition, state, queryState }: BirthdayLoad) {
  return { position: nextPosition ?? undefined, state, queryState }
}

/** Whether no contact has changed since the first page was loaded. */
function isUnchanged(page: BirthdayPage, { firstPage }: BirthdayLoad): boolean {
  return page.state === firstPage.state && page.queryState === firstPage.queryState
}

function mergePages(merged: BirthdayLoad | null, next: BirthdayPage): BirthdayLoad {
  return {
    ...next,
    firstPage: merged?.firstPage ?? next,
    items: [...(merged?.items ?? []), ...next.items],
    scanned: (merged?.scanned ?? 0) + next.scanned,
    incomplete: (merged?.incomplete ?? 0) + (next.incomplete ?? 0),
  }
}
