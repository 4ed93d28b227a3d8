/** Ids that something in flight still needs; the same id may be held several times. */
export class HeldIds {
  readonly #counts = new Map<string, number>()

  has(id: string): boolean {
    return this.#counts.has(id)
  }

  async during<T>(id: string, work: () => Promise<T>): Promise<T> {
    this.#counts.set(id, (this.#counts.get(id) ?? 0) + 1)
    try {
      return await work()
    } finally {
      const left = this.#counts.get(id)! - 1
      if (left) this.#counts.set(id, left)
      else this.#counts.delete(id)
    }
  }
}
