import { Worker } from 'node:worker_threads'

interface WorkerLimits {
  /** Most memory of the thread, in megabytes. */
  memory: number
  signal?: AbortSignal
}

/** A worker that was ended, or ended without an answer: its work was too much. */
export class WorkerEnded extends Error {
  readonly timedOut: boolean

  constructor(timedOut: boolean) {
    super('The worker gave no answer.')
    this.timedOut = timedOut
  }
}

const LONGEST_WORK = 15_000

/**
 * Lets a module work on input that might never end or fill the memory, in a thread of its own. Gives the one message that
 * it posts. The thread has ended when this returns, whatever became of it.
 */
export async function runWorker(module: URL, input: unknown, { memory, signal }: WorkerLimits): Promise<unknown> {
  signal?.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  const worker = new Worker(module, { workerData: input, resourceLimits: { maxOldGenerationSizeMb: memory } })
  const timer = setTimeout(() => reject(new WorkerEnded(true)), LONGEST_WORK)
  const cancel = () => reject(signal?.reason)
  signal?.addEventListener('abort', cancel)
  worker.once('message', resolve)
  worker.once('error', () => reject(new WorkerEnded(false)))
  worker.once('exit', () => reject(new WorkerEnded(false)))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    await worker.terminate()
  }
}
