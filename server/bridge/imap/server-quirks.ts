import { ReadRights } from './read-rights.ts'

/** Some servers stop responding when they get many more commands than this at the same time. */
export const MAX_IN_FLIGHT = 100
/**
 * How long after the first failure `MAX_IN_FLIGHT` is tried again, since the connection may have been lost for another
 * reason.
 */
const RETRY_AFTER_MS = 600_000

/** What we have learned about a server, shared by all connections to it. */
export class ServerQuirks {
  /** Whether it has responded to all commands in order so far. */
  answersInOrder = true
  /** How many commands it accepts at the same time. Some servers ignore all but the first, or close the connection. */
  maxInFlight = MAX_IN_FLIGHT
  /**
   * Whether it returns the UIDs when a search requests them as ranges (ESEARCH). iCloud may return only their number.
   */
  sendsSearchRanges = true
  #provenCount = 1
  #hasFailed = false
  /** The UIDVALIDITY of each folder when it was last listed. All UIDs that we know belong to it. */
  readonly uidValidities = new Map<string, number>()
  readonly readRights = new ReadRights()

  /** Called when this many commands were in flight and all succeeded. */
  recordSuccess(inFlight: number): void {
    this.#provenCount = Math.max(this.#provenCount, inFlight)
  }

  /**
   * Called when the connection was lost with this many commands in flight. If as many have worked before, they are
   * blamed only the second time.
   */
  recordConnectionLoss(inFlight: number): void {
    if (inFlight <= this.#provenCount) {
      this.#provenCount = 1
      return
    }
    this.maxInFlight = this.#provenCount
    if (!this.#hasFailed) setTimeout(() => (this.maxInFlight = MAX_IN_FLIGHT), RETRY_AFTER_MS).unref()
    this.#hasFailed = true
  }
}
