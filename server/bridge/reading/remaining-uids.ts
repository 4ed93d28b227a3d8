/**
 * The UIDs of messages that were found but are not in the list yet. There can be millions, for which a `Set` would take
 * ten times the memory and time.
 */
export class RemainingUids {
  readonly #uids: Uint32Array
  readonly #isDeleted: Uint8Array
  #size: number

  /** The UIDs have to be in ascending order. */
  constructor(found: readonly number[], excluded: ReadonlySet<number>) {
    this.#uids = Uint32Array.from(excluded.size > 0 ? found.filter((uid) => !excluded.has(uid)) : found)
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

  /** Returns the UIDs that another search has found, too. */
  intersection(found: readonly number[]): number[] {
    const common: number[] = []
    for (let foundIndex = 0, index = 0; foundIndex < found.length && index < this.#uids.length; ) {
      const [uid, ownUid] = [found[foundIndex]!, this.#uids[index]!]
      if (uid === ownUid && !this.#isDeleted[index]) common.push(uid)
      if (uid <= ownUid) foundIndex++
      if (ownUid <= uid) index++
    }
    return common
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
