/*
 * Serves downloads, the latest notification, the files packed inside a TNEF attachment, and
 * one-click unsubscribing. Handlers create their mail readers anew for every request, so nothing
 * is kept here between calls. Two pairs of routes work together: the download check returns a
 * revision that the download route accepts as a parameter, and the TNEF listing returns the index
 * that selects a file in the other TNEF route. Only unsubscribing is a write, so it alone has
 * origin, CSRF and body guards.
 */
import { body, csrf, downloadGate, downloadGateCheck, noIdleLimit, origin } from '../http/guards.ts'
import { sendFile } from '../http/reply.ts'
import { type Guard, type Route, read, type SignedInExchange, write } from '../http/route.ts'
import { sendDownload } from '../http/send-download.ts'
import { Failure } from '../jmap/failure.ts'
import { isId } from '../jmap/ids.ts'
import { MailDownloads } from './mail-downloads.ts'
import { MailNotifications } from './mail-notifications.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'
import { attachmentGate, whileConnected } from './reading-routes.ts'
import { readTnef, type TnefFile } from './tnef.ts'
import { oneClickUnsubscribe, UNSUBSCRIBE_HEADERS } from './unsubscribe.ts'

/**
 * Accepts one to three digits, so 0 to 999. A missing index is refused here, because Number(null)
 * would be 0 and select the first file.
 */
const fileIndex: Guard = ({ query }) => {
  if (!/^\d{1,3}$/.test(query.get('index') ?? '')) throw new Failure(400, 'INVALID_ID', 'Invalid attachment.')
}

export const mailToolRoutes: Route[] = [
  read('api/mail-download-check', [downloadGateCheck('DOWNLOAD_BUSY')], async ({ service, query }) => {
    const { accountId, id, partId } = downloadQuery(query)
    const { name, size, revision } = await new MailDownloads(...service).info(accountId, id, partId)
    return { name, size, revision }
  }),
  read('api/mail-download', [downloadGate('DOWNLOAD_BUSY')], async (exchange) => {
    const { service, query } = exchange
    const { accountId, id, partId } = downloadQuery(query)
    await sendDownload(exchange, 'Download', (signal, headers) =>
      new MailDownloads(...service).openDownload(accountId, id, partId, query.get('revision'), signal, headers),
    )
  }),
  read('api/push/latest', [], ({ service, query, app }) =>
    new MailNotifications(...service).latest(query.get('accountId') ?? '', app.now()),
  ),
  read('api/tnef', [attachmentGate, noIdleLimit], async (exchange) => {
    const files = await wrappedFiles(exchange)
    // The index is the position in the decoded list, and the files themselves stay out of the
    // response.
    return { files: files.map(({ name, mediaType, data }, index) => ({ index, name, mediaType, size: data.length })) }
  }),
  read('api/tnef-file', [fileIndex, attachmentGate, noIdleLimit], async (exchange) => {
    const file = (await wrappedFiles(exchange))[Number(exchange.query.get('index'))]
    // The attachment is decoded again for this request, so an index that passed the guard can
    // still lie past the end, such as 5 in a list of 2.
    if (!file) throw new Failure(404, 'ATTACHMENT_UNAVAILABLE', 'This file is no longer available.')
    await sendFile(exchange.response, 'Attachment', { name: file.name, bytes: file.data })
  }),
  write(
    'api/unsubscribe',
    [origin, csrf('Reconnect before unsubscribing.'), body(8192)],
    async ({ service, body, app }) => {
      const { accountId, id } = body
      if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
      // Only the id and the headers needed for unsubscribing are requested, not the message text.
      const properties = ['id', ...UNSUBSCRIBE_HEADERS]
      const message = await new ReadOnlyJmap(...service).email(String(accountId), id, { properties })
      if (!message) throw new Failure(404, 'MESSAGE_GONE', 'This message is no longer available.')
      return oneClickUnsubscribe(message, app.unsubscribeTransport)
    },
  ),
]

/**
 * A missing account or message id becomes an empty string, but a missing part id stays null, so
 * callers can tell it apart.
 */
function downloadQuery(query: URLSearchParams) {
  return { accountId: query.get('accountId') ?? '', id: query.get('id') ?? '', partId: query.get('partId') }
}

async function wrappedFiles(exchange: SignedInExchange): Promise<TnefFile[]> {
  const { accountId, id, partId } = downloadQuery(exchange.query)
  const { bytes } = await new ReadOnlyJmap(...whileConnected(exchange)).attachment(accountId, id, partId ?? '')
  return readTnef(bytes)
}
