import type { BirthdayPage, ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'

/** The pages so far as one. */
interface BirthdayLoad extends BirthdayPage {
  incomplete: number
  first: BirthdayPage
}

interface BirthdayState {
  load: BirthdayLoad | null
  busy: boolean
  error: string
}

/** So many contacts are gone through before somebody asks for more. */
const BUDGET = 2500
const NOTHING: BirthdayState = { load: null, busy: false, error: '' }

type ReadPage = (place: Parameters<ContactsSource['birthdays']>[1], signal: AbortSignal) => Promise<BirthdayPage>

/** The birthdays of the contacts of one account. */
export class BirthdayList extends Store<BirthdayState> {
  readonly #repeated: string
  readonly #onChange: () => void
  #page: ReadPage | undefined
  #endReading = () => {}

  /** What to do when the server goes round in circles: "Refresh birthdays." */
  constructor(advice: string, onChange = () => {}) {
    super(NOTHING)
    this.#repeated = `The server repeated a contact page. ${advice}`
    this.#onChange = onChange
  }

  get items(): ContactBirthday[] {
    return this.state.load?.items ?? []
  }

  /** Shows those of another account. The result ends it. */
  open(contacts: ContactsSource, accountId: string): () => void {
    this.#page = (place, signal) => contacts.birthdays(accountId, place, signal)
    this.#read(null)
    return () => {
      this.#endReading()
      this.#page = undefined
      this.set(NOTHING)
    }
  }

  more = (): void => {
    this.#read(this.state.load)
  }

  /** Reads at least as far as before, which stays until then. */
  refresh = (): void => {
    if (!this.state.busy) this.#read(null)
  }

  #read(from: BirthdayLoad | null): void {
    const page = this.#page
    if (!page) return
    const before = this.state.load
    this.#endReading()
    this.set({ busy: true, error: '' })
    this.#endReading = this.request(
      (signal) => this.#readOn(page, from, signal),
      (load) => {
        this.set({ load, busy: false })
        if (load !== before) this.#onChange()
      },
      (error) => this.set({ busy: false, error: errorMessage(error, 'Birthdays could not load.') }),
    )
  }

  /** Gives what was there before when nothing has changed since. */
  async #readOn(page: ReadPage, from: BirthdayLoad | null, signal: AbortSignal): Promise<BirthdayLoad> {
    const before = this.state.load
    const enough = from ? from.scanned + BUDGET : Math.max(BUDGET, before?.scanned ?? 0)
    let load = from
    do {
      const next = await page(load ? placeAfter(load) : {}, signal)
      signal.throwIfAborted()
      if (!load && before && isSame(next, before)) return before
      const isStill = next.scanned <= 0 || Number(next.nextPosition) <= (load?.nextPosition ?? 0)
      if (next.nextPosition !== null && isStill) throw new Error(this.#repeated)
      load = joined(load, next)
      if (from || !before) this.set({ load })
    } while (load.nextPosition !== null && load.scanned < enough)
    return load
  }
}

function placeAfter({ nextPosition, state, queryState }: BirthdayLoad) {
  return { position: nextPosition ?? undefined, state, queryState }
}

/** No contact has changed since. */
function isSame(page: BirthdayPage, { first }: BirthdayLoad): boolean {
  return page.state === first.state && page.queryState === first.queryState
}

function joined(load: BirthdayLoad | null, page: BirthdayPage): BirthdayLoad {
  return {
    ...page,
    first: load?.first ?? page,
    items: [...(load?.items ?? []), ...page.items],
    scanned: (load?.scanned ?? 0) + page.scanned,
    incomplete: (load?.incomplete ?? 0) + (page.incomplete ?? 0),
  }
}
