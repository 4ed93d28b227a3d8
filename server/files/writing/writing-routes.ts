/*
 * Maps three POST endpoints to the code that changes files: one saves a single action, one saves a
 * list and returns its outcomes, and one receives a file's content. The action routes take their
 * input from the parsed body, while the upload route takes its details from the query string and
 * passes on the request itself as the content.
 */
import { body, csrf, drain, longWork, noIdleLimit, originCheck, uploadGate } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { post, type Route, type SignedInExchange } from '../../http/route.ts'
import { Failure } from '../../lib/failure.ts'
import { FilesJmap } from '../files-jmap.ts'
import { FileActions } from './file-actions.ts'
import { receiveUpload } from './uploads.ts'

const changeGuards = [originCheck, csrf('Reconnect before changing files.')]
/** Each action may contain a long name and long ids. */
const MAX_ACTIONS_BYTES = 1_048_576

export const fileWritingRoutes: Route[] = [
  post('api/file-action', [...changeGuards, noIdleLimit, body()], ({ app, connection, body }) =>
    new FileActions(new FilesJmap(connection, body.accountId, app.fileCoordinator)).save(body.action),
  ),
  post(
    'api/file-actions',
    [...changeGuards, noIdleLimit, longWork, body(MAX_ACTIONS_BYTES)],
    async ({ app, connection, body }) => ({
      outcomes: await new FileActions(new FilesJmap(connection, body.accountId, app.fileCoordinator)).saveAll(
        body.actions,
      ),
    }),
  ),
  post(
    'api/file-upload',
    [...changeGuards, uploadGate('FILE_TRANSFER_BUSY'), noIdleLimit, longWork, drain],
    ({ connection, query, request, response }) =>
      receiveUpload(
        new FilesJmap(connection, query.get('accountId')),
        {
          name: query.get('name') ?? '',
          parentId: query.get('parentId') || null,
          mediaType: query.get('type') || 'application/octet-stream',
          size: declaredSize({ query, request }),
          content: request,
          replaced: query.has('replaceId')
            ? { id: query.get('replaceId'), revision: query.get('revision') }
            : undefined,
        },
        disconnectSignal(response),
      ),
  ),
]

/**
 * Prefers the size in the query and uses Content-Length if the query has none. If both exist they
 * must agree: size=5 with a length of 5 gives 5, but with a length of 6 it fails.
 */
function declaredSize({ query, request }: Pick<SignedInExchange, 'query' | 'request'>): number {
  const length = request.headers['content-length']
  const size = query.get('size') ?? length ?? ''
  // With neither value, the empty string fails the digit test, as do "-1" and "1e3". Numbers
  // beyond the safe integer range would be rounded, so they are refused too.
  if (!/^\d+$/.test(size) || !Number.isSafeInteger(Number(size)))
    throw new Failure(400, 'INVALID_FILE_SIZE', 'The file size is invalid. Choose the file again.')
  if (length !== undefined && Number(length) !== Number(size))
    throw new Failure(400, 'FILE_SIZE_MISMATCH', 'The upload does not match the selected file size.')
  return Number(size)
}
