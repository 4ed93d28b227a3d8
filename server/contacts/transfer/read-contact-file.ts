import type { ContactImportRecord } from '../../../shared/contacts/contact-files.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { invalidFile, type prepareContactFile } from './contact-file.ts'

const MODULE = new URL('./contact-file.ts', import.meta.url)
const LIMITS = { queue: 'contact files', maxMemoryMb: 128 }

/** Splits a contact file in a thread, so that a malicious one can't block the server. */
export async function readContactFile(format: unknown, text: unknown): Promise<{ records: ContactImportRecord[] }> {
  try {
    return await runInThread<typeof prepareContactFile>(MODULE, 'prepareContactFile', [format, text], LIMITS)
  } catch (error) {
    if (!(error instanceof ThreadError)) throw error
    throw invalidFile(error.reason === 'error' ? 'This file could not be read.' : 'This file is too complex to read.')
  }
}
