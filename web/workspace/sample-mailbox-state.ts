import { readStoredObject, writeStored } from '../lib/browser-storage.ts'

/** The sample mailbox and the classic layout share one record in the browser's storage. */
export const SAMPLE_STATE_KEY = 'tavro.demo.v1'
const VERSION = 1

/** Returns an empty object unless the record has the current version. */
export function readSampleMailboxState(): Record<string, unknown> {
  const record = readStoredObject(SAMPLE_STATE_KEY)
  return record.version === VERSION ? record : {}
}

/** Returns false if the browser doesn't allow storage. */
export function writeSampleMailboxState(changes: Record<string, unknown>): boolean {
  return writeStored(SAMPLE_STATE_KEY, JSON.stringify({ ...readSampleMailboxState(), ...changes, version: VERSION }))
}
