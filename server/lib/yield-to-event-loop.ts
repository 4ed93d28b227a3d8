import { setImmediate as nextIteration } from 'node:timers/promises'

/** Milliseconds that all callers together may work in one iteration of the event loop. */
const MAX_ITERATION_MS = 5
/** Milliseconds that each caller gets after it has yielded, however long the others have worked. */
const MIN_TURN_MS = 2

/** When the first caller in this iteration started. */
let iterationStart: number | undefined
let turnEnd = 0

/**
 * Call this in each step of a long loop, so that other requests are handled in between. It only waits once the loop has
 * run for a few milliseconds, since waiting after each of many small steps would take too long.
 */
export async function yieldToEventLoop(): Promise<void> {
  const now = performance.now()
  if (now < turnEnd) return
  if (iterationStart !== undefined && now - iterationStart >= MAX_ITERATION_MS) {
    await nextIteration()
    turnEnd = performance.now() + MIN_TURN_MS
  }
  if (iterationStart !== undefined) return
  iterationStart = performance.now()
  setImmediate(() => {
    iterationStart = undefined
  })
}

/** Like `Array.map`, for a function that takes a while: yields to the event loop in between. */
export async function mapWithYields<Item>(items: readonly Item[], change: (item: Item) => Item): Promise<Item[]> {
  const changed: Item[] = []
  for (const item of items) {
    await yieldToEventLoop()
    changed.push(change(item))
  }
  return changed
}
