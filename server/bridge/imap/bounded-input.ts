import type { Transform } from 'node:stream'
import { setImmediate } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'

/** Bytes that a server may send before it has taken a sign-in. */
const LONGEST_WELCOME = 65_536
/** Bytes that are looked through at once, and milliseconds after which others get their turn. */
const PORTION = 4096
const TURN = 5

/**
 * Anybody may name a server, and it may talk without end, in answers so short that reading them leaves no time for
 * anybody else. So it may not say much until it has taken the sign-in, and is read in portions from then on. Gives what
 * to call at that moment.
 */
export function boundInput(client: ImapFlow): () => void {
  const { streamer } = client as unknown as { streamer: Transform }
  const parse = streamer._transform.bind(streamer)
  let left = LONGEST_WELCOME
  let isSignedIn = false

  const readInTurns = async (chunk: Buffer, encoding: BufferEncoding) => {
    let start = performance.now()
    for (let at = 0; at < chunk.length && !streamer.destroyed; at += PORTION) {
      await new Promise<void>((resolve) => parse(chunk.subarray(at, at + PORTION), encoding, () => resolve()))
      if (performance.now() - start < TURN) continue
      await setImmediate()
      start = performance.now()
    }
  }
  streamer._transform = (chunk: Buffer, encoding, done) => {
    left -= chunk.length
    if (isSignedIn) void readInTurns(chunk, encoding).then(() => done())
    else if (left < 0) done(new Error('The server says too much before the sign-in.'))
    else parse(chunk, encoding, done)
  }
  return () => {
    isSignedIn = true
  }
}
