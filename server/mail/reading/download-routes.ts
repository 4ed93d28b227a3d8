/*
 * Serves attachments, original messages and the files inside TNEF attachments, and offers a
 * separate download with a check beforehand. The attachment, original and TNEF routes read whole
 * files through `ReadOnlyJmap`, on a connection that is canceled when the client disconnects, and
 * share one gate. The `mail-download` routes use `MailDownloads` on the exchange's own connection
 * instead.
 */
import { bufferedDownloadGate, downloadGate, downloadGateCheck, noIdleLimit } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { type Guard, get, type Route, type SignedInExchange } from '../../http/route.ts'
import { sendDownload, sendFile } from '../../http/send-download.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import { Failure } from '../../lib/failure.ts'
import { MailDownloads } from './mail-downloads.ts'
import { ReadOnlyJmap, type WholeFile } from './read-only-jmap.ts'
import { readTnef, type TnefFile } from './tnef.ts'

const attachmentGate = bufferedDownloadGate('DOWNLOAD_BUSY', 'Another attachment is transferring. Try again shortly.')

/**
 * Accepts one to three digits, so 0 to 999 pass, while a missing or negative index fails with
 * status 400.
 */
const fileIndex: Guard = ({ query }) => {
  if (!/^\d{1,3}$/.test(query.get('index') ?? '')) throw new Failure(400, 'INVALID_ID', 'Invalid attachment.')
}

export const downloadRoutes: Route[] = [
  get('api/attachment', [attachmentGate, noIdleLimit], (exchange) =>
    sendFile(exchange, 'Attachment', () => readAttachment(exchange)),
  ),
  get('api/message-original', [attachmentGate, noIdleLimit], (exchange) => {
    const { accountId, id } = requestedPart(exchange)
    const mail = new ReadOnlyJmap(abortOnDisconnect(exchange), accountId)
    return sendFile(exchange, 'Attachment', () => mail.originalMessage(id))
  }),
  get('api/mail-download-check', [downloadGateCheck('DOWNLOAD_BUSY')], async (exchange) => {
    const { accountId, id, partId } = requestedPart(exchange)
    // Only these three properties go to the client. `api/mail-download` reads a `revision`
    // parameter as well and passes it to `openDownload`.
    const { name, size, revision } = await new MailDownloads(exchange.connection, accountId).info(id, partId)
    return { name, size, revision }
  }),
  get('api/mail-download', [downloadGate('DOWNLOAD_BUSY')], async (exchange) => {
    const { accountId, id, partId } = requestedPart(exchange)
    const revision = exchange.query.get('revision')
    // The callback receives its own signal, so this connection is not wrapped by
    // `abortOnDisconnect`.
    await sendDownload(exchange, 'Download', (signal, headers) =>
      new MailDownloads(exchange.connection, accountId).openDownload(id, partId, revision, signal, headers),
    )
  }),
  get('api/tnef', [attachmentGate, noIdleLimit], async (exchange) => {
    const files = await readTnefFiles(exchange)
    // Lists sizes without the contents. `index` is the position in the parsed list, by which
    // `api/tnef-file` finds a file.
    return { files: files.map(({ name, mediaType, data }, index) => ({ index, name, mediaType, size: data.length })) }
  }),
  get('api/tnef-file', [fileIndex, attachmentGate, noIdleLimit], (exchange) =>
    sendFile(exchange, 'Attachment', async () => {
      // Reads and parses the attachment again for this request, so an index only fits as long as
      // `readTnef` returns the files in the same order. An index past the end gives status 404.
      const file = (await readTnefFiles(exchange))[Number(exchange.query.get('index'))]
      if (!file) throw new Failure(404, 'ATTACHMENT_UNAVAILABLE', 'This file is no longer available.')
      return { name: file.name, bytes: file.data }
    }),
  ),
]

/** The message or part in a request. The services reject empty values. */
function requestedPart({ query }: SignedInExchange) {
  // A missing `accountId` or `partId` stays null, while a missing `id` becomes an empty string.
  return { accountId: query.get('accountId'), id: query.get('id') ?? '', partId: query.get('partId') }
}

async function readAttachment(exchange: SignedInExchange): Promise<WholeFile> {
  const { accountId, id, partId } = requestedPart(exchange)
  // `attachment` gets an empty string instead of null for a missing part.
  return new ReadOnlyJmap(abortOnDisconnect(exchange), accountId).attachment(id, partId ?? '')
}

async function readTnefFiles(exchange: SignedInExchange): Promise<TnefFile[]> {
  const { bytes } = await readAttachment(exchange)
  return readTnef(bytes)
}

/**
 * Returns a connection whose requests are canceled when the client disconnects, so that the next transfer can start.
 */
function abortOnDisconnect({ connection, response }: SignedInExchange): JmapConnection {
  const { server, session, authorization, fetcher } = connection
  const disconnected = disconnectSignal(response)
  const abortableFetcher: typeof fetcher = (url, init) => {
    // Keeps a signal that the caller has set: either one cancels the request. It has to come after
    // the spread to take effect.
    return fetcher(url, { ...init, signal: init?.signal ? AbortSignal.any([disconnected, init.signal]) : disconnected })
  }
  // A new connection leaves the one in the exchange unchanged for other uses.
  return new JmapConnection(server, session, authorization, abortableFetcher)
}
