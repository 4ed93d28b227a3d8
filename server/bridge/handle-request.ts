import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { logError } from '../http/log-error.ts'
import { toReadableStream } from '../jmap/blob-transfer.ts'
import { RequestError } from '../jmap-host/errors.ts'
import { Failure } from '../lib/failure.ts'
import type { Account } from './account.ts'
import type { AccountPool } from './account-pool.ts'
import { BridgeError } from './bridge-error.ts'
import type { Credentials } from './imap/sign-in.ts'
import { providerFailure } from './provider-errors.ts'
import { openBlob, storeUpload } from './reading/blobs.ts'
import { createCall, requestProblem, runMethodCalls } from './run-method-calls.ts'
import { sessionResource } from './session-resource.ts'

const MAX_TYPE_LENGTH = 255

interface BridgeRequest {
  account: Account
  /** The segments of the URL path. */
  segments: string[]
  headers: Headers
  body: RequestInit['body']
  signal: AbortSignal
  /** Keeps the account open until this promise is settled. */
  keepAccountUntil: (promise: Promise<unknown>) => void
}

/** By HTTP method and first segment of the path. */
const routes: Record<string, (request: BridgeRequest) => Response | Promise<Response>> = {
  'GET session': ({ account }) => Response.json(sessionResource(account)),
  'POST api': async ({ account, body, signal }) =>
    Response.json(await runMethodCalls(account, await new Response(body).text(), signal)),
  'GET download': download,
  async 'POST upload'({ account, segments, headers, body }) {
    if (segments[1] !== account.id) throw requestProblem(404, 'notFound')
    const type = headers.get('content-type') ?? 'application/octet-stream'
    // A body that is already in memory needs no copy.
    const content = body instanceof Uint8Array ? [body] : new Response(body ?? '').body!
    return Response.json(await storeUpload(account, content, type.slice(0, MAX_TYPE_LENGTH)), { status: 201 })
  },
}

/** Streams a file, so that the client gets the first bytes early and the file is never in memory as a whole. */
async function download({ account, segments, signal, keepAccountUntil }: BridgeRequest): Promise<Response> {
  const [, accountId, blobId] = segments
  const content = accountId === account.id ? await openBlob(createCall(account, signal), blobId) : undefined
  if (!content) throw requestProblem(404, 'notFound')
  const { promise, resolve } = Promise.withResolvers<void>()
  keepAccountUntil(promise)
  signal.addEventListener('abort', () => resolve(), { once: true })
  const stream = async function* () {
    try {
      yield* content
    } finally {
      resolve()
    }
  }
  return new Response(toReadableStream(stream()), { headers: { 'content-type': 'application/octet-stream' } })
}

/** Answers a request to an IMAP provider as a JMAP server would. Like any other request, it can be aborted. */
export async function handleRequest(
  pool: AccountPool,
  server: ServerEntry,
  url: URL,
  { method = 'GET', headers, body, signal }: RequestInit,
): Promise<Response> {
  const requestHeaders = new Headers(headers)
  const credentials = basicCredentials(requestHeaders.get('authorization'))
  if (!credentials) return errorResponse(requestProblem(401, 'unauthorized'))
  const requestSignal = signal ?? new AbortController().signal
  const { promise: response, resolve, reject } = Promise.withResolvers<Response>()
  const use = pool.use(server, credentials, async (account) => {
    const segments = url.pathname.split('/').slice(1).map(decodeURIComponent)
    const route = routes[`${method.toUpperCase()} ${segments[0]}`]
    if (!route) throw requestProblem(404, 'notFound')
    let end: Promise<unknown> | undefined
    const keepAccountUntil = (promise: Promise<unknown>) => {
      end = promise
    }
    resolve(await route({ account, segments, headers: requestHeaders, body, signal: requestSignal, keepAccountUntil }))
    await end
  })
  use.catch(reject)
  return unlessAborted(requestSignal, response).catch((error: unknown) => {
    requestSignal.throwIfAborted()
    return errorResponse(error)
  })
}

/**
 * The response to a failed request. If the provider can't be reached, there is none: an error is thrown, as for any
 * other server.
 */
export function errorResponse(error: unknown): Response {
  if (error instanceof RequestError) return Response.json(error.problem, { status: error.status })
  const failure = providerFailure(error)
  if (failure === 'unavailable') throw new Error('Mail provider unreachable')
  if (failure)
    return errorResponse(failure === 'auth' ? requestProblem(401, 'unauthorized') : requestProblem(429, 'limit'))
  const { kind } = error instanceof BridgeError ? error : {}
  if (kind === 'limit') return errorResponse(requestProblem(413, 'limit'))
  // Somebody has just deleted the message or its folder.
  if (kind === 'missing') return errorResponse(requestProblem(404, 'notFound'))
  if (error instanceof Failure) return errorResponse(requestProblem(error.status, 'limit'))
  logError(error)
  return errorResponse(requestProblem(500, 'serverFail'))
}

/** Returns the user name and password, or undefined if the header is invalid. */
export function basicCredentials(authorization: string | null): Credentials | undefined {
  const [, encoded] = /^Basic ([A-Za-z\d+/=]+)$/.exec(authorization ?? '') ?? []
  const decoded = Buffer.from(encoded ?? '', 'base64').toString()
  const [, user, pass] = /^([^:\r\n\0]+):([^\r\n\0]+)$/.exec(decoded) ?? []
  return user && pass ? { user, pass } : undefined
}
