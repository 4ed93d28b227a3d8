/*
 * Converts one contact file in a worker thread: it takes format and text from workerData and posts
 * a single answer, records or an error.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { ContactImportRecord } from '../../../shared/contacts/contact-files.ts'
import { Failure } from '../../lib/failure.ts'
import { prepareContactFile } from './contact-file.ts'

/** What the thread answers: the contacts, or what the page is told instead. */
export type FileAnswer = { records: ContactImportRecord[] } | { error: string }

function answer(): FileAnswer {
  try {
    const { format, text } = workerData as { format: unknown; text: unknown }
    return prepareContactFile(format, text)
  } catch (error) {
    // Only a Failure has its message passed on. Others get a general text.
    return { error: error instanceof Failure ? error.message : 'This file could not be read.' }
  }
}

parentPort?.postMessage(answer())
