import type { Clock } from './clock.ts'

const INTERVAL_MS = 100

interface Throttled<Value> {
  set(value: Value): void
  /** Passes on what still waits. */
  flush(): void
}

/** Passes values on ten times a second at most, and of those in between the last: drawing each would take longer than the work. */
export function throttle<Value>(callback: (value: Value) => void, clock: Clock): Throttled<Value> {
  let isPaused = false
  let pending: { value: Value } | undefined
  const flush = () => {
    if (pending) callback(pending.value)
    pending = undefined
  }
  const pause = () => {
    isPaused = true
    clock.after(INTERVAL_MS, () => {
      isPaused = false
      if (!pending) return
      flush()
      pause()
    })
  }
  return {
    flush,
    set(value) {
      pending = { value }
      if (isPaused) return
      flush()
      pause()
    },
  }
}
