import { body, csrf, drain, longWork, noIdleLimit, originCheck, uploadGate } from '../../http/guards.ts'
import { disconnectSignal } from '../../http/response.ts'
import { type Route, type SignedInExchange, post } from '../../http/route.ts'
import { Failure } from '../../lib/failure.ts'
import { FilesJmap } from '../files-jmap.ts'
import { FileActions } from './file-actions.ts'
import { receiveUpload } from './uploads.ts'

const changing = [originCheck, csrf('Reconnect before changing files.')]
/** Each action may come with a long name and ids. */
const SEVERAL_BYTES = 1_048_576

export const fileWritingRoutes: Route[] = [
  post('api/file-action', [...changing, noIdleLimit, body()], ({ app, mailServer, body }) =>
    new FileActions(new FilesJmap(mailServer, body.accountId, app.fileTurns)).save(body.action),
  ),
  post(
    'api/file-actions',
    [...changing, noIdleLimit, longWork, body(SEVERAL_BYTES)],
    async ({ app, mailServer, body }) => ({
      outcomes: await new FileActions(new FilesJmap(mailServer, body.accountId, app.fileTurns)).saveAll(body.actions),
    }),
  ),
  post(
    'api/file-upload',
    [...changing, uploadGate('FILE_TRANSFER_BUSY'), noIdleLimit, longWork, drain],
    ({ mailServer, query, request, response }) =>
      receiveUpload(
        new FilesJmap(mailServer, query.get('accountId')),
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

function declaredSize({ query, request }: Pick<SignedInExchange, 'query' | 'request'>): number {
  const length = request.headers['content-length']
  const size = query.get('size') ?? length ?? ''
  if (!/^\d+$/.test(size) || !Number.isSafeInteger(Number(size)))
    throw new Failure(400, 'INVALID_FILE_SIZE', 'The file size is invalid. Choose the file again.')
  if (length !== undefined && Number(length) !== Number(size))
    throw new Failure(400, 'FILE_SIZE_MISMATCH', 'The upload does not match the selected file size.')
  return Number(size)
}
