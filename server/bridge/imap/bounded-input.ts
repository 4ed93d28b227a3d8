import type { Transform } from 'node:stream'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { type Answer, soonRead } from './long-answers.ts'

/** Bytes that a server may send before it has taken a sign-in. */
const LONGEST_WELCOME = 65_536
/** Bytes that are looked through at once, and milliseconds after which others get their turn. */
const PORTION = 4096
const TURN = 5
/** Milliseconds after which outsiders leave everybody else twice the time that they have taken. */
const LONG_TURN = 100

/** Reads for some lines in turns, and lets everybody else in between. */
class Share {
  readonly #longTurn: number
  #spent = 0
  #last: Promise<unknown> = Promise.resolve()

  constructor(longTurn = Number.POSITIVE_INFINITY) {
    this.#longTurn = longTurn
  }

  run(read: () => Promise<void>): Promise<void> {
    const begun = this.#last.then(async () => {
      if (this.#spent >= TURN) {
        await (this.#spent >= this.#longTurn ? sleep(2 * this.#spent) : setImmediate())
        this.#spent = 0
      }
      const start = performance.now()
      const done = read()
      // One whose reader is busy with something else holds up none of the others.
      await Promise.race([done, setImmediate()])
      this.#spent += performance.now() - start
      return { done }
    })
    this.#last = begun
    return begun.then(({ done }) => done)
  }
}

/** Whoever names the own mail server can be as many people as they like: all of them have one share. */
const ofOutsiders = new Share(LONG_TURN)

/**
 * Anybody may name a server, and it may talk without end, in answers so short that reading them leaves no time for
 * anybody else. So it may not say much until it has taken the sign-in, and is read in portions from then on. Gives what
 * to call at that moment.
 */
export function boundInput(client: ImapFlow, isOutsider: boolean): () => void {
  const { streamer } = client as unknown as { streamer: Transform }
  const parse = streamer._transform.bind(streamer)
  const push = streamer.push.bind(streamer)
  const share = isOutsider ? ofOutsiders : new Share()
  let left = LONGEST_WELCOME
  let isSignedIn = false

  const readInTurns = async (chunk: Buffer, encoding: BufferEncoding) => {
    for (let at = 0; at < chunk.length && !streamer.destroyed; at += PORTION) {
      const portion = chunk.subarray(at, at + PORTION)
      await share.run(() => new Promise((resolve) => parse(portion, encoding, () => resolve())))
    }
  }
  streamer._transform = (chunk: Buffer, encoding, done) => {
    left -= chunk.length
    if (isSignedIn) void readInTurns(chunk, encoding).then(() => done())
    else if (left < 0) done(new Error('The server says too much before the sign-in.'))
    else parse(chunk, encoding, done)
  }
  streamer.push = (answer: Answer | null) => {
    const read = answer && soonRead(answer)
    if (read !== undefined) return push(read)
    streamer.destroy(new Error('The server says too much at once.'))
    return false
  }
  return () => {
    isSignedIn = true
  }
}
