import { parentPort, workerData } from 'node:worker_threads'
import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { Failure } from '../../lib/failure.ts'
import { templateContent } from './template-content.ts'

/** What the thread answers: the contents as they are kept, or what the page is told instead. */
export type ContentAnswer = TemplateContent[] | { status: number; code: string; message: string }

function answer(): ContentAnswer {
  try {
    return (workerData as unknown[]).map((given) => templateContent(given))
  } catch (error) {
    if (!(error instanceof Failure)) throw error
    return { status: error.status, code: error.code, message: error.message }
  }
}

parentPort?.postMessage(answer())
