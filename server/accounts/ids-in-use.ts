/** Keeps track of the ids that running work needs. An id may be used several times at the same moment. */
export class IdsInUse {
  readonly #counts = new Map<string, number>()

  has(id: string): boolean {
    return this.#counts.has(id)
  }

  async use<T>(id: string, work: () => Promise<T>): Promise<T> {
    this.#counts.set(id, (this.#counts.get(id) ?? 0) + 1)
    try {
      return await work()
    } finally {
      const remaining = this.#counts.get(id)! - 1
      if (remaining) this.#counts.set(id, remaining)
      else this.#counts.delete(id)
    }
  }
}
