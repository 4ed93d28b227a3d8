import type { Account } from './account.ts'

/** Caches the ids of complete query results until an object of the type changes, so that further pages are fast. */
export class QueryCache {
  readonly #type: string
  readonly #results = new WeakMap<Account, { state: string; ids: Map<string, string[]> }>()

  constructor(type: string) {
    this.#type = type
  }

  /** Caches only the owner's results, because those of other users also depend on what is shared. */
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
