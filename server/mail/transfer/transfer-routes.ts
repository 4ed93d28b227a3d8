/*
 * Builds the HTTP routes that export mail as an archive and import message files. An export takes
 * two requests: the prepare route turns selected ids or a scope into a manifest and answers with a
 * ticket, and the download route uses the ticket to get the manifest back and send the archive.
 * The import routes share one journal and build a new import or recovery object for each request.
 * Whether their mail calls wait for a busy server depends on the signal given to `transferMail`.
 */
import { BACKUP_MAILBOX_LIMIT, MAX_KEYWORDS } from '../../../shared/mail/mail-backup.ts'
import { ExportTickets } from '../../http/export-tickets.ts'
import {
  body,
  csrf,
  downloadGate,
  drain,
  longWork,
  noIdleLimit,
  originCheck,
  uploadGate,
  vault,
} from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { type Guard, get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { sendArchive } from '../../http/send-download.ts'
import { Failure } from '../../lib/failure.ts'
import { exportArchive } from './export-archive.ts'
import { type ExportManifest, scopeManifest, selectionManifest } from './export-manifest.ts'
import type { ImportJournal } from './import-journal.ts'
import { ImportRecovery } from './import-recovery.ts'
import { uploadMessage } from './import-uploads.ts'
import { MailImport } from './mail-import.ts'
import { TransferMail } from './transfer-mail.ts'

/**
 * Limits the body of the prepare request, which may carry a long list of message ids, to 1 MiB.
 */
const MAX_SELECTION_BYTES = 1_048_576
/** Enough for the maximum number of folders and keywords, each in quotes and with a comma. */
const MAX_REVIEW_BYTES = 8192 + BACKUP_MAILBOX_LIMIT * 1027 + MAX_KEYWORDS * 258

const vaultGuard = vault('IMPORT_UNAVAILABLE', 'Mail import requires persistent storage on this Tavro installation.')
const importGuards = [
  originCheck,
  csrf('Reconnect before importing mail.'),
  vaultGuard,
  uploadGate('FILE_TRANSFER_BUSY'),
  noIdleLimit,
  longWork,
]

/** Checks that the upload has the size in its URL. */
const checkDeclaredSize: Guard = ({ query, request }) => {
  // A missing size becomes an empty string, which the digit test rejects. `Number('')` alone would
  // be 0 and pass as an empty message. The test also refuses forms such as "1e3" and "-1".
  const size = query.get('size') ?? ''
  // A chunked upload has no Content-Length, so only the form of the declared size can be checked
  // at this point.
  const length = request.headers['content-length']
  if (
    !/^\d+$/.test(size) ||
    !Number.isSafeInteger(Number(size)) ||
    (length !== undefined && Number(length) !== Number(size))
  )
    throw new Failure(400, 'INVALID_IMPORT_FILE', 'The selected message size does not match the upload.')
}

export function exportRoutes(now: () => number): Route[] {
  // Both routes must use this same instance, or the download could not find the ticket that the
  // prepare route issued.
  const tickets = new ExportTickets<ExportManifest>(now)
  return [
    post(
      'api/mail-export-prepare',
      [
        originCheck,
        csrf('Reconnect before exporting mail.'),
        downloadGate('DOWNLOAD_BUSY'),
        noIdleLimit,
        longWork,
        body(MAX_SELECTION_BYTES),
      ],
      async (exchange) => {
        // Only undefined counts as absent, so a null `ids` next to a `scope` is refused too. If
        // both are absent, `selectionManifest` receives undefined.
        const { accountId, ids, scope } = exchange.body
        if (ids !== undefined && scope !== undefined)
          throw new Failure(400, 'INVALID_EXPORT', 'Choose selected messages or a complete export.')
        const signal = disconnectSignal(exchange.response)
        const mail = transferMail(exchange, accountId, signal)
        const manifest = await (scope === undefined ? selectionManifest(mail, ids) : scopeManifest(mail, scope, signal))
        // The manifest may finish after the client has gone. No ticket is issued then, since
        // nobody would receive it.
        signal.throwIfAborted()
        return tickets.issue(exchange.session, manifest)
      },
    ),
    get('api/mail-export', [downloadGate('DOWNLOAD_BUSY'), noIdleLimit, longWork], async (exchange) => {
      const { query, response, session } = exchange
      const accountId = query.get('accountId')
      const manifest = tickets.get(session, accountId, query.get('ticket'))
      const signal = disconnectSignal(response)
      const archive = await exportArchive(transferMail(exchange, accountId, signal), manifest, signal)
      // Sending starts only after `exportArchive` has resolved, so if that fails, `sendArchive` is
      // never called.
      await sendArchive(response, manifest.name, archive, signal)
    }),
  ]
}

export function importRoutes(journal: ImportJournal | undefined, now: () => number): Route[] {
  /** `vaultGuard` ensures that there is a journal. */
  const createImport = (exchange: SignedInExchange<object>, accountId: unknown, signal?: AbortSignal) =>
    new MailImport(transferMail(exchange, accountId, signal), journal!, now)
  // Relies on `vaultGuard` for the journal as well, so each route that uses it needs the import
  // guards.
  const createRecovery = (exchange: SignedInExchange<object>, accountId: unknown, signal?: AbortSignal) =>
    new ImportRecovery(transferMail(exchange, accountId, signal), journal!)
  /** For requests that continue if the page is closed. */
  const neverAborted = new AbortController().signal
  // For routes with a small JSON body. Review has its own larger limit, and upload must not parse
  // a body because its handler passes on the request as a stream.
  const guards = [...importGuards, body()]
  return [
    get('api/mail-import-options', [vaultGuard], (exchange) =>
      createImport(exchange, exchange.query.get('accountId')).options(),
    ),
    post('api/mail-import-upload', [...importGuards, drain, checkDeclaredSize], async (exchange) => {
      const { query, request, response } = exchange
      // Doesn't wait for a busy mail server, since the page can decide better when to continue.
      const mail = transferMail(exchange, query.get('accountId'))
      // Runs before the request is handed to `uploadMessage`, so a refused import doesn't get as
      // far as storing content.
      new MailImport(mail, journal!, now).checkEnabled()
      // `checkDeclaredSize` has already run, so the size is a whole number here. The name can
      // still be null.
      const file = { name: query.get('name'), size: Number(query.get('size')), content: request }
      // The disconnect signal goes only to the upload. Giving it to `transferMail` as well would
      // turn on waiting for a busy mail server.
      return uploadMessage(mail, file, now, disconnectSignal(response))
    }),
    post('api/mail-import-review', [...importGuards, body(MAX_REVIEW_BYTES)], (exchange) => {
      // One signal has two uses: it limits how long mail calls wait for a busy server, and it lets
      // the review itself stop when the page disconnects.
      const signal = disconnectSignal(exchange.response)
      return createImport(exchange, exchange.body.accountId, signal).review(exchange.body.action, signal)
    }),
    post('api/mail-import-renew', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return createImport(exchange, exchange.body.accountId, signal).renew(exchange.body.action, signal)
    }),
    post('api/mail-import-execute', guards, (exchange) => {
      const { accountId, id, revision } = exchange.body
      // Leaving out the signal would not have the same effect as `neverAborted`: mail calls would
      // then stop waiting for a busy mail server.
      return createImport(exchange, accountId, neverAborted).execute(id, revision)
    }),
    post('api/mail-import-check', guards, (exchange) =>
      createRecovery(exchange, exchange.body.accountId, neverAborted).check(exchange.body.id),
    ),
    post('api/mail-import-candidates', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return createRecovery(exchange, exchange.body.accountId, signal).candidates(exchange.body.action, signal)
    }),
    post('api/mail-import-resolve', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return createRecovery(exchange, exchange.body.accountId, signal).resolve(exchange.body.action, signal)
    }),
    post('api/mail-import-cancel', guards, (exchange) => {
      createImport(exchange, exchange.body.accountId).cancel(exchange.body.id, exchange.body.revision)
      return { ok: true }
    }),
    post('api/mail-import-forget', guards, (exchange) => {
      createImport(exchange, exchange.body.accountId).forget(exchange.body.id, exchange.body.revision)
      return { ok: true }
    }),
    post('api/mail-import-release', guards, (exchange) => {
      createImport(exchange, exchange.body.accountId).release(exchange.body.uploadId)
      return { ok: true }
    }),
  ]
}

/** Returns the mail of an account. With a signal, requests wait for a busy mail server until it is aborted. */
function transferMail(
  { connection }: SignedInExchange<object>,
  accountId: unknown,
  retryUntil?: AbortSignal,
): TransferMail {
  // Assigned even when undefined, so that a signal set earlier on the same connection object
  // doesn't stay in effect.
  connection.retryUntil = retryUntil
  return new TransferMail(connection, accountId)
}
