import type { IncomingMessage, ServerResponse } from 'node:http'
import { Dropped, limitError, RequestError, requestError } from '../server/jmap-host/errors.ts'
import type { Invocation } from '../server/jmap-host/references.ts'
import { isObject, type JsonObject } from '../shared/lib/json.ts'
import { authenticate, tooManyRequests, unauthorized } from './authenticate.ts'
import { CalDav } from './calendar/caldav.ts'
import { CapabilitySet } from './capabilities.ts'
import type { Endpoint, Fault, Faults, Switches } from './faults.ts'
import { FileDav } from './file-dav.ts'
import { json, type Reply, readBody, redirect, reply } from './http.ts'
import { OAuth } from './oauth.ts'
import { isAccessibleTo, METADATA_EXTENSION } from './protocol/context.ts'
import { LIMITS } from './protocol/limits.ts'
import { type JmapRequest, parseRequest, runMethodCall } from './protocol/request.ts'
import { parseEventSubscription, streamEvents } from './push/event-source.ts'
import { RateLimit } from './rate-limit.ts'
import { sessionResource } from './session.ts'
import type { Account } from './store/account.ts'
import { readBlob } from './store/read-blob.ts'
import type { Store } from './store/store.ts'
import { storeUpload } from './store/uploads.ts'

export interface SeenRequest {
  login: string
  at: Endpoint
  /** The arguments of a method call. */
  args?: JsonObject
}

/** Tests read only the latest requests, and a server may run for days. */
const MAX_SEEN_REQUESTS = 10_000

/** Routes each request to its handler and writes the reply. */
export class Service {
  readonly seen: SeenRequest[] = []
  readonly #store: Store
  readonly #faults: Faults
  readonly #capabilities: CapabilitySet
  readonly #oauth: OAuth
  readonly #calDav: CalDav
  readonly #fileDav: FileDav
  readonly #userLimit: RateLimit | undefined
  readonly #addressLimit: RateLimit | undefined
  readonly #activeRequests = new Map<Account, number>()
  #url = ''

  constructor(store: Store, faults: Faults, options: { followsStandards?: boolean; rateLimits?: boolean }) {
    this.#store = store
    this.#faults = faults
    this.#capabilities = new CapabilitySet(options.followsStandards === true, faults.switches)
    this.#oauth = new OAuth(store, faults)
    this.#calDav = new CalDav(store, () => faults.switches.keepsEventFiles)
    this.#fileDav = new FileDav(store, () => faults.switches.readsAddresses)
    if (options.rateLimits === false) return
    this.#userLimit = new RateLimit(store.clock, 1000)
    this.#addressLimit = new RateLimit(store.clock, 100)
  }

