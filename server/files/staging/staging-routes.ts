/*
 * Maps the HTTP requests for resumable uploads to a `FileStagingService`, built anew for each
 * request from the signed-in connection, the account named in the query or body, and the shared
 * store. Requests that only read pass the storage check alone; those that change something pass
 * the origin and CSRF checks before it. A chunk is the one upload step whose body is raw bytes:
 * `append` gets a callback, through which `readChunk` takes them from the request.
 */
import type { IncomingMessage } from 'node:http'
import { FILE_CHUNK_SIZE } from '../../../shared/files/file-uploads.ts'
import { readFileBody } from '../../http/body.ts'
import { body, bufferedUploadGate, csrf, drain, longWork, noIdleLimit, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { Failure } from '../../lib/failure.ts'
import { FilesJmap } from '../files-jmap.ts'
import type { FileStaging } from './file-staging.ts'
import { FileStagingService } from './file-staging-service.ts'

const requiresVault = vault('FILE_STAGE_UNAVAILABLE', 'Upload recovery requires server storage.')
const changeGuards = [originCheck, csrf('Reconnect before changing files.'), requiresVault]

export function stagingRoutes(staging: FileStaging | undefined): Route[] {
  /** `requiresVault` has checked that the store exists. */
  const uploads = ({ app, connection }: Pick<SignedInExchange, 'app' | 'connection'>, accountId: unknown) =>
    new FileStagingService(new FilesJmap(connection, accountId, app.fileCoordinator), staging!)
  return [
    get('api/file-stages', [requiresVault], (exchange) => ({
      items: uploads(exchange, exchange.query.get('accountId')).list(),
    })),
    get('api/file-stage-evidence', [requiresVault], (exchange) =>
      uploads(exchange, exchange.query.get('accountId')).evidence(exchange.query.get('id')),
    ),
    post('api/file-stage-create', [...changeGuards, body()], (exchange) =>
      uploads(exchange, exchange.body.accountId).create(exchange.body.id, exchange.body.file),
    ),
    post(
      'api/file-stage-chunk',
      [...changeGuards, bufferedUploadGate('FILE_TRANSFER_BUSY', FILE_CHUNK_SIZE), drain],
      (exchange) => {
        const { query, request } = exchange
        // Only plain decimals count: `0` and `4096` pass, while a missing offset, `-1`, `1e3` and
        // `007` become NaN. `Number(null)` is 0, so without the test a missing offset would look
        // like the first chunk.
        const offset = /^(0|[1-9]\d*)$/.test(query.get('offset') ?? '') ? Number(query.get('offset')) : Number.NaN
        // The body stays unread until `append` calls back with the size that it expects.
        return uploads(exchange, query.get('accountId')).append(query.get('id'), offset, (size) =>
          readChunk(request, size),
        )
      },
    ),
    post('api/file-stage-rename', [...changeGuards, body()], (exchange) =>
      uploads(exchange, exchange.body.accountId).rename(exchange.body.id, exchange.body.name),
    ),
    post('api/file-stage-publish', [...changeGuards, noIdleLimit, longWork, body()], (exchange) => {
      const { app, session, body } = exchange
      // Passed on uncalled, so that `publish` chooses the moment at which the transfer begins.
      const begin = () => app.transfers.begin('upload', session, 'FILE_TRANSFER_BUSY')
      return uploads(exchange, body.accountId).publish(body.id, { begin })
    }),
    post('api/file-stage-discard', [...changeGuards, body()], (exchange) =>
      uploads(exchange, exchange.body.accountId).discard(exchange.body.id),
    ),
  ]
}

/** Reads a chunk, which must have exactly the expected size. */
async function readChunk(request: IncomingMessage, size: number): Promise<Buffer> {
  const { 'content-type': type = '', 'content-length': length } = request.headers
  // Parameters are cut off, so `application/octet-stream; charset=binary` passes. A missing header
  // becomes an empty text and is refused.
  if (type.split(';')[0]?.trim() !== 'application/octet-stream')
    throw new Failure(415, 'INVALID_FILE_TYPE', 'Upload chunks must contain file bytes.')
  // A request may come without a Content-Length, so only a stated length can be refused before the
  // body is read.
  if (length !== undefined && Number(length) !== size)
    throw new Failure(400, 'FILE_SIZE_MISMATCH', 'This chunk does not match its expected size.')
  const tooLarge = () => new Failure(413, 'FILE_SIZE_MISMATCH', 'This chunk is larger than expected.')
  const interrupted = new Failure(400, 'FILE_SIZE_MISMATCH', 'This chunk was interrupted. Retry to continue.')
  const bytes = await readFileBody(request, size, tooLarge).catch((error: unknown) => {
    if (!(error instanceof Failure)) throw error
    if (error.status === 408)
      throw new Failure(408, 'FILE_UPLOAD_INTERRUPTED', 'This upload chunk timed out. Retry to continue.')
    // `INVALID_BODY` becomes the same error as a short body, so the client gets one hint to retry
    // for both.
    throw error.code === 'INVALID_BODY' ? interrupted : error
  })
  // `tooLarge` covers only the upper end; 4 bytes where 5 are expected have to be refused here.
  if (bytes.length < size) throw interrupted
  return bytes
}
