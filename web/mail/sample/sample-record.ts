import { object } from '../../../shared/json.ts'

/** What the sample mailbox and the classic frame keep on this device lies in one record. */
export const SAMPLE_RECORD_KEY = 'tavro.demo.v1'
const VERSION = 1

/** Empty unless it is one of this version. */
export function readSampleRecord(): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(SAMPLE_RECORD_KEY) ?? '{}')
    return object(record) && record.version === VERSION ? record : {}
  } catch {
    return {}
  }
}

/** False when the browser stores nothing. */
export function writeSampleRecord(changes: Record<string, unknown>): boolean {
  try {
    localStorage.setItem(SAMPLE_RECORD_KEY, JSON.stringify({ ...readSampleRecord(), ...changes, version: VERSION }))
    return true
  } catch {
    return false
  }
}
