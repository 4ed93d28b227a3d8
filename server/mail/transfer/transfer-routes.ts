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

const SELECTION_BYTES = 1_048_576
/** A message may come with so many folders and marks, each name in quotes and with a comma. */
const REVIEW_BYTES = 8192 + BACKUP_MAILBOX_LIMIT * 1027 + MAX_KEYWORDS * 258

const storage = vault('IMPORT_UNAVAILABLE', 'Mail import requires persistent storage on this Tavro installation.')
const importGuards = [
  originCheck,
  csrf('Reconnect before importing mail.'),
  storage,
  uploadGate('FILE_TRANSFER_BUSY'),
  noIdleLimit,
  longWork,
]

/** The size that the page has declared is the one that is on its way. */
const declaredSize: Guard = ({ query, request }) => {
  const size = query.get('size') ?? ''
  const length = request.headers['content-length']
  if (
    !/^\d+$/.test(size) ||
    !Number.isSafeInteger(Number(size)) ||
    (length !== undefined && Number(length) !== Number(size))
  )
    throw new Failure(400, 'INVALID_IMPORT_FILE', 'The selected message size does not match the upload.')
}

export function exportRoutes(now: () => number): Route[] {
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
        body(SELECTION_BYTES),
      ],
      async (exchange) => {
        const { accountId, ids, scope } = exchange.body
        if (ids !== undefined && scope !== undefined)
          throw new Failure(400, 'INVALID_EXPORT', 'Choose selected messages or a complete export.')
        const signal = disconnectSignal(exchange.response)
        const mail = transferMail(exchange, accountId, signal)
        const manifest = await (scope === undefined ? selectionManifest(mail, ids) : scopeManifest(mail, scope, signal))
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
      await sendArchive(response, manifest.name, archive, signal)
    }),
  ]
}

export function importRoutes(journal: ImportJournal | undefined, now: () => number): Route[] {
  /** The guards have seen to it that there is a journal. */
  const importing = (exchange: SignedInExchange<object>, accountId: unknown, signal?: AbortSignal) =>
    new MailImport(transferMail(exchange, accountId, signal), journal!, now)
  const recovering = (exchange: SignedInExchange<object>, accountId: unknown, signal?: AbortSignal) =>
    new ImportRecovery(transferMail(exchange, accountId, signal), journal!)
  /** For what is not broken off when the page goes away. */
  const toTheEnd = new AbortController().signal
  const guards = [...importGuards, body()]
  return [
    get('api/mail-import-options', [storage], (exchange) =>
      importing(exchange, exchange.query.get('accountId')).options(),
    ),
    post('api/mail-import-upload', [...importGuards, drain, declaredSize], async (exchange) => {
      const { query, request, response } = exchange
      // Nothing waits here for a busy mail server: the page knows better when to go on.
      const mail = transferMail(exchange, query.get('accountId'))
      new MailImport(mail, journal!, now).checkEnabled()
      const file = { name: query.get('name'), size: Number(query.get('size')), content: request }
      return uploadMessage(mail, file, now, disconnectSignal(response))
    }),
    post('api/mail-import-review', [...importGuards, body(REVIEW_BYTES)], (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return importing(exchange, exchange.body.accountId, signal).review(exchange.body.action, signal)
    }),
    post('api/mail-import-renew', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return importing(exchange, exchange.body.accountId, signal).renew(exchange.body.action, signal)
    }),
    post('api/mail-import-execute', guards, (exchange) => {
      const { accountId, id, revision } = exchange.body
      return importing(exchange, accountId, toTheEnd).execute(id, revision)
    }),
    post('api/mail-import-check', guards, (exchange) =>
      recovering(exchange, exchange.body.accountId, toTheEnd).check(exchange.body.id),
    ),
    post('api/mail-import-candidates', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return recovering(exchange, exchange.body.accountId, signal).candidates(exchange.body.action, signal)
    }),
    post('api/mail-import-resolve', guards, (exchange) => {
      const signal = disconnectSignal(exchange.response)
      return recovering(exchange, exchange.body.accountId, signal).resolve(exchange.body.action, signal)
    }),
    post('api/mail-import-cancel', guards, (exchange) => {
      importing(exchange, exchange.body.accountId).cancel(exchange.body.id, exchange.body.revision)
      return { ok: true }
    }),
    post('api/mail-import-forget', guards, (exchange) => {
      importing(exchange, exchange.body.accountId).forget(exchange.body.id, exchange.body.revision)
      return { ok: true }
    }),
    post('api/mail-import-release', guards, (exchange) => {
      importing(exchange, exchange.body.accountId).release(exchange.body.uploadId)
      return { ok: true }
    }),
  ]
}

/** An account's mail; with a signal, a busy mail server is waited for until that fires. */
function transferMail(
  { mailServer }: SignedInExchange<object>,
  accountId: unknown,
  patience?: AbortSignal,
): TransferMail {
  mailServer.retryUntil = patience
  return new TransferMail(mailServer, accountId)
}
