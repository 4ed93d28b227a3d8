import type { Transform } from 'node:stream'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { type RawResponse, shortenResponse } from './shorten-response.ts'

/** A server has no reason to send more before the sign-in. */
const MAX_BYTES_BEFORE_SIGN_IN = 65_536
/** How many bytes are parsed without a break, and for how long until other requests get their turn. */
const CHUNK_SIZE = 4096
const TURN_MS = 5
/** After this time, parsing for outsiders pauses for twice as long. */
const OUTSIDER_TURN_MS = 100

/** Parses the input of several connections in turns, and lets other requests in between. */
class FairReader {
  readonly #maxTurn: number
  #spent = 0
  #last: Promise<unknown> = Promise.resolve()

  constructor(maxTurn = Number.POSITIVE_INFINITY) {
    this.#maxTurn = maxTurn
  }

  run(read: () => Promise<void>): Promise<void> {
    const turn = this.#last.then(async () => {
      if (this.#spent >= TURN_MS) {
        await (this.#spent >= this.#maxTurn ? sleep(2 * this.#spent) : setImmediate())
        this.#spent = 0
      }
      const start = performance.now()
      const done = read()
      // A connection whose parser is waiting for something else must not block the others.
      await Promise.race([done, setImmediate()])
      this.#spent += performance.now() - start
      return { done }
    })
    this.#last = turn
    return turn.then(({ done }) => done)
  }
}

/** All outsiders share one reader, so that together they take no more time than one other user. */
const outsiderReader = new FairReader(OUTSIDER_TURN_MS)

/**
 * Anybody can specify a server, and it may send data without end, in responses so short that parsing them would block
 * everybody else. So it may not send much before the sign-in, and its input is parsed in small chunks afterwards.
 * Returns the function to call after the sign-in.
 */
export function limitInput(client: ImapFlow, isOutsider: boolean): () => void {
  const { streamer } = client as unknown as { streamer: Transform }
  const parse = streamer._transform.bind(streamer)
  const push = streamer.push.bind(streamer)
  const reader = isOutsider ? outsiderReader : new FairReader()
  let remaining = MAX_BYTES_BEFORE_SIGN_IN
  let isSignedIn = false

  const readInTurns = async (chunk: Buffer, encoding: BufferEncoding) => {
    for (let at = 0; at < chunk.length && !streamer.destroyed; at += CHUNK_SIZE) {
      const part = chunk.subarray(at, at + CHUNK_SIZE)
      await reader.run(() => new Promise((resolve) => parse(part, encoding, () => resolve())))
    }
  }
  streamer._transform = (chunk: Buffer, encoding, done) => {
    remaining -= chunk.length
    if (isSignedIn) void readInTurns(chunk, encoding).then(() => done())
    else if (remaining < 0) done(new Error('The server has sent too much before the sign-in.'))
    else parse(chunk, encoding, done)
  }
  streamer.push = (response: RawResponse | null) => {
    const shortened = response && shortenResponse(response)
    if (shortened !== undefined) return push(shortened)
    streamer.destroy(new Error('The server has sent a response that is too long.'))
    return false
  }
  return () => {
    isSignedIn = true
  }
}
