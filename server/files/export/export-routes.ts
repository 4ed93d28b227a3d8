/*
 * Offers the download of selected files in two steps. The first request sends the ids, has a
 * manifest prepared and gets a ticket with a short summary. The second presents the ticket, which
 * leads back to the manifest, and receives the archive.
 */
import { ExportTickets } from '../../http/export-tickets.ts'
import { body, csrf, downloadGate, longWork, noIdleLimit, originCheck } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { sendArchive } from '../../http/send-download.ts'
import { FilesJmap } from '../files-jmap.ts'
import { type FileExportManifest, FileExports } from './file-exports.ts'

/**
 * 512 KiB, for a request body that lists the id of each selected item.
 */
const MAX_SELECTION_BYTES = 524_288

export function fileExportRoutes(now: () => number): Route[] {
  // Created once for both routes, since the second has to find what the first has stored.
  const tickets = new ExportTickets<FileExportManifest>(now)
  return [
    post(
      'api/file-export-prepare',
      [
        originCheck,
        csrf('Reconnect before downloading selected files.'),
        downloadGate('DOWNLOAD_BUSY'),
        noIdleLimit,
        longWork,
        body(MAX_SELECTION_BYTES),
      ],
      async (exchange) => {
        const { body, response, session } = exchange
        const signal = disconnectSignal(response)
        const manifest = await fileExports(exchange, body.accountId, signal).prepare(body.ids, signal)
        const { count, folders, renamed } = manifest
        // The manifest itself stays here. The browser gets only the ticket and the numbers to
        // show.
        return { ...tickets.issue(session, manifest), count, folders, renamed }
      },
    ),
    get('api/file-export', [downloadGate('DOWNLOAD_BUSY'), noIdleLimit, longWork], async (exchange) => {
      const { query, response, session } = exchange
      const accountId = query.get('accountId')
      // Looked up by session and account as well as ticket, before any file is opened.
      const manifest = tickets.get(session, accountId, query.get('ticket'))
      const signal = disconnectSignal(response)
      const archive = await fileExports(exchange, accountId, signal).open(manifest, signal)
      await sendArchive(response, manifest.name, archive, signal)
    }),
  ]
}

/** If the mail server limits requests, the export waits, since thousands of files need more than one minute allows. */
function fileExports({ connection }: SignedInExchange<object>, accountId: unknown, signal: AbortSignal): FileExports {
  connection.retryUntil = signal
  return new FileExports(new FilesJmap(connection, accountId))
}
