import { parentPort, workerData } from 'node:worker_threads'
import { Failure } from './failure.ts'

/** A function that a module exports, and what it is given. */
export interface Work {
  module: string
  name: string
  given: unknown[]
}

/** An error that is no `Failure` says nothing that the page could be told. */
export type ThreadAnswer = { value: unknown } | { failure: Pick<Failure, 'status' | 'code' | 'message'> | undefined }

async function answer({ module, name, given }: Work): Promise<ThreadAnswer> {
  try {
    const { [name]: work } = await import(module)
    return { value: await work(...given) }
  } catch (error) {
    if (!(error instanceof Failure)) return { failure: undefined }
    const { status, code, message } = error
    return { failure: { status, code, message } }
  }
}

parentPort?.postMessage(await answer(workerData as Work))
