import { unlessAborted } from '../../shared/lib/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { reportFault } from '../http/report-fault.ts'
import { bodyOf } from '../jmap/blob-streams.ts'
import { RequestError } from '../jmap-host/errors.ts'
import { Failure } from '../lib/failure.ts'
import type { Account } from './account.ts'
import type { AccountPool } from './account-pool.ts'
import { answerCalls, newCall, problem } from './api.ts'
import { BridgeError } from './bridge-error.ts'
import type { Credentials } from './imap/sign-in.ts'
import { keepUpload, openBlob } from './reading/blobs.ts'
import { sessionResource } from './session-resource.ts'
import { lossOfProvider } from './set-outcomes.ts'

const LONGEST_TYPE = 255

interface Asked {
  account: Account
  /** The steps of the path. */
  steps: string[]
  headers: Headers
  body: RequestInit['body']
  asker: AbortSignal
  /** Keeps the account until this has ended, too. */
  goesOn: (until: Promise<unknown>) => void
}

/** By method and first step of the path. */
const roads: Record<string, (asked: Asked) => Response | Promise<Response>> = {
  'GET session': ({ account }) => Response.json(sessionResource(account)),
  'POST api': async ({ account, body, asker }) =>
    Response.json(await answerCalls(account, await new Response(body).text(), asker)),
  'GET download': download,
  async 'POST upload'({ account, steps, headers, body }) {
    if (steps[1] !== account.id) throw problem(404, 'notFound')
    const type = headers.get('content-type') ?? 'application/octet-stream'
    // What is whole already needs no copy of its own.
    const content = body instanceof Uint8Array ? [body] : new Response(body ?? '').body!
    return Response.json(await keepUpload(account, content, type.slice(0, LONGEST_TYPE)), { status: 201 })
  },
}

/** Sends a file while it is read, so that nobody waits for all of it, and none is held in memory. */
async function download({ account, steps, asker, goesOn }: Asked): Promise<Response> {
  const [, accountId, blobId] = steps
  const content = accountId === account.id ? await openBlob(newCall(account, asker), blobId) : undefined
  if (!content) throw problem(404, 'notFound')
  const { promise: end, resolve } = Promise.withResolvers<void>()
  goesOn(end)
  asker.addEventListener('abort', () => resolve(), { once: true })
  const passedOn = async function* () {
    try {
      yield* content
    } finally {
      resolve()
    }
  }
  return new Response(bodyOf(passedOn()), { headers: { 'content-type': 'application/octet-stream' } })
}

/** Answers a request to an IMAP provider as a JMAP server would. Like any other request, it ends with its signal. */
export async function answerAsServer(
  pool: AccountPool,
  server: ServerEntry,
  url: URL,
  { method = 'GET', headers, body, signal }: RequestInit,
): Promise<Response> {
  const given = new Headers(headers)
  const credentials = basicCredentials(given.get('authorization'))
  if (!credentials) return refusal(problem(401, 'unauthorized'))
  const asker = signal ?? new AbortController().signal
  const { promise: answer, resolve, reject } = Promise.withResolvers<Response>()
  const use = pool.use(server, credentials, async (account) => {
    const steps = url.pathname.split('/').slice(1).map(decodeURIComponent)
    const road = roads[`${method.toUpperCase()} ${steps[0]}`]
    if (!road) throw problem(404, 'notFound')
    let end: Promise<unknown> | undefined
    const goesOn = (until: Promise<unknown>) => {
      end = until
    }
    resolve(await road({ account, steps, headers: given, body, asker, goesOn }))
    await end
  })
  use.catch(reject)
  return unlessAborted(asker, answer).catch((error: unknown) => {
    asker.throwIfAborted()
    return refusal(error)
  })
}

/** How a request is refused; a provider that cannot be reached gives no answer at all. */
export function refusal(error: unknown): Response {
  if (error instanceof RequestError) return Response.json(error.problem, { status: error.status })
  const loss = lossOfProvider(error)
  // As any server that cannot be reached.
  if (loss === 'unavailable') throw new Error('Mail provider unreachable')
  if (loss) return refusal(loss === 'auth' ? problem(401, 'unauthorized') : problem(429, 'limit'))
  const { kind } = error instanceof BridgeError ? error : {}
  if (kind === 'limit') return refusal(problem(413, 'limit'))
  // Somebody has taken the message or its folder away just now.
  if (kind === 'missing') return refusal(problem(404, 'notFound'))
  if (error instanceof Failure) return refusal(problem(error.status, 'limit'))
  reportFault(error)
  return refusal(problem(500, 'serverFail'))
}

/** The name and password of a sign-in; nothing for anything that cannot be both. */
export function basicCredentials(authorization: string | null): Credentials | undefined {
  const [, encoded] = /^Basic ([A-Za-z\d+/=]+)$/.exec(authorization ?? '') ?? []
  const decoded = Buffer.from(encoded ?? '', 'base64').toString()
  const [, user, pass] = /^([^:\r\n\0]+):([^\r\n\0]+)$/.exec(decoded) ?? []
  return user && pass ? { user, pass } : undefined
}
