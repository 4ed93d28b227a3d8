import type { PublicSession } from '../../shared/accounts/session.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'
import type {
  ImportCandidatesAction,
  ImportReceipt,
  ImportRenewAction,
  ImportResolveAction,
  ImportReviewAction,
  ImportUpload,
} from '../../shared/mail/mail-transfer.ts'
import { accountApi } from './account-api.ts'
import { uploadWithProgress } from './upload.ts'

export type MailImportMembers = ReturnType<typeof mailImport>

/**
 * The local API can wait up to a minute for a busy mail server, and searching for duplicates can read a lot of mail.
 */
const LONG_TIMEOUT_MS = 300_000

/** Imports message files into one account. */
export function mailImport(session: PublicSession, accountId: string) {
  const { connection, path, read, post } = accountApi(session, accountId)
  return {
    options: read('mail-import-options'),
    upload(file: File, signal?: AbortSignal, onProgress?: (bytes: number) => void) {
      const url = connection.url(path('mail-import-upload', { name: file.name, size: file.size }))
      const isReceipt = (value: unknown): value is ImportUpload =>
        isObject(value) &&
        isNonEmptyString(value.uploadId) &&
        value.size === file.size &&
        typeof value.subject === 'string'
      return uploadWithProgress(url, file, session.csrf, isReceipt, signal, onProgress)
    },
    /** Deletes an upload that is no longer needed. */
    release: (uploadId: string) => post('mail-import-release', { accountId, uploadId }),
    review: (action: ImportReviewAction, signal?: AbortSignal) =>
      post('mail-import-review', { accountId, action }, signal, LONG_TIMEOUT_MS),
    renew: (action: ImportRenewAction, signal?: AbortSignal) =>
      post('mail-import-renew', { accountId, action }, signal, LONG_TIMEOUT_MS),
    /** The server completes the import even if the page is closed. */
    execute: ({ id, revision }: ImportReceipt) =>
      post('mail-import-execute', { accountId, id, revision }, undefined, LONG_TIMEOUT_MS),
    check: (id: string) => post('mail-import-check', { accountId, id }, undefined, LONG_TIMEOUT_MS),
    candidates: (action: ImportCandidatesAction, signal?: AbortSignal) =>
      post('mail-import-candidates', { accountId, action }, signal, LONG_TIMEOUT_MS),
    resolve: (action: ImportResolveAction, signal?: AbortSignal) =>
      post('mail-import-resolve', { accountId, action }, signal, LONG_TIMEOUT_MS),
    cancel: ({ id, revision }: ImportReceipt) => post('mail-import-cancel', { accountId, id, revision }),
    forget: ({ id, revision }: ImportReceipt) => post('mail-import-forget', { accountId, id, revision }),
  }
}
