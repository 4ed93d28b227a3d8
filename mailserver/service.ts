import type { IncomingMessage, ServerResponse } from 'node:http'
import { ConnectionDropped, limitError, RequestError, requestError } from '../server/jmap-host/errors.ts'
import type { Invocation } from '../server/jmap-host/references.ts'
import { type JsonObject, isObject } from '../shared/lib/json.ts'
import { CalDav } from './calendar/caldav.ts'
import { Offer } from './capabilities.ts'
import type { Fault, Faults, Place, Switches } from './faults.ts'
import { FileDav } from './file-dav.ts'
import { json, type Reply, readBody, redirect, reply } from './http.ts'
import { OAuth } from './oauth.ts'
import { isOpenTo, METADATA_EXTENSION } from './protocol/context.ts'
import { LIMITS } from './protocol/limits.ts'
import { answer, type JmapRequest, parseRequest } from './protocol/request.ts'
import { eventSubscription, tellEvents } from './push/event-source.ts'
import { RateLimit } from './rate-limit.ts'
import { sessionResource } from './session.ts'
import { signedIn, tooManyRequests, unauthorized } from './sign-in.ts'
import type { Account } from './store/account.ts'
import { readBlob } from './store/read-blob.ts'
import type { Store } from './store/store.ts'
import { storeUpload } from './store/uploads.ts'

export interface SeenRequest {
  login: string
  at: Place
  /** The arguments of a method call. */
  args?: JsonObject
}

/** Tests look at the last requests; a server that runs for days keeps no more. */
const MOST_SEEN = 10_000

/** Every road of the server, from the request to the reply. */
export class Service {
  readonly seen: SeenRequest[] = []
  readonly #store: Store
  readonly #faults: Faults
  readonly #offer: Offer
  readonly #oauth: OAuth
  readonly #calDav: CalDav
  readonly #fileDav: FileDav
  readonly #perUser: RateLimit | undefined
  readonly #perAddress: RateLimit | undefined
  readonly #busy = new Map<Account, number>()
  #url = ''

  constructor(store: Store, faults: Faults, options: { metadata?: boolean; rateLimits?: boolean }) {
    this.#store = store
    this.#faults = faults
    this.#offer = new Offer(options.metadata === true, faults.switches)
    this.#oauth = new OAuth(store, faults)
    this.#calDav = new CalDav(store, () => faults.switches.keepsEventFiles)
    this.#fileDav = new FileDav(store, () => faults.switches.readsAddresses)
    if (options.rateLimits === false) return
    this.#perUser = new RateLimit(store.clock, 1000)
    this.#perAddress = new RateLimit(store.clock, 100)
  }

