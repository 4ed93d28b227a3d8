import { setImmediate as nextRound } from 'node:timers/promises'

/** Milliseconds for which work like this may go on at a stretch. */
const LONGEST_STRETCH = 5

/** Since when it has had the thread in this round. */
let since: number | undefined

/**
 * Lets others in between, in work that can be long. Each time it stands back it waits for everybody, so it does that only
 * when it has gone on for a while, and not after each of many small steps.
 */
export async function othersTurn(): Promise<void> {
  if (since !== undefined && performance.now() - since >= LONGEST_STRETCH) await nextRound()
  if (since !== undefined) return
  since = performance.now()
  setImmediate(() => {
    since = undefined
  })
}
