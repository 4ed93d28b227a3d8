/** More commands are never on their way; some servers stop listening where it is many more. */
export const MOST_AT_ONCE = 100
/** Milliseconds after which a server is asked many things again, since any line can be lost at any moment. */
const SECOND_CHANCE = 600_000

/** What was learned of a server, on any of the lines to it. */
export class Manners {
  /** Whether it answers one command after the other, as long as it has not done otherwise. */
  isOrderly = true
  /** How many commands it takes at once: some drop all but the first, or end the line. */
  most = MOST_AT_ONCE
  /** Whether it names the messages that it has found when asked for ranges; iCloud may only count them. */
  namesFound = true
  #proven = 1
  #hasFailed = false
  /** The UIDVALIDITY of each folder as it was listed last: the UIDs that are known belong to that. */
  readonly listed = new Map<string, number>()

  /** So many commands were on their way at once, and all went well. */
  answered(atOnce: number): void {
    this.#proven = Math.max(this.#proven, atOnce)
  }

  /** So many were when the line was lost. Where as many were answered before, it takes a second time to blame that. */
  lost(atOnce: number): void {
    if (atOnce <= this.#proven) {
      this.#proven = 1
      return
    }
    this.most = this.#proven
    if (!this.#hasFailed) setTimeout(() => (this.most = MOST_AT_ONCE), SECOND_CHANCE).unref()
    this.#hasFailed = true
  }
}
