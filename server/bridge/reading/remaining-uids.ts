/**
 * Messages that were found and are not in the list yet. Anybody's server can find a million of them, for which a `Set`
 * takes ten times the memory and the time.
 */
export class RemainingUids {
  readonly #uids: Uint32Array
  readonly #isDeleted: Uint8Array
  #size: number

  /** In ascending order, as those of each search. */
  constructor(found: readonly number[], except: ReadonlySet<number>) {
    this.#uids = Uint32Array.from(except.size > 0 ? found.filter((uid) => !except.has(uid)) : found)
    this.#size = this.#uids.length
    this.#isDeleted = new Uint8Array(this.#size)
  }

  get size(): number {
    return this.#size
  }

  all(): number[] {
    const remaining: number[] = []
    for (const [index, isDeleted] of this.#isDeleted.entries()) if (!isDeleted) remaining.push(this.#uids[index]!)
    return remaining
  }

  /** Those of another search that wait here. */
  intersection(found: readonly number[]): number[] {
    const waiting: number[] = []
    for (let foundIndex = 0, place = 0; foundIndex < found.length && place < this.#uids.length; ) {
      const [uid, here] = [found[foundIndex]!, this.#uids[place]!]
      if (uid === here && !this.#isDeleted[place]) waiting.push(uid)
      if (uid <= here) foundIndex++
      if (here <= uid) place++
    }
    return waiting
  }

  delete(uid: number): void {
    let [low, high] = [0, this.#uids.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      if (this.#uids[middle]! < uid) low = middle + 1
      else high = middle
    }
    if (this.#uids[low] !== uid || this.#isDeleted[low]) return
    this.#isDeleted[low] = 1
    this.#size--
  }
}
