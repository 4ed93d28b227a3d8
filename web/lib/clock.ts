/** The source of timers. Tests replace it, so that they don't have to wait. */
export interface Clock {
  /** Calls `run` once after the delay. The returned function cancels it. */
  after(milliseconds: number, run: () => void): () => void
}

export const pageClock: Clock = {
  after(milliseconds, run) {
    const timer = setTimeout(run, milliseconds)
    return () => clearTimeout(timer)
  },
}

/** Waits. If the signal is aborted first, the promise is rejected with its reason. */
export function pause(clock: Clock, milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted()
    const abort = () => {
      cancel()
      reject(signal.reason)
    }
    const cancel = clock.after(milliseconds, () => {
      signal.removeEventListener('abort', abort)
      resolve()
    })
    signal.addEventListener('abort', abort, { once: true })
  })
}

/**
 * Repeats an operation until it succeeds, waiting 1 second after the first failure and up to 30 seconds after later
 * ones.
 */
export async function retryUntilAborted<T>(
  operation: (signal: AbortSignal) => Promise<T>,
  signal: AbortSignal,
  clock: Clock = pageClock,
): Promise<T> {
  for (let delay = 1000; ; delay = Math.min(delay * 2, 30_000)) {
    signal.throwIfAborted()
    try {
      return await operation(signal)
    } catch (error) {
      if (signal.aborted) throw error
    }
    await pause(clock, delay, signal)
  }
}
