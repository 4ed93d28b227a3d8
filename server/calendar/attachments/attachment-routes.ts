/*
 * Defines the HTTP routes for adding, removing, listing the writability of, and downloading
 * calendar attachments. Each handler creates its own CalendarAttachments for the connection and
 * the requested account, and leaves the actual work to it. The two routes that change something
 * also check the origin and a CSRF token, while both file transfers pass a gate and run without
 * the idle limit.
 */
import type { IncomingMessage } from 'node:http'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { receiveFile } from '../../http/body.ts'
import { body, bufferedDownloadGate, csrf, noIdleLimit, originCheck, uploadGate } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { sendFile } from '../../http/send-download.ts'
import { CalendarAttachments, tooLarge } from './calendar-attachments.ts'

export const attachmentRoutes: Route[] = [
  post(
    'api/calendar-attachment-add',
    [originCheck, csrf('Reconnect before attaching a file.'), uploadGate('UPLOAD_BUSY'), noIdleLimit],
    async (exchange) => {
      const { connection, query, request } = exchange
      // The body consists of the file's bytes alone, so the account and event ids come from the
      // query, and the name and type from headers.
      const attachments = new CalendarAttachments(connection, query.get('accountId'))
      const bytes = await receiveFile(exchange, ATTACHMENT_LIMIT, tooLarge)
      const file = { name: fileNameOf(request), type: request.headers['content-type'] ?? '', bytes }
      return { ...(await attachments.add(query.get('id'), file)), attachmentsWritable: true }
    },
  ),
  post(
    'api/calendar-attachment-remove',
    [originCheck, csrf('Reconnect before removing an attachment.'), body(8192)],
    async ({ connection, body: { accountId, id, linkId } }) => ({
      ...(await new CalendarAttachments(connection, accountId).remove(id, linkId)),
      attachmentsWritable: true,
    }),
  ),
  get('api/calendar-attachments', [], async ({ connection, query }) => ({
    writable: await new CalendarAttachments(connection, query.get('accountId')).writable(),
  })),
  get('api/calendar-attachment', [bufferedDownloadGate('DOWNLOAD_BUSY'), noIdleLimit], (exchange) => {
    const { connection, query } = exchange
    const attachments = new CalendarAttachments(connection, query.get('accountId'))
    // The download is passed as a function, so sendFile decides when it starts.
    return sendFile(exchange, 'Attachment', () => attachments.download(query.get('id'), query.get('link')))
  }),
]

function fileNameOf({ headers }: IncomingMessage): string {
  try {
    // The name arrives percent-encoded: `Caf%C3%A9.pdf` becomes `Café.pdf`. A malformed sequence
    // such as a lone `%` makes decodeURIComponent throw, and the upload then goes on under the
    // default name.
    return decodeURIComponent(String(headers['x-tavro-filename'] ?? 'attachment'))
  } catch {
    return 'attachment'
  }
}
