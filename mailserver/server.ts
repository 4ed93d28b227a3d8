import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Offer } from './capabilities.ts'
import { json, type Reply, readBody, redirect, reply } from './http.ts'
import { limitError, RequestError, requestError } from './protocol/errors.ts'
import { limits } from './protocol/limits.ts'
import { answer, type Invocation, parseRequest } from './protocol/request.ts'
import type { SeedAccount } from './seed.ts'
import { sessionResource } from './session.ts'
import { signedIn, unauthorized } from './sign-in.ts'
import type { Account } from './store/account.ts'
import { Clock } from './store/clock.ts'
import { readBlob } from './store/read-blob.ts'
import { Store } from './store/store.ts'

export interface MailServerOptions {
  /** Any free port unless given. */
  port?: number
  host?: string
  accounts: readonly SeedAccount[]
  /** Offers the metadata extension, which the real server lacks. */
  metadata?: boolean
}

export interface MailServer {
  url: string
  /** What an account holds, to look at and to change behind the clients' backs. */
  account(login: string): Account
  clock: Clock
  close(): Promise<void>
}

/** A JMAP server in memory that answers like the one Tavro is built for. */
export async function startMailServer(options: MailServerOptions): Promise<MailServer> {
  const host = options.host ?? '127.0.0.1'
  const clock = new Clock()
  const service = new Service(new Store(clock, options.accounts), new Offer(options.metadata === true))
  const server = createServer((request, response) => void service.serve(request, response))
  await new Promise<void>((listening, failed) => {
    server.once('error', failed).listen(options.port ?? 0, host, listening)
  })
  service.url = `http://${host}:${(server.address() as AddressInfo).port}`
  return {
    url: service.url,
    account: (login) => service.account(login),
    clock,
    close: () =>
      new Promise((closed) => {
        server.close(() => closed())
        server.closeAllConnections()
      }),
  }
}

class Service {
  url = ''
  readonly #store: Store
  readonly #offer: Offer
  readonly #busy = new Map<Account, number>()

  constructor(store: Store, offer: Offer) {
    this.#store = store
    this.#offer = offer
  }

  account(login: string): Account {
    const account = this.#store.byLogin(login)
    if (!account) throw new Error(`No account ${login}`)
    return account
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { status, headers, body } = await this.#answer(request).catch(failure)
    response.writeHead(status, { ...headers, 'content-length': body.length }).end(body)
  }

  async #answer(request: IncomingMessage): Promise<Reply> {
    const url = new URL(request.url ?? '/', this.url)
    if (url.pathname === '/.well-known/jmap') return redirect(307, '/jmap/session')
    const user = signedIn(request.headers.authorization, this.#store, () => undefined)
    if (url.pathname === '/jmap/session') return json(200, sessionResource(this.url, this.#offer, this.#store, user))
    if (!user) throw unauthorized()
    return await this.#oneOfFew(user, () => this.#signedInAnswer(request, url, user))
  }

  /** A user's requests beyond a few at once are refused, not queued. */
  async #oneOfFew(user: Account, work: () => Promise<Reply>): Promise<Reply> {
    const busy = this.#busy.get(user) ?? 0
    if (busy >= limits.maxConcurrentRequests) throw limitError('maxConcurrentRequests')
    this.#busy.set(user, busy + 1)
    try {
      return await work()
    } finally {
      this.#busy.set(user, this.#busy.get(user)! - 1)
    }
  }

  async #signedInAnswer(request: IncomingMessage, url: URL, user: Account): Promise<Reply> {
    const [, , resource = '', accountId = '', blobId = ''] = url.pathname.split('/').map(decodeURIComponent)
    if (request.method === 'POST' && resource === '') return await this.#api(request, user)
    if (request.method === 'GET' && resource === 'download') {
      return this.#download(user, accountId, blobId, url.searchParams.get('accept'))
    }
    throw notFound()
  }

  async #api(request: IncomingMessage, user: Account): Promise<Reply> {
    if (!/^application\/json\b/i.test(request.headers['content-type'] ?? '')) {
      throw requestError('notJSON', 'The content type is not application/json.')
    }
    const body = await readBody(request, limits.maxSizeRequest, 'maxSizeRequest')
    const { using, methodCalls, createdIds } = parseRequest(body.toString(), this.#offer.names())
    const context = { store: this.#store, user, createdIds: new Map(Object.entries(createdIds ?? {})) }
    const methods = this.#offer.methods(using)
    const methodResponses: Invocation[] = []
    for (const call of methodCalls) methodResponses.push(...answer(call, methods, context, methodResponses))
    const { state } = sessionResource(this.url, this.#offer, this.#store, user)
    const created = createdIds ? { createdIds: Object.fromEntries(context.createdIds) } : {}
    return json(200, { methodResponses, sessionState: state, ...created })
  }

  #download(user: Account, accountId: string, blobId: string, type: string | null): Reply {
    const account = this.#store.account(accountId)
    const bytes = account && readBlob(this.#store, account, user, blobId)
    if (!bytes) throw notFound()
    return reply(200, bytes, {
      'content-type': type || 'application/octet-stream',
      'content-disposition': 'attachment',
      'cache-control': 'private, immutable, max-age=31536000',
    })
  }
}

const notFound = () => new RequestError(404, { type: 'about:blank', status: 404, title: 'Not Found' })

function failure(error: unknown): Reply {
  if (error instanceof RequestError) {
    return json(error.status, error.problem, { 'content-type': 'application/problem+json', ...error.headers })
  }
  console.error(error)
  return json(500, { type: 'about:blank', status: 500, title: 'Internal Server Error' })
}
