const PATIENCE = 5_000

/** Asks a fresh worker one question. It is ended with its answer, when it takes too long, or when nobody waits any more. */
export function runWorker<Answer>(
  start: () => Worker,
  question: unknown,
  signal: AbortSignal,
  transfer: Transferable[] = [],
): Promise<Answer> {
  const worker = start()
  const { promise, resolve, reject } = Promise.withResolvers<Answer>()
  const limit = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE)])
  limit.addEventListener('abort', () => reject(limit.reason), { once: true })
  worker.addEventListener('message', ({ data }) => resolve(data))
  worker.addEventListener('error', (event) => reject(new Error(event.message)))
  if (limit.aborted) reject(limit.reason)
  else worker.postMessage(question, transfer)
  return promise.finally(() => worker.terminate())
}
