const WORKER_TIMEOUT_MS = 5_000

/**
 * Starts a worker, sends it one request and returns the result. The worker is terminated afterwards, after a timeout,
 * or when the signal is aborted.
 */
export function runWorker<Result>(
  start: () => Worker,
  request: unknown,
  signal: AbortSignal,
  transfer: Transferable[] = [],
): Promise<Result> {
  const worker = start()
  const { promise, resolve, reject } = Promise.withResolvers<Result>()
  const limit = AbortSignal.any([signal, AbortSignal.timeout(WORKER_TIMEOUT_MS)])
  limit.addEventListener('abort', () => reject(limit.reason), { once: true })
  worker.addEventListener('message', ({ data }) => resolve(data))
  worker.addEventListener('error', (event) => reject(new Error(event.message)))
  if (limit.aborted) reject(limit.reason)
  else worker.postMessage(request, transfer)
  return promise.finally(() => worker.terminate())
}
