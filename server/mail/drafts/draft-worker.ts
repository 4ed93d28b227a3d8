import { parentPort, workerData } from 'node:worker_threads'
import { Failure } from '../../lib/failure.ts'
import { draftInput } from './draft-input.ts'
import { storedDraft } from './stored-draft.ts'

/** What can be done there. */
export const draftWork = { draftInput, storedDraft }

/** What the thread answers: what was asked for, or what the page is told instead. */
export type DraftAnswer = { value: unknown } | { status: number; code: string; message: string }

function answer(): DraftAnswer {
  const { work, given } = workerData as { work: keyof typeof draftWork; given: [never, never] }
  try {
    return { value: draftWork[work](...given) }
  } catch (error) {
    if (!(error instanceof Failure)) throw error
    return { status: error.status, code: error.code, message: error.message }
  }
}

parentPort?.postMessage(answer())
