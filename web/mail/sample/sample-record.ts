import { readStoredObject, store } from '../../lib/browser-storage.ts'

/** What the sample mailbox and the classic frame keep on this device lies in one record. */
export const SAMPLE_RECORD_KEY = 'tavro.demo.v1'
const VERSION = 1

/** Empty unless it is one of this version. */
export function readSampleRecord(): Record<string, unknown> {
  const record = readStoredObject(SAMPLE_RECORD_KEY)
  return record.version === VERSION ? record : {}
}

/** False when the browser stores nothing. */
export function writeSampleRecord(changes: Record<string, unknown>): boolean {
  return store(SAMPLE_RECORD_KEY, JSON.stringify({ ...readSampleRecord(), ...changes, version: VERSION }))
}
