/** Waits for a promise that can't be aborted itself. Rejects as soon as the signal is aborted. */
export function unlessAborted<T>(
  signal: AbortSignal,
  promise: Promise<T>,
  reason: () => unknown = () => signal.reason,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(reason())
    signal.addEventListener('abort', abort, { once: true })
    if (signal.aborted) abort()
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}
