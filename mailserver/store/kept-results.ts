import type { Account } from './account.ts'

/** The ids of whole query results, kept until an object of the type changes, so that the next pages cost nothing. */
export class QueryCache {
  readonly #type: string
  readonly #results = new WeakMap<Account, { state: string; ids: Map<string, string[]> }>()

  constructor(type: string) {
    this.#type = type
  }

  /** Only the owner's results: what others see changes with what is shared. */
  getIds(account: Account, user: Account, query: unknown, find: () => string[]): string[] {
    if (account !== user) return find()
    const state = account.journal.state(this.#type)
    let results = this.#results.get(account)
    if (results?.state !== state) {
      results = { state, ids: new Map() }
      this.#results.set(account, results)
    }
    const key = JSON.stringify(query)
    const ids = results.ids.get(key) ?? find()
    results.ids.set(key, ids)
    return ids
  }
}
