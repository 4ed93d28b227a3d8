import type { BirthdayPage, ContactBirthday } from '../../../shared/birthdays.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { messageOf } from '../../lib/message-of.ts'
import { Store } from '../../lib/store.ts'
import { standsStill } from '../loading/event-windows.ts'

/** The pages so far as one. */
interface BirthdayLoad extends BirthdayPage {
  incomplete: number
}

interface BirthdayState {
  load: BirthdayLoad | null
  busy: boolean
  error: string
}

/** So many contacts are gone through before somebody asks for more. */
const BUDGET = 250
const NOTHING: BirthdayState = { load: null, busy: false, error: '' }

/** The birthdays of the contacts of one account. */
export class BirthdayList extends Store<BirthdayState> {
  readonly #repeated: string
  readonly #onChange: () => void
  #page: ((place: Parameters<ContactsSource['birthdays']>[1], signal: AbortSignal) => Promise<BirthdayPage>) | undefined
  #reading = new AbortController()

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
      this.#reading.abort()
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

  async #read(from: BirthdayLoad | null): Promise<void> {
    const page = this.#page
    if (!page) return
    this.#reading.abort()
    this.#reading = new AbortController()
    const { signal } = this.#reading
    const before = this.state.load
    const enough = from ? from.scanned + BUDGET : Math.max(BUDGET, before?.scanned ?? 0)
    this.set({ busy: true, error: '' })
    try {
      let load = from
      do {
        const next = await page(load ? placeAfter(load) : {}, signal)
        if (signal.aborted) return
        if (!load && before && isSame(next, before)) return this.set({ busy: false })
        if (standsStill(next, load?.nextPosition ?? 0)) throw new Error(this.#repeated)
        load = joined(load, next)
        if (from || !before) this.set({ load })
      } while (load.nextPosition !== null && load.scanned < enough)
      this.set({ load, busy: false })
      this.#onChange()
    } catch (error) {
      if (!signal.aborted) this.set({ busy: false, error: messageOf(error, 'Birthdays could not load.') })
    }
  }
}

function placeAfter({ nextPosition, state, queryState }: BirthdayLoad) {
  return { position: nextPosition ?? undefined, state, queryState }
}

/** No contact has changed since. */
function isSame(first: BirthdayPage, { state, queryState }: BirthdayLoad): boolean {
  return first.state === state && first.queryState === queryState
}

function joined(load: BirthdayLoad | null, page: BirthdayPage): BirthdayLoad {
  return {
    ...page,
    items: [...(load?.items ?? []), ...page.items],
    scanned: (load?.scanned ?? 0) + page.scanned,
    incomplete: (load?.incomplete ?? 0) + (page.incomplete ?? 0),
  }
}
