import { isUuid } from '../../shared/lib/uuid.ts'
import type { Failure } from '../lib/failure.ts'
import type { RecordName } from '../vault/encrypted-records.ts'
import type { Scope } from '../vault/scope-files.ts'

/**
 * The record in which an upload is stored. All accounts of a user have the same record owner, since the limits apply to
 * all of them together.
 */
export function uploadRecordName(scope: Scope, id: unknown, invalid: () => Failure): RecordName {
  if (isUploadId(id)) return { owner: recordOwner(scope), id: JSON.stringify([scope[2], id]) }
  throw invalid()
}

export function recordOwner([sessionUrl, username]: Scope): string[] {
  return [sessionUrl, username]
}

/** The page generates these ids. Only lower case is accepted, so each id has only one form. */
export function isUploadId(value: unknown): value is string {
  return isUuid(value) && value === value.toLowerCase()
}
