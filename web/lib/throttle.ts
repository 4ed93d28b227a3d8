import type { Clock } from './clock.ts'

const INTERVAL_MS = 100

interface Throttled<Value> {
  set(value: Value): void
  /** Passes on the pending value immediately. */
  flush(): void
}

/**
 * Calls `callback` at most ten times per second, each time with the latest value. Rendering every update of a long task
 * would take longer than the task itself.
 */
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