  /**
   * Only a server with the metadata extension follows the standards for calendars. Stalwart lacks it, and loses parts
   * of entries.
   */
  get #isStandard(): boolean {
    return this.#capabilities.names().has(METADATA_EXTENSION)
  }

  setUrl(url: string): void {
    this.#url = url
    this.#oauth.url = url
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { status, headers, body, breakAfter, stream } = await this.#handle(request).catch(errorReply)
      if (stream) {
        response.writeHead(status, headers)
        stream(response)
        return
      }
      response.writeHead(status, { ...headers, 'content-length': body.length })
      if (breakAfter === undefined) response.end(body)
      else response.write(body.subarray(0, breakAfter), () => response.destroy())
    } catch {
      response.destroy()
    }
  }

  async #handle(request: IncomingMessage): Promise<Reply> {
    this.#store.outbox.sendDue()
    const url = new URL(request.url ?? '/', this.#url)
    if (url.pathname === '/faults') return await this.#setFaults(request)
    const user = authenticate(request.headers.authorization, this.#store, (token) => this.#oauth.tokenOwner(token))
    const isAllowed = user
      ? this.#userLimit?.allows(user.id)
      : this.#addressLimit?.allows(request.socket.remoteAddress ?? '')
    if (isAllowed === false) throw tooManyRequests(this.#userLimit?.secondsLeft)
    if (url.pathname === '/.well-known/jmap') return redirect(307, '/jmap/session')
    if (url.pathname === '/.well-known/caldav') return redirect(307, '/dav/cal')
    if (url.pathname === '/jmap/session') {
      return await this.#withFaults(user, 'session', () => json(200, this.#session(user)))
    }
    if (url.pathname === '/auth/token') this.#recordRequest({ login: '', at: 'token' })
    const oauthReply = await this.#oauth.handle(request, url)
    if (oauthReply) return oauthReply
    if (!user) throw unauthorized()
    return await this.#limitConcurrency(user, () => this.#handleForUser(request, url, user))
  }

  #session(user: Account | undefined): JsonObject {
    return sessionResource(this.#url, this.#capabilities, this.#store, user)
  }

  #withFaults(user: Account | undefined, endpoint: Endpoint, work: () => Reply | Promise<Reply>): Promise<Reply> {
    this.#recordRequest({ login: user?.login ?? '', at: endpoint })
    return this.#faults.around([endpoint], work)
  }

  #recordRequest(request: SeenRequest): void {
    this.seen.push(request)
    if (this.seen.length > MAX_SEEN_REQUESTS) this.seen.shift()
  }

  /** Rejects a user's requests beyond the number that may run at the same time. They are not queued. */
  async #limitConcurrency(user: Account, work: () => Promise<Reply>): Promise<Reply> {
    const active = this.#activeRequests.get(user) ?? 0
    if (active >= this.#faults.switches.mostRequests) throw limitError('maxConcurrentRequests')
    this.#activeRequests.set(user, active + 1)
    try {
      return await work()
    } finally {
      this.#activeRequests.set(user, this.#activeRequests.get(user)! - 1)
    }
  }

  async #handleForUser(request: IncomingMessage, url: URL, user: Account): Promise<Reply> {
    const [, section, resource, accountId = '', blobId = ''] = url.pathname.split('/').map(decodeURIComponent)
    const route = section === 'jmap' ? `${request.method} ${resource ?? ''}` : ''
    switch (route) {
      case 'POST ':
        return await this.#api(request, user)
      case 'GET download':
        return await this.#withFaults(user, 'download', () =>
          this.#download(user, accountId, blobId, url.searchParams.get('accept')),
        )
      case 'GET eventsource': {
        const subscription = parseEventSubscription(url.searchParams)
        return await this.#withFaults(user, 'events', () => ({
          ...reply(200, '', { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }),
          stream: (response) => streamEvents(response, this.#store, user, subscription, this.#isStandard),
        }))
      }
      case 'POST upload': {
        const bytes = await readBody(request, LIMITS.maxSizeUpload, 'maxSizeUpload')
        const type = request.headers['content-type'] ?? 'application/octet-stream'
        return await this.#withFaults(user, 'upload', () => this.#upload(user, accountId, bytes, type))
      }
      default:
        if (section === 'dav') return await this.#dav(request, url, user)
        throw notFound()
    }
  }

  async #dav(request: IncomingMessage, url: URL, user: Account): Promise<Reply> {
    const { method = '', headers } = request
    const body = await readBody(request, LIMITS.maxSizeUpload, 'maxSizeUpload')
    return await this.#withFaults(user, 'dav', () => {
      const davRequest = { method, url, headers, body }
      const davReply = this.#calDav.handle(user, davRequest) ?? this.#fileDav.handle(user, davRequest)
      if (!davReply) throw notFound()
      return davReply
    })
  }

  async #api(request: IncomingMessage, user: Account): Promise<Reply> {
    if (!/^application\/json\b/i.test(request.headers['content-type'] ?? '')) {
      throw requestError('notJSON', 'The content type is not application/json.')
    }
    const body = await readBody(request, LIMITS.maxSizeRequest, 'maxSizeRequest')
    const parsed = parseRequest(body.toString(), this.#capabilities.names())
    const calls = parsed.methodCalls.map(([method, args]) => ({ at: method as Endpoint, args }))
    for (const { at, args } of calls) this.#recordRequest({ login: user.login, at, args })
    return await this.#faults.around(['api', ...calls.map(({ at }) => at)], () => this.#runMethods(parsed, user))
  }

  #runMethods({ using, methodCalls, createdIds }: JmapRequest, user: Account): Reply {
    const idsByCreationId = new Map(Object.entries(createdIds ?? {}))
    const { switches } = this.#faults
    const context = {
      store: this.#store,
      user,
      using: new Set(using),
      createdIds: idsByCreationId,
      switches,
      isStandard: this.#isStandard,
    }
    const methods = this.#capabilities.methods(using)
    const responses: Invocation[] = []
    for (const call of methodCalls) {
      this.#faults.meanwhile?.(call[0])
      responses.push(...runMethodCall(call, methods, context, responses))
    }
    return json(200, {
      methodResponses: responses.map(([name, result, callId]) => [name, this.#faults.reorderMembers(result), callId]),
      sessionState: this.#session(user).state,
      ...(createdIds ? { createdIds: Object.fromEntries(idsByCreationId) } : {}),
    })
  }

  #download(user: Account, accountId: string, blobId: string, type: string | null): Reply {
    const bytes = this.#store.account(accountId) && readBlob(this.#store, user, blobId)
    if (!bytes) throw notFound()
    return reply(200, bytes, {
      'content-type': type || 'application/octet-stream',
      'content-disposition': 'attachment',
      'cache-control': 'private, immutable, max-age=31536000',
    })
  }

  #upload(user: Account, accountId: string, bytes: Buffer, type: string): Reply {
    const account = this.#store.account(accountId)
    if (!account || !isAccessibleTo(account, user)) throw notFound()
    const blob = storeUpload(this.#store, account, user, bytes, type)
    if (!blob) throw tooManyRequests(this.#store.uploads.secondsLeft)
    return json(200, { accountId, blobId: blob.id, type, size: bytes.length })
  }

  /**
   * Lets tests in other processes set faults. It accepts only JSON, which other websites can't send without a preflight
   * request.
   */
  async #setFaults(request: IncomingMessage): Promise<Reply> {
    const body = await readBody(request, 100_000, 'maxSizeRequest')
    if (request.method !== 'POST' || request.headers['content-type'] !== 'application/json') throw notFound()
    const command: unknown = JSON.parse(body.toString())
    if (!isObject(command)) throw requestError('notRequest', 'Send an object with clear, add or switches.')
    if (command.clear === true) this.#faults.clear()
    if (Array.isArray(command.add)) this.#faults.add(...(command.add as Fault[]))
    Object.assign(this.#faults.switches, command.switches as Partial<Switches> | undefined)
    return json(200, { switches: this.#faults.switches })
  }
}

const notFound = () => new RequestError(404, { type: 'about:blank', status: 404, title: 'Not Found' })

function errorReply(error: unknown): Reply {
  if (error instanceof Dropped) throw error
  if (error instanceof RequestError) {
    return json(error.status, error.problem, { 'content-type': 'application/problem+json', ...error.headers })
  }
  console.error(error)
  return json(500, { type: 'about:blank', status: 500, title: 'Internal Server Error' })
}
