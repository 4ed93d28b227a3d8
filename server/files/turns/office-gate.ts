import { Failure } from '../../lib/failure.ts'

const MOST_WAITING = 64

interface Account {
  readers: number
  writing: boolean
  waiting: { exclusive: boolean; admit: () => void }[]
}

/** Lets some work run side by side and other work alone, as on single files of an account and on its folders; in the order of coming. */
export class OfficeGate {
  readonly #accounts = new Map<string, Account>()

  /** Waits for a turn, and gives the function that ends it. */
  async acquire(key: string, exclusive = false): Promise<() => void> {
    const account = this.#accounts.get(key) ?? { readers: 0, writing: false, waiting: [] }
    if (account.waiting.length >= MOST_WAITING)
      throw new Failure(429, 'OFFICE_FILE_BUSY', 'This account is busy. Try again shortly.')
    this.#accounts.set(key, account)
    const turn = new Promise<void>((admit) => account.waiting.push({ exclusive, admit }))
    this.#serve(key, account)
    await turn
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      if (exclusive) account.writing = false
      else account.readers--
      this.#serve(key, account)
    }
  }

  #serve(key: string, account: Account): void {
    for (let next = account.waiting[0]; next && !account.writing; next = account.waiting[0]) {
      if (next.exclusive && account.readers > 0) return
      if (next.exclusive) account.writing = true
      else account.readers++
      account.waiting.shift()
      next.admit()
    }
    if (account.readers === 0 && !account.writing) this.#accounts.delete(key)
  }
}
