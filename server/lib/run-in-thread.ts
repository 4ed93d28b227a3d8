import { Worker } from 'node:worker_threads'
import { runFairly } from './concurrency.ts'
import { Failure } from './failure.ts'
import type { ThreadResult, ThreadTask } from './thread.ts'

interface ThreadOptions {
  /**
   * Tasks in the same queue share a limit and take turns by user (`runFairly`). Without a queue, a task starts
   * immediately.
   */
  queue?: string
  maxMemoryMb: number
  signal?: AbortSignal
}

/** The task took too long, used too much memory or threw an unexpected error. */
export class ThreadError extends Error {
  readonly reason: 'time' | 'memory' | 'error'

  constructor(reason: ThreadError['reason']) {
    super('The task in the thread has failed.')
    this.reason = reason
  }
}

const THREAD = new URL('./thread.ts', import.meta.url)
const TIMEOUT_MS = 15_000
/** Per queue, so that other work always gets a processor. */
const MAX_CONCURRENT = 2

/**
 * Calls an exported function of a module in a worker thread. Use it for input that might take very long or fill the
 * memory, so that everybody else is still served. Returns what the function returns or throws its `Failure`. The thread
 * always ends before that.
 */
export async function runInThread<Function extends (...args: never[]) => unknown>(
  module: URL,
  name: string,
  args: Parameters<Function>,
  { queue, ...options }: ThreadOptions,
): Promise<Awaited<ReturnType<Function>>> {
  const task = { module: module.href, name, args }
  const result = await (queue ? runFairly(queue, MAX_CONCURRENT, () => run(task, options)) : run(task, options))
  if ('value' in result) return result.value as Awaited<ReturnType<Function>>
  if (!result.failure) throw new ThreadError('error')
  const { status, code, message } = result.failure
  throw new Failure(status, code, message)
}

async function run(task: ThreadTask, { maxMemoryMb, signal }: Omit<ThreadOptions, 'queue'>): Promise<ThreadResult> {
  signal?.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<ThreadResult>()
  const worker = new Worker(THREAD, { workerData: task, resourceLimits: { maxOldGenerationSizeMb: maxMemoryMb } })
  const timer = setTimeout(() => reject(new ThreadError('time')), TIMEOUT_MS)
  const cancel = () => reject(signal?.reason)
  signal?.addEventListener('abort', cancel)
  worker.once('message', resolve)
  worker.once('error', () => reject(new ThreadError('memory')))
  worker.once('exit', () => reject(new ThreadError('memory')))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    await worker.terminate()
  }
}
