import { unlessAborted } from '../../shared/unless-aborted.ts'
import type { ServerEntry } from '../config-types.ts'
import { RequestError } from '../jmap-host/errors.ts'
import type { Account } from './account.ts'
import type { AccountPool } from './account-pool.ts'
import { answerCalls, problem } from './api.ts'
import type { Credentials } from './imap/sign-in.ts'
import { sessionResource } from './session-resource.ts'
import { lossOfProvider } from './set-outcomes.ts'

interface Asked {
  account: Account
  /** The steps of the path. */
  steps: string[]
  body: RequestInit['body']
  asker: AbortSignal
}

/** By method and first step of the path. */
const roads: Record<string, (asked: Asked) => Response | Promise<Response>> = {
  'GET session': ({ account }) => Response.json(sessionResource(account)),
  'POST api': async ({ account, body, asker }) =>
    Response.json(await answerCalls(account, await new Response(body).text(), asker)),
}

/** Answers a request to an IMAP provider as a JMAP server would. Like any other request, it ends with its signal. */
export async function answerAsServer(
  pool: AccountPool,
  server: ServerEntry,
  url: URL,
  { method = 'GET', headers, body, signal }: RequestInit,
): Promise<Response> {
  const credentials = basicCredentials(new Headers(headers).get('authorization'))
  if (!credentials) return refusal(problem(401, 'unauthorized'))
  const asker = signal ?? new AbortController().signal
  const steps = url.pathname.split('/').slice(1)
  const answer = pool.use(server, credentials, async (account) => {
    const road = roads[`${method.toUpperCase()} ${steps[0]}`]
    if (!road) throw problem(404, 'notFound')
    return road({ account, steps, body, asker })
  })
  return unlessAborted(asker, answer).catch((error: unknown) => {
    asker.throwIfAborted()
    return refusal(error)
  })
}

function refusal(error: unknown): Response {
  if (error instanceof RequestError) return Response.json(error.problem, { status: error.status })
  const loss = lossOfProvider(error)
  // As any server that cannot be reached.
  if (loss === 'unavailable') throw new Error('Mail provider unreachable')
  if (loss) return refusal(loss === 'auth' ? problem(401, 'unauthorized') : problem(429, 'limit'))
  console.error(error)
  return refusal(problem(500, 'serverFail'))
}

/** The name and password of a sign-in; nothing for anything that cannot be both. */
export function basicCredentials(authorization: string | null): Credentials | undefined {
  const [, encoded] = /^Basic ([A-Za-z\d+/=]+)$/.exec(authorization ?? '') ?? []
  const decoded = Buffer.from(encoded ?? '', 'base64').toString()
  const [, user, pass] = /^([^:\r\n\0]+):([^\r\n\0]+)$/.exec(decoded) ?? []
  return user && pass ? { user, pass } : undefined
}
