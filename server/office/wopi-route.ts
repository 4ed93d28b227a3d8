/*
 * Translates the HTTP requests of editors into calls to the office services. The path and the
 * token are checked first; then the method, the kind of path and the override header select the
 * operation. Saves and lock operations are answered with headers only, information and copies with
 * JSON, and contents as a stream. Errors from all of these end in sendFailure, which picks the
 * status and adds the lock to conflicts.
 */
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { noIdleLimit } from '../http/guards.ts'
import { logError } from '../http/log-error.ts'
import { closeWhenStalled, disconnectSignal, json, sendError } from '../http/response.ts'
import type { Exchange, PublicRoute } from '../http/route.ts'
import { Failure } from '../lib/failure.ts'
import { LOCK_OPERATIONS, type LockOperation, type OfficeFiles } from './office-files.ts'
import { isToken } from './office-grants.ts'
import type { DocumentSaves } from './saving/document-saves.ts'
import type { SaveAs } from './saving/save-as.ts'

/**
 * The second group matches only for requests about the contents, and its presence separates the
 * two kinds of path.
 */
const DOCUMENT = /^wopi\/files\/([\w-]{43})(\/contents)?$/

/** Editors treat each conflict (409) as a change by somebody else, so other failures need another status. */
const STATUS_BY_CODE: Record<string, number> = { FILE_QUOTA: 413, FILE_SAVE_UNCERTAIN: 503, FILE_TRANSFER_BUSY: 503 }

interface WopiServices {
  files: OfficeFiles
  saves: DocumentSaves
  saveAs: SaveAs
  /** The URL under which editors reach the documents, whatever host their requests contain. */
  publicBaseUrl: string
}

/**
 * The only route for requests of the external editor. What they may do only depends on their token: cookies are
 * ignored, and other pages can't read the responses.
 */
export function wopiRoute(services: WopiServices): PublicRoute {
  return {
    method: 'any',
    path: 'wopi/files/*',
    guards: [noIdleLimit],
    handler: async (exchange) => {
      try {
        await handleRequest(services, exchange)
      } catch (error) {
        // The lock is passed as a function because it is looked up only for a conflict whose error
        // doesn't contain one.
        sendFailure(exchange.response, error, () => currentLock(services, exchange))
      }
    },
  }
}

async function handleRequest({ files, saves, saveAs, publicBaseUrl }: WopiServices, exchange: Exchange): Promise<void> {
  const { request, response, path, query } = exchange
  // If the path doesn't match, the empty array leaves fileId undefined, and the request ends with
  // status 404.
  const [, fileId, contents] = DOCUMENT.exec(path) ?? []
  if (!fileId) throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable.')
  // The token must occur exactly once. With several, it would be unclear which of them counts.
  const [token, ...others] = query.getAll('access_token')
  if (!isToken(token) || others.length > 0)
    throw new Failure(401, 'OFFICE_SESSION_EXPIRED', 'Reopen this document from Tavro.')
  // Checks the token before the response can reveal anything about the document.
  files.lockValue(token, fileId)

  const { headers } = request
  const lock = headerValue(headers, 'x-wopi-lock')
  const override = headerValue(headers, 'x-wopi-override')
  const operation = `${request.method} ${contents ? 'contents' : 'file'}`
  if (operation === 'GET file') return json(response, 200, await files.checkFileInfo(token, fileId))
  if (operation === 'GET contents') return sendDocument(files, token, fileId, exchange)
  if (operation === 'POST contents' && override === 'PUT') {
    // The request itself is the stream of the body, so nothing may read from it before this call.
    // The same applies to Save As below.
    const { version } = await saves.putFile(token, fileId, request, { length: headers['content-length'], lock })
    return sendEmpty(response, { version })
  }
  if (operation === 'POST file' && override === 'PUT_RELATIVE') {
    const { name, version, access } = await saveAs.putRelativeFile(token, fileId, request, headers)
    // The id is resolved relative to the base, so a base with a path has to end with a slash.
    // Against "/wopi/files/" the id is appended, but against "/wopi/files" it would replace
    // "files".
    const url = new URL(access.fileId, publicBaseUrl)
    url.searchParams.set('access_token', access.token)
    response.setHeader('x-wopi-itemversion', version)
    return json(response, 200, { Name: name, Url: url.href })
  }
  if (operation === 'POST file' && isLockOperation(override))
    return sendEmpty(
      response,
      await files.lock(token, fileId, override, { value: lock, old: headerValue(headers, 'x-wopi-oldlock') }),
    )
  // Also reached by a known path whose override header is missing or doesn't fit the method.
  throw new Failure(501, 'OFFICE_OPERATION_UNAVAILABLE', 'This document operation is not available.')
}

async function sendDocument(
  files: OfficeFiles,
  token: string,
  fileId: string,
  { request, response }: Exchange,
): Promise<void> {
  const signal = disconnectSignal(response)
  const maxSize = headerValue(request.headers, 'x-wopi-maxexpectedsize')
  const { size, version, stream, cancel } = await files.getFile(token, fileId, { maxSize, signal })
  try {
    // From here on the status can't change any more. If the transfer fails later, sendFailure can
    // only break off the connection.
    response.writeHead(200, {
      'content-type': 'application/octet-stream',
      'content-length': size,
      'x-wopi-itemversion': version,
    })
    closeWhenStalled(response)
    await pipeline(stream, response, { signal })
  } finally {
    // Runs after a complete transfer as well as after an error or a disconnect.
    cancel()
  }
}

function sendEmpty(response: ServerResponse, { version, lock }: { version: string; lock?: string }): void {
  response.setHeader('x-wopi-itemversion', version)
  // An empty lock is still sent as a header. Only undefined leaves it out.
  if (lock !== undefined) response.setHeader('x-wopi-lock', lock)
  response.writeHead(200, { 'content-length': 0 }).end()
}

function sendFailure(response: ServerResponse, error: unknown, getLock: () => string): void {
  logError(error)
  // A document that was sent only in part must not look complete.
  if (response.headersSent) return void response.destroy()
  // Errors that aren't a Failure get a general message, so their details appear in the log but not
  // in the response.
  const { code, message, retryAfter, lock, ...failure } = (
    error instanceof Failure ? error : new Failure(500, 'OFFICE_FAILED', 'The document request could not be completed.')
  ) as Failure & { lock?: string }
  // The table takes precedence over the error's own status, so FILE_QUOTA is sent as 413 whatever
  // status it was created with.
  const status = STATUS_BY_CODE[code] ?? failure.status
  // A lock in the error comes first. In Save As it belongs to the document at the destination,
  // whereas getLock returns the lock of the document in the path.
  if (status === 409) response.setHeader('x-wopi-lock', lock ?? getLock())
  if (retryAfter !== undefined) response.setHeader('retry-after', retryAfter)
  void sendError(response, status, { code, message })
}

/** Returns the document's current lock. Each response with status 409 has to contain it. */
function currentLock({ files }: WopiServices, { path, query }: Exchange): string {
  return files.lockValue(query.get('access_token') ?? '', DOCUMENT.exec(path)?.[1] ?? '')
}

function headerValue(headers: IncomingHttpHeaders, name: string): string | undefined {
  const value = headers[name]
  // A header that is given as a list becomes one string with commas, so callers only have to
  // handle a string or undefined.
  return Array.isArray(value) ? value.join() : value
}

function isLockOperation(value: unknown): value is LockOperation {
  return (LOCK_OPERATIONS as readonly unknown[]).includes(value)
}
