import { parentPort, workerData } from 'node:worker_threads'
import { Failure } from './failure.ts'

/** A call of a function that a module exports. */
export interface ThreadTask {
  module: string
  name: string
  args: unknown[]
}

/** `failure` is undefined for any error other than a `Failure`: its message isn't meant for users. */
export type ThreadResult = { value: unknown } | { failure: Pick<Failure, 'status' | 'code' | 'message'> | undefined }

async function run({ module, name, args }: ThreadTask): Promise<ThreadResult> {
  try {
    const { [name]: call } = await import(module)
    return { value: await call(...args) }
  } catch (error) {
    if (!(error instanceof Failure)) return { failure: undefined }
    const { status, code, message } = error
    return { failure: { status, code, message } }
  }
}

parentPort?.postMessage(await run(workerData as ThreadTask))
