import { rateLimitEnd } from '../../api/rate-limit.ts'
import { ApiError } from '../../api/request.ts'
import type { ImportStore } from './import-store.ts'

/** Errors after which an import of all messages continues by itself, because it often runs unattended. */
const TEMPORARY_ERRORS = [
  'FILE_TRANSFER_BUSY',
  'CONNECTION_FAILED',
  'IMPORT_CHECK_CONTINUE',
  // Tavro rejects requests before it restarts.
  'CAPACITY',
]
const TEMPORARY_ERROR_DELAY_MS = 10_000
export const FALLBACK_ERROR = 'This operation could not be completed.'

/**
 * When to continue after a temporary error. Undefined for all other errors. `isUnavailable` means that other requests
 * fail as well, for example because the mail server is being updated.
 */
export function retryTime(store: ImportStore, error: unknown, isUnavailable: boolean): number | undefined {
  const isTemporary = isUnavailable || (error instanceof ApiError && TEMPORARY_ERRORS.includes(error.code))
  const canContinue = store.state.isImportingAll && isTemporary
  return rateLimitEnd(error) ?? (canContinue ? Date.now() + TEMPORARY_ERROR_DELAY_MS : undefined)
}

export function isServerError(error: unknown): boolean {
  return error instanceof ApiError && error.status >= 500
}

export function hasCode(error: unknown, code: string): boolean {
  return error instanceof ApiError && error.code === code
}
