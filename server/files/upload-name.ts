import { isUuid } from '../../shared/lib/uuid.ts'
import type { Failure } from '../lib/failure.ts'
import type { Scope } from '../vault/scope-files.ts'
import type { RecordName } from '../vault/encrypted-records.ts'

/** Where an upload is stored. What a person has in all accounts lies under one owner, since limits are a person's. */
export function uploadName(scope: Scope, id: unknown, invalid: () => Failure): RecordName {
  if (isUploadId(id)) return { owner: ownerOf(scope), id: JSON.stringify([scope[2], id]) }
  throw invalid()
}

export function ownerOf([sessionUrl, username]: Scope): string[] {
  return [sessionUrl, username]
}

/** The page makes these ids, and has to write each in one way. */
export function isUploadId(value: unknown): value is string {
  return isUuid(value) && value === value.toLowerCase()
}
