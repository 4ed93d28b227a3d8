import type { BirthdayPage, ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'

/** All loaded pages merged into one. */
interface MergedPages extends BirthdayPage {
  incomplete: number
  firstPage: BirthdayPage
}

interface BirthdayState {
  data: MergedPages | null
  busy: boolean
  error: string
}

/** The number of contacts to check until the user asks for more. */
const BATCH_SIZE = 2500
const EMPTY_STATE: BirthdayState = { data: null, busy: false, error: '' }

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
    return this.state.data?.items ?? []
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
    this.#load(this.state.data)
  }

  /** Reloads at least as many contacts as before. The old birthdays stay visible until then. */
  refresh = (): void => {
    if (!this.state.busy) this.#load(null)
  }

  #load(from: MergedPages | null): void {
    const fetchPage = this.#fetchPage
    if (!fetchPage) return
    const previous = this.state.data
    this.#cancelLoading()
    this.set({ busy: true, error: '' })
    this.#cancelLoading = this.request(
      (signal) => this.#fetchPages(fetchPage, from, signal),
      (data) => {
        this.set({ data, busy: false })
        if (data !== previous) this.#onChange()
      },
      (error) => this.set({ busy: false, error: errorMessage(error, 'Birthdays could not load.') }),
    )
  }

  /** Returns the previous birthdays if no contact has changed. */
  async #fetchPages(fetchPage: FetchPage, from: MergedPages | null, signal: AbortSignal): Promise<MergedPages> {
    const previous = this.state.data
    const targetCount = from ? from.scanned + BATCH_SIZE : Math.max(BATCH_SIZE, previous?.scanned ?? 0)
    let data = from
    do {
      const next = await fetchPage(data ? positionAfter(data) : {}, signal)
      signal.throwIfAborted()
      if (!data && previous && isUnchanged(next, previous)) return previous
      const isRepeated = next.scanned <= 0 || Number(next.nextPosition) <= (data?.nextPosition ?? 0)
      if (next.nextPosition !== null && isRepeated) throw new Error(this.#repeatedPageError)
      data = mergePages(data, next)
      if (from || !previous) this.set({ data })
    } while (data.nextPosition !== null && data.scanned < targetCount)
    return data
  }
}

function positionAfter({ nextPosition, state, queryState }: MergedPages) {
  return { position: nextPosition ?? undefined, state, queryState }
}

/** Whether no contact has changed since the first page was loaded. */
function isUnchanged(page: BirthdayPage, { firstPage }: MergedPages): boolean {
  return page.state === firstPage.state && page.queryState === firstPage.queryState
}

function mergePages(merged: MergedPages | null, next: BirthdayPage): MergedPages {
  return {
    ...next,
    firstPage: merged?.firstPage ?? next,
    items: [...(merged?.items ?? []), ...next.items],
    scanned: (merged?.scanned ?? 0) + next.scanned,
    incomplete: (merged?.incomplete ?? 0) + (next.incomplete ?? 0),
  }
}
