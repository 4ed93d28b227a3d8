import type { ImapFlow } from 'imapflow'

/** Of all answers that are awaited together. */
const MOST_NUMBERS = 1_000_000
/** Bytes of many answers; honest ones are far smaller than each may be. */
const MOST_TOGETHER = 16_777_216

interface Expected {
  /** Bytes that were asked for. */
  bytes?: number
  /** Bytes that may come beside that: of several answers, the most for one of them. */
  aside: number
  /** Whether no other answer may bring more beside what was asked for. */
  isStrict?: boolean
  /** The largest literal and the longest response, where those are known. */
  literal?: number
  response?: number
}

interface Reader {
  /** Reads what the server sends, and leaves it when a literal or an answer is larger than that. */
  streamer: { maxLiteralSize: number; maxResponseSize: number }
}

/**
 * What a server may send for all that it is asked at present. Some bytes of an answer can take up many times as much here,
 * so a server that goes on and on is left.
 */
export class Allowance {
  readonly #client: ImapFlow & Reader
  #questions = 0
  #since = 0
  #most = { bytes: 0, single: 0, aside: 0, strictly: Number.POSITIVE_INFINITY, literal: 0, response: 0 }
  #numbers = 0

  constructor(client: ImapFlow & Reader) {
    this.#client = client
  }

  /** Whether nothing is asked. */
  get isIdle(): boolean {
    return this.#questions === 0
  }

  /** Whether a server may name so many messages more. */
  allows(numbers: number): boolean {
    this.#numbers -= numbers
    return this.#numbers >= 0
  }

  get isExceeded(): boolean {
    return this.#numbers < 0
  }

  async within<T>({ bytes = 0, aside, isStrict, literal, response }: Expected, ask: () => Promise<T>): Promise<T> {
    const { streamer } = this.#client
    if (this.#questions++ === 0) {
      this.#since = this.#client.stats().received
      this.#most = { bytes: 0, single: 0, aside: 0, strictly: Number.POSITIVE_INFINITY, literal: 0, response: 0 }
      this.#numbers = MOST_NUMBERS
    }
    const most = this.#most
    most.single = Math.max(most.single, bytes)
    most.bytes = Math.max(most.single, Math.min(most.bytes + bytes, MOST_TOGETHER))
    most.aside = Math.max(most.aside, aside)
    if (isStrict) most.strictly = Math.min(most.strictly, aside)
    if (literal) streamer.maxLiteralSize = most.literal = Math.max(most.literal, literal)
    if (response) streamer.maxResponseSize = most.response = Math.max(most.response, response)
    const watch = setInterval(() => this.#look(), 100)
    try {
      return await ask()
    } finally {
      clearInterval(watch)
      this.#questions--
    }
  }

  #look(): void {
    const { bytes, aside, strictly } = this.#most
    if (this.#client.stats().received - this.#since > bytes + Math.min(aside, strictly)) this.#client.close()
  }
}
