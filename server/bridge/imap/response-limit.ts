import type { ImapFlow } from 'imapflow'

/** For all pending commands together. */
const MAX_UIDS = 1_000_000
/** In bytes, for several pending commands. Honest responses are far smaller than the limit of each command. */
const MAX_TOTAL_BYTES = 16_777_216

interface ExpectedResponse {
  /** The size of the requested data, in bytes. */
  bytes?: number
  /** How much may be sent in addition, in bytes. Of several commands, the largest value counts. */
  extraBytes: number
  /** Whether this value of `extraBytes` is the limit for all commands that are pending at the same time. */
  isStrict?: boolean
  /** The maximum sizes of a literal and of a response, where they are known. */
  maxLiteral?: number
  maxResponse?: number
}

interface ResponseReader {
  /** ImapFlow's parser. It disconnects when a literal or a response is larger than this. */
  streamer: { maxLiteralSize: number; maxResponseSize: number }
}

/**
 * Limits what a server may send in response to the pending commands. A few bytes can take up many times as much memory
 * here, so we disconnect from a server that sends too much.
 */
export class ResponseLimit {
  readonly #client: ImapFlow & ResponseReader
  #activeCommands = 0
  #receivedBefore = 0
  #limits = { bytes: 0, single: 0, extra: 0, strictExtra: Number.POSITIVE_INFINITY, literal: 0, response: 0 }
  #remainingUids = 0

  constructor(client: ImapFlow & ResponseReader) {
    this.#client = client
  }

  /** Whether no command is pending. */
  get isIdle(): boolean {
    return this.#activeCommands === 0
  }

  /** Counts UIDs in a response. Returns false if there are too many. */
  takeUids(count: number): boolean {
    this.#remainingUids -= count
    return this.#remainingUids >= 0
  }

  get isExceeded(): boolean {
    return this.#remainingUids < 0
  }

  async enforce<T>(
    { bytes = 0, extraBytes, isStrict, maxLiteral, maxResponse }: ExpectedResponse,
    send: () => Promise<T>,
  ): Promise<T> {
    const { streamer } = this.#client
    if (this.#activeCommands++ === 0) {
      this.#receivedBefore = this.#client.stats().received
      this.#limits = { bytes: 0, single: 0, extra: 0, strictExtra: Number.POSITIVE_INFINITY, literal: 0, response: 0 }
      this.#remainingUids = MAX_UIDS
    }
    const limits = this.#limits
    limits.single = Math.max(limits.single, bytes)
    limits.bytes = Math.max(limits.single, Math.min(limits.bytes + bytes, MAX_TOTAL_BYTES))
    limits.extra = Math.max(limits.extra, extraBytes)
    if (isStrict) limits.strictExtra = Math.min(limits.strictExtra, extraBytes)
    if (maxLiteral) streamer.maxLiteralSize = limits.literal = Math.max(limits.literal, maxLiteral)
    if (maxResponse) streamer.maxResponseSize = limits.response = Math.max(limits.response, maxResponse)
    const timer = setInterval(() => this.#check(), 100)
    try {
      return await send()
    } finally {
      clearInterval(timer)
      this.#activeCommands--
    }
  }

  #check(): void {
    const { bytes, extra, strictExtra } = this.#limits
    if (this.#client.stats().received - this.#receivedBefore > bytes + Math.min(extra, strictExtra))
      this.#client.close()
  }
}
