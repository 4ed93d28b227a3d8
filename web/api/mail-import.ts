import type { PublicSession } from '../../shared/accounts/session.ts'
import { object, text } from '../../shared/lib/json.ts'
import type { ImportUpload } from '../../shared/mail/mail-transfer.ts'
import { connectionApi } from './request.ts'
import type { MailImportMembers } from './source.ts'
import { uploadWithProgress } from './upload.ts'

/** A busy mail server lets the local API wait for up to a minute, and a search for copies can read much mail. */
const LONG_TIMEOUT = 300_000

/** The import of message files into one account. */
export function mailImport(session: PublicSession, accountId: string): MailImportMembers {
  const { csrf, connectionId, connectionVersion } = session
  const { api, post, url } = connectionApi(connectionId, connectionVersion)
  return {
    options: (signal) =>
      api<'mail-import-options'>(`mail-import-options?${new URLSearchParams({ accountId })}`, { signal }),
    upload(file, signal, onProgress) {
      const query = new URLSearchParams({ accountId, name: file.name, size: String(file.size) })
      const isReceipt = (value: unknown): value is ImportUpload =>
        object(value) && text(value.uploadId) && value.size === file.size && typeof value.subject === 'string'
      return uploadWithProgress(url(`mail-import-upload?${query}`), file, csrf, isReceipt, signal, onProgress)
    },
    release: (uploadId) => post('mail-import-release', { accountId, uploadId }, csrf),
    review: (action, signal) => post('mail-import-review', { accountId, action }, csrf, signal, LONG_TIMEOUT),
    renew: (action, signal) => post('mail-import-renew', { accountId, action }, csrf, signal, LONG_TIMEOUT),
    execute: ({ id, revision }) =>
      post('mail-import-execute', { accountId, id, revision }, csrf, undefined, LONG_TIMEOUT),
    check: (id) => post('mail-import-check', { accountId, id }, csrf, undefined, LONG_TIMEOUT),
    candidates: (action, signal) => post('mail-import-candidates', { accountId, action }, csrf, signal, LONG_TIMEOUT),
    resolve: (action, signal) => post('mail-import-resolve', { accountId, action }, csrf, signal, LONG_TIMEOUT),
    cancel: ({ id, revision }) => post('mail-import-cancel', { accountId, id, revision }, csrf),
    forget: ({ id, revision }) => post('mail-import-forget', { accountId, id, revision }, csrf),
  }
}
