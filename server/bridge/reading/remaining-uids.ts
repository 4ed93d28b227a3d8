/**
 * The UIDs of messages that were found but are not in the list yet. There can be millions, for which a `Set` would take
 * ten times the memory and time.
 */
export class RemainingUids {
  readonly #uids: Uint32Array
  readonly #isDeleted: Uint8Array
  #size: number

  /** The UIDs have to be in ascending order. */
  constructor(uids: readonly number[], excluded: ReadonlySet<number>) {
    this.#uids = Uint32Array.from(excluded.size > 0 ? uids.filter((uid) => !excluded.has(uid)) : uids)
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
  intersection(otherUids: readonly number[]): number[] {
    const common: number[] = []
    for (let otherIndex = 0, index = 0; otherIndex < otherUids.length && index < this.#uids.length; ) {
      const [uid, ownUid] = [otherUids[otherIndex]!, this.#uids[index]!]
      if (uid === ownUid && !this.#isDeleted[index]) common.push(uid)
      if (uid <= ownUid) otherIndex++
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
