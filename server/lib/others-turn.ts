import { setImmediate as nextRound } from 'node:timers/promises'

/** Milliseconds for which all work like this may go on in one round of the thread. */
const LONGEST_STRETCH = 5
/** Milliseconds that each piece of work gets whenever it is its turn, however much the others have taken. */
const SHORTEST_STRETCH = 2

/** Since when such work has had the thread in this round. */
let since: number | undefined
let ownUntil = 0

/**
 * Lets others in between, in work that can be long. Each time it stands back it waits for everybody, so it does that only
 * when it has gone on for a while, and not after each of many small steps.
 */
export async function othersTurn(): Promise<void> {
  const now = performance.now()
  if (now < ownUntil) return
  if (since !== undefined && now - since >= LONGEST_STRETCH) {
    await nextRound()
    ownUntil = performance.now() + SHORTEST_STRETCH
  }
  if (since !== undefined) return
  since = performance.now()
  setImmediate(() => {
    since = undefined
  })
}

/** Changes each of some items, which can take a while, and lets others in between. */
export async function eachInTurn<Item>(items: readonly Item[], change: (item: Item) => Item): Promise<Item[]> {
  const changed: Item[] = []
  for (const item of items) {
    await othersTurn()
    changed.push(change(item))
  }
  return changed
}
