import { readStoredObject, writeStored } from '../lib/browser-storage.ts'

/** What the sample mailbox and the classic frame keep on this device lies in one record. */
export const SAMPLE_STATE_KEY = 'tavro.demo.v1'
const VERSION = 1

/** Empty unless it is one of this version. */
export function readSampleMailboxState(): Record<string, unknown> {
  const record = readStoredObject(SAMPLE_STATE_KEY)
  return record.version === VERSION ? record : {}
}

/** False when the browser stores nothing. */
export function writeSampleMailboxState(changes: Record<string, unknown>): boolean {
  return writeStored(SAMPLE_STATE_KEY, JSON.stringify({ ...readSampleMailboxState(), ...changes, version: VERSION }))
}
