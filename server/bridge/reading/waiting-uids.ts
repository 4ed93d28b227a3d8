/**
 * Messages that were found and are not in the list yet. Anybody's server can find a million of them, for which a `Set`
 * takes ten times the memory and the time.
 */
export class WaitingUids {
  readonly #uids: Uint32Array
  readonly #isGone: Uint8Array
  #size: number

  /** In ascending order, as those of each search. */
  constructor(found: readonly number[], except: ReadonlySet<number>) {
    this.#uids = Uint32Array.from(except.size > 0 ? found.filter((uid) => !except.has(uid)) : found)
    this.#size = this.#uids.length
    this.#isGone = new Uint8Array(this.#size)
  }

  get size(): number {
    return this.#size
  }

  all(): number[] {
    const waiting: number[] = []
    for (const [place, isGone] of this.#isGone.entries()) if (!isGone) waiting.push(this.#uids[place]!)
    return waiting
  }

  /** Those of another search that wait here. */
  among(found: readonly number[]): number[] {
    const waiting: number[] = []
    for (let at = 0, place = 0; at < found.length && place < this.#uids.length; ) {
      const [uid, here] = [found[at]!, this.#uids[place]!]
      if (uid === here && !this.#isGone[place]) waiting.push(uid)
      if (uid <= here) at++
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
    if (this.#uids[low] !== uid || this.#isGone[low]) return
    this.#isGone[low] = 1
    this.#size--
  }
}