  /** Stalwart, which lacks the metadata extension, keeps less of a calendar than it should. */
  get #isStandard(): boolean {
    return this.#offer.names().has(METADATA_EXTENSION)
  }

  listensAt(url: string): void {
    this.#url = url
    this.#oauth.url = url
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { status, headers, body, breakAfter, stream } = await this.#answer(request).catch(failure)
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

  async #answer(request: IncomingMessage): Promise<Reply> {
    this.#store.outbox.settle()
    const url = new URL(request.url ?? '/', this.#url)
    if (url.pathname === '/faults') return await this.#setFaults(request)
    const user = signedIn(request.headers.authorization, this.#store, (token) => this.#oauth.tokenOwner(token))
    const allowed = user ? this.#perUser?.allows(user.id) : this.#perAddress?.allows(request.socket.remoteAddress ?? '')
    if (allowed === false) throw tooManyRequests(this.#perUser?.secondsLeft)
    if (url.pathname === '/.well-known/jmap') return redirect(307, '/jmap/session')
    if (url.pathname === '/.well-known/caldav') return redirect(307, '/dav/cal')
    if (url.pathname === '/jmap/session') {
      return await this.#at(user, 'session', () => json(200, this.#session(user)))
    }
    if (url.pathname === '/auth/token') this.#note({ login: '', at: 'token' })
    const oauthReply = await this.#oauth.answer(request, url)
    if (oauthReply) return oauthReply
    if (!user) throw unauthorized()
    return await this.#oneOfFew(user, () => this.#signedInAnswer(request, url, user))
  }

  #session(user: Account | undefined): JsonObject {
    return sessionResource(this.#url, this.#offer, this.#store, user)
  }

  #at(user: Account | undefined, place: Place, work: () => Reply | Promise<Reply>): Promise<Reply> {
    this.#note({ login: user?.login ?? '', at: place })
    return this.#faults.around([place], work)
  }

  #note(request: SeenRequest): void {
    this.seen.push(request)
    if (this.seen.length > MOST_SEEN) this.seen.shift()
  }

  /** A user's requests beyond a few at once are refused, not queued. */
  async #oneOfFew(user: Account, work: () => Promise<Reply>): Promise<Reply> {
    const busy = this.#busy.get(user) ?? 0
    if (busy >= this.#faults.switches.mostRequests) throw limitError('maxConcurrentRequests')
    this.#busy.set(user, busy + 1)
    try {
      return await work()
    } finally {
      this.#busy.set(user, this.#busy.get(user)! - 1)
    }
  }

  async #signedInAnswer(request: IncomingMessage, url: URL, user: Account): Promise<Reply> {
    const [, first, resource, accountId = '', blobId = ''] = url.pathname.split('/').map(decodeURIComponent)
    const road = first === 'jmap' ? `${request.method} ${resource ?? ''}` : ''
    switch (road) {
      case 'POST ':
        return await this.#api(request, user)
      case 'GET download':
        return await this.#at(user, 'download', () =>
          this.#download(user, accountId, blobId, url.searchParams.get('accept')),
        )
      case 'GET eventsource': {
        const subscription = eventSubscription(url.searchParams)
        return await this.#at(user, 'events', () => ({
          ...reply(200, '', { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }),
          stream: (response) => tellEvents(response, this.#store, user, subscription, this.#isStandard),
        }))
      }
      case 'POST upload': {
        const bytes = await readBody(request, LIMITS.maxSizeUpload, 'maxSizeUpload')
        const type = request.headers['content-type'] ?? 'application/octet-stream'
        return await this.#at(user, 'upload', () => this.#upload(user, accountId, bytes, type))
      }
      default:
        if (first === 'dav') return await this.#dav(request, url, user)
        throw notFound()
    }
  }

  async #dav(request: IncomingMessage, url: URL, user: Account): Promise<Reply> {
    const { method = '', headers } = request
    const body = await readBody(request, LIMITS.maxSizeUpload, 'maxSizeUpload')
    return await this.#at(user, 'dav', () => {
      const asked = { method, url, headers, body }
      const answered = this.#calDav.answer(user, asked) ?? this.#fileDav.answer(user, asked)
      if (!answered) throw notFound()
      return answered
    })
  }

  async #api(request: IncomingMessage, user: Account): Promise<Reply> {
    if (!/^application\/json\b/i.test(request.headers['content-type'] ?? '')) {
      throw requestError('notJSON', 'The content type is not application/json.')
    }
    const body = await readBody(request, LIMITS.maxSizeRequest, 'maxSizeRequest')
    const parsed = parseRequest(body.toString(), this.#offer.names())
    const places = parsed.methodCalls.map(([method, args]) => ({ at: method as Place, args }))
    for (const { at, args } of places) this.#note({ login: user.login, at, args })
    return await this.#faults.around(['api', ...places.map(({ at }) => at)], () => this.#run(parsed, user))
  }

  #run({ using, methodCalls, createdIds }: JmapRequest, user: Account): Reply {
    const created = new Map(Object.entries(createdIds ?? {}))
    const { switches } = this.#faults
    const context = {
      store: this.#store,
      user,
      using: new Set(using),
      createdIds: created,
      switches,
      standard: this.#isStandard,
    }
    const methods = this.#offer.methods(using)
    const responses: Invocation[] = []
    for (const call of methodCalls) {
      this.#faults.meanwhile?.(call[0])
      responses.push(...answer(call, methods, context, responses))
    }
    return json(200, {
      methodResponses: responses.map(([name, result, callId]) => [name, this.#faults.shuffled(result), callId]),
      sessionState: this.#session(user).state,
      ...(createdIds ? { createdIds: Object.fromEntries(created) } : {}),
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
    if (!account || !isOpenTo(account, user)) throw notFound()
    const blob = storeUpload(this.#store, account, user, bytes, type)
    if (!blob) throw tooManyRequests(this.#store.uploads.secondsLeft)
    return json(200, { accountId, blobId: blob.id, type, size: bytes.length })
  }

  /** For tests in another process. Only JSON is taken, which no foreign page can send without asking first. */
  async #setFaults(request: IncomingMessage): Promise<Reply> {
    const body = await readBody(request, 100_000, 'maxSizeRequest')
    if (request.method !== 'POST' || request.headers['content-type'] !== 'application/json') throw notFound()
    const wanted: unknown = JSON.parse(body.toString())
    if (!isObject(wanted)) throw requestError('notRequest', 'Send an object with clear, add or switches.')
    if (wanted.clear === true) this.#faults.clear()
    if (Array.isArray(wanted.add)) this.#faults.add(...(wanted.add as Fault[]))
    Object.assign(this.#faults.switches, wanted.switches as Partial<Switches> | undefined)
    return json(200, { switches: this.#faults.switches })
  }
}

const notFound = () => new RequestError(404, { type: 'about:blank', status: 404, title: 'Not Found' })

function failure(error: unknown): Reply {
  if (error instanceof ConnectionDropped) throw error
  if (error instanceof RequestError) {
    return json(error.status, error.problem, { 'content-type': 'application/problem+json', ...error.headers })
  }
  console.error(error)
  return json(500, { type: 'about:blank', status: 500, title: 'Internal Server Error' })
}
