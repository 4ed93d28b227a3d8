import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { noIdleLimit } from '../http/guards.ts'
import { closeWhenStalled, disconnectSignal, sendJson, sendError } from '../http/response.ts'
import { logError } from '../http/log-error.ts'
import type { Exchange, PublicRoute } from '../http/route.ts'
import { Failure } from '../lib/failure.ts'
import { LOCK_OPERATIONS, type LockOperation, type OfficeFiles } from './office-files.ts'
import { isToken } from './office-grants.ts'
import type { SaveAs } from './saving/save-as.ts'
import type { DocumentSaves } from './saving/save-document.ts'

const DOCUMENT = /^wopi\/files\/([\w-]{43})(\/contents)?$/

/** Editors take any conflict for somebody else's text. */
const STATUS: Record<string, number> = { FILE_QUOTA: 413, FILE_SAVE_UNCERTAIN: 503, FILE_TRANSFER_BUSY: 503 }

interface WopiPlace {
  files: OfficeFiles
  saves: DocumentSaves
  saveAs: SaveAs
  /** Where editors find the documents, whatever host they name themselves. */
  publicBaseUrl: string
}

/**
 * The one place where the outside editor reaches this server. What it may do follows from its token alone: no cookie
 * counts here, and no other page gets anything from it.
 */
export function wopiRoute(place: WopiPlace): PublicRoute {
  return {
    method: 'any',
    path: 'wopi/files/*',
    guards: [noIdleLimit],
    handler: async (exchange) => {
      try {
        await answer(place, exchange)
      } catch (error) {
        refuse(exchange.response, error, () => held(place, exchange))
      }
    },
  }
}

async function answer({ files, saves, saveAs, publicBaseUrl }: WopiPlace, exchange: Exchange): Promise<void> {
  const { request, response, path, query } = exchange
  const [, fileId, contents] = DOCUMENT.exec(path) ?? []
  if (!fileId) throw new Failure(404, 'OFFICE_FILE_UNAVAILABLE', 'This document is unavailable.')
  const [token, ...others] = query.getAll('access_token')
  if (!isToken(token) || others.length > 0)
    throw new Failure(401, 'OFFICE_SESSION_EXPIRED', 'Reopen this document from Tavro.')
  // Before it is told what there is, an editor shows that it was let in.
  files.heldLock(token, fileId)

  const { headers } = request
  const lock = text(headers, 'x-wopi-lock')
  const override = text(headers, 'x-wopi-override')
  const asked = `${request.method} ${contents ? 'contents' : 'file'}`
  if (asked === 'GET file') return sendJson(response, 200, await files.checkFileInfo(token, fileId))
  if (asked === 'GET contents') return sendDocument(files, token, fileId, exchange)
  if (asked === 'POST contents' && override === 'PUT') {
    const { version } = await saves.putFile(token, fileId, request, { length: headers['content-length'], lock })
    return done(response, { version })
  }
  if (asked === 'POST file' && override === 'PUT_RELATIVE') {
    const { name, version, access } = await saveAs.putRelativeFile(token, fileId, request, headers)
    const url = new URL(access.fileId, publicBaseUrl)
    url.searchParams.set('access_token', access.token)
    response.setHeader('x-wopi-itemversion', version)
    return sendJson(response, 200, { Name: name, Url: url.href })
  }
  if (asked === 'POST file' && isLockOperation(override))
    return done(
      response,
      await files.lock(token, fileId, override, { value: lock, old: text(headers, 'x-wopi-oldlock') }),
    )
  throw new Failure(501, 'OFFICE_OPERATION_UNAVAILABLE', 'This document operation is not available.')
}

async function sendDocument(
  files: OfficeFiles,
  token: string,
  fileId: string,
  { request, response }: Exchange,
): Promise<void> {
  const signal = disconnectSignal(response)
  const most = text(request.headers, 'x-wopi-maxexpectedsize')
  const { size, version, stream, cancel } = await files.getFile(token, fileId, { most, signal })
  try {
    response.writeHead(200, {
      'content-type': 'application/octet-stream',
      'content-length': size,
      'x-wopi-itemversion': version,
    })
    closeWhenStalled(response)
    await pipeline(stream, response, { signal })
  } finally {
    cancel()
  }
}

function done(response: ServerResponse, { version, lock }: { version: string; lock?: string }): void {
  response.setHeader('x-wopi-itemversion', version)
  if (lock !== undefined) response.setHeader('x-wopi-lock', lock)
  response.writeHead(200, { 'content-length': 0 }).end()
}

function refuse(response: ServerResponse, error: unknown, held: () => string): void {
  logError(error)
  // A document that breaks off must not look complete.
  if (response.headersSent) return void response.destroy()
  const { code, message, retryAfter, lock, ...failure } = (
    error instanceof Failure ? error : new Failure(500, 'OFFICE_FAILED', 'The document request could not be completed.')
  ) as Failure & { lock?: string }
  const status = STATUS[code] ?? failure.status
  if (status === 409) response.setHeader('x-wopi-lock', lock ?? held())
  if (retryAfter !== undefined) response.setHeader('retry-after', retryAfter)
  void sendError(response, status, { code, message })
}

/** Who has the document, for a conflict that says nothing of it: an empty answer means nobody. */
function held({ files }: WopiPlace, { path, query }: Exchange): string {
  return files.heldLock(query.get('access_token') ?? '', DOCUMENT.exec(path)?.[1] ?? '')
}

function text(headers: IncomingHttpHeaders, name: string): string | undefined {
  const value = headers[name]
  return Array.isArray(value) ? value.join() : value
}

function isLockOperation(value: unknown): value is LockOperation {
  return (LOCK_OPERATIONS as readonly unknown[]).includes(value)
}
