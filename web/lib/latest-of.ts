import type { Clock } from './clock.ts'

const INTERVAL = 100

interface LatestOf<Value> {
  set(value: Value): void
  /** Passes on what still waits. */
  flush(): void
}

/** Passes values on ten times a second at most, and of those in between the last: drawing each would take longer than the work. */
export function latestOf<Value>(pass: (value: Value) => void, clock: Clock): LatestOf<Value> {
  let isResting = false
  let waiting: { value: Value } | undefined
  const flush = () => {
    if (waiting) pass(waiting.value)
    waiting = undefined
  }
  const rest = () => {
    isResting = true
    clock.after(INTERVAL, () => {
      isResting = false
      if (!waiting) return
      flush()
      rest()
    })
  }
  return {
    flush,
    set(value) {
      waiting = { value }
      if (isResting) return
      flush()
      rest()
    },
  }
}
