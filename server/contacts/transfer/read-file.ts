import type { ContactImportRecord } from '../../../shared/contacts/contact-files.ts'
import { inSharedTurn } from '../../jmap/turns.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import { invalidFile } from './contact-file.ts'
import type { FileAnswer } from './file-worker.ts'

const WORKER = new URL('./file-worker.ts', import.meta.url)
const MEMORY = 128
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2

/** Takes a contact file that anybody may have written apart, where it keeps nobody else waiting. */
export async function readContactFile(format: unknown, text: unknown): Promise<{ records: ContactImportRecord[] }> {
  try {
    const reading = inSharedTurn('contact files', MOST_AT_ONCE, () =>
      runWorker(WORKER, { format, text }, { memory: MEMORY }),
    )
    const answer = (await reading) as FileAnswer
    if ('error' in answer) throw invalidFile(answer.error)
    return answer
  } catch (error) {
    if (error instanceof WorkerEnded) throw invalidFile('This file is too complex to read.')
    throw error
  }
}
