import { Worker } from 'node:worker_threads'
import { Failure } from './failure.ts'
import type { ThreadAnswer, Work } from './thread.ts'
import { inSharedTurn } from './turns.ts'

interface ThreadLimits {
  /** Work of the same line waits for each other. Without one it begins at once. */
  line?: string
  /** Most memory of the thread, in megabytes. */
  memory: number
  signal?: AbortSignal
}

/** Work that took too long or too much memory, or that failed without saying why. */
export class WorkEnded extends Error {
  readonly reason: 'time' | 'memory' | 'error'

  constructor(reason: WorkEnded['reason']) {
    super('The work gave no result.')
    this.reason = reason
  }
}

const THREAD = new URL('./thread.ts', import.meta.url)
const LONGEST_WORK = 15_000
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2

/**
 * Lets a function that a module exports work on input that might never end or fill the memory, where nobody else has to
 * wait for it. Gives what it returns, or throws its `Failure`. The thread has ended by then, whatever became of it.
 */
export async function inThread<Function extends (...given: never[]) => unknown>(
  module: URL,
  name: string,
  given: Parameters<Function>,
  { line, ...limits }: ThreadLimits,
): Promise<Awaited<ReturnType<Function>>> {
  const work = { module: module.href, name, given }
  const answer = await (line ? inSharedTurn(line, MOST_AT_ONCE, () => run(work, limits)) : run(work, limits))
  if ('value' in answer) return answer.value as Awaited<ReturnType<Function>>
  if (!answer.failure) throw new WorkEnded('error')
  const { status, code, message } = answer.failure
  throw new Failure(status, code, message)
}

async function run(work: Work, { memory, signal }: Omit<ThreadLimits, 'line'>): Promise<ThreadAnswer> {
  signal?.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<ThreadAnswer>()
  const worker = new Worker(THREAD, { workerData: work, resourceLimits: { maxOldGenerationSizeMb: memory } })
  const timer = setTimeout(() => reject(new WorkEnded('time')), LONGEST_WORK)
  const cancel = () => reject(signal?.reason)
  signal?.addEventListener('abort', cancel)
  worker.once('message', resolve)
  worker.once('error', () => reject(new WorkEnded('memory')))
  worker.once('exit', () => reject(new WorkEnded('memory')))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    await worker.terminate()
  }
}
