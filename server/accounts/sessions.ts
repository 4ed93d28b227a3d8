import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import type { Bridge } from '../bridge/bridge.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { connectionCookie, formatCookie, HOST_COOKIE, parseCookies, SECURE_COOKIE, setCookie } from '../http/cookies.ts'
import { isSameUser, userKey } from '../http/same-user.ts'
import { createToken } from '../http/tokens.ts'
import { findAccessibleAccounts } from '../jmap/accessible-accounts.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { type JmapDiscovery, parseSession } from '../jmap/discovery.ts'
import { linkSignIns } from '../jmap/per-sign-in.ts'
import { type Fetcher, fetchJson } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { isOutsider } from '../lib/outsiders.ts'
import type { OAuthCredential, SelectedConnection, SessionAuth, SessionEnd, SignInSession } from '../session-types.ts'
import { desktopOAuthServer } from './desktop-registration.ts'
import { exchange, metadata, oauthTokens } from './oauth.ts'
import type { SessionStore } from './session-store.ts'

const MOST_SESSIONS = 20_000
const MOST_OF_USER = 100
const MOST_CONNECTIONS = 10
const REMEMBERED_SECONDS = 2_592_000
const SIGN_IN_MS = 28_800_000
const A_DAY = 86_400_000
const REFRESH_AHEAD_MS = 30_000
/** Milliseconds by which two clocks can differ between requests. */
const CLOCK_JUMP = 60_000
/** What comes of asking elsewhere than where the mail server has its session. */
const NO_SESSION = ['UPSTREAM_ERROR', 'INVALID_RESPONSE', 'EMPTY_RESPONSE', 'MAIL_UNAVAILABLE', 'REDIRECT_LOOP']
const ADDED_SELECTOR = /^[\w-]{22}$/

export interface ParentConnection {
  id: string
  selector: string
}

interface NewSignIn {
  server: ServerEntry
  jmap: JmapDiscovery
  auth: SessionAuth
  /** The user asked to stay signed in; it counts only where sign-ins are stored. */
  remember: boolean
  /** The connection beside which this one is added. */
  parent?: ParentConnection
}

interface Surroundings {
  config: AppConfig
  now: () => number
  fetcher: Fetcher
  /** Absent where sign-ins end with the process. */
  store?: SessionStore
  /** Told when nobody is signed in with a password any more. */
  release: Bridge['closeAccount']
  /** Only there are sign-ins through the system's browser renewed. */
  desktop: boolean
}

/** The signed-in connections: who they are, how they prove themselves upstream, and when they end. */
export class Sessions {
  readonly #around: Surroundings
  /** The one that nobody has used for longest stands first. */
  readonly #table: Map<string, SignInSession>
  #closed = false
  #lastSeen: { clock: number; steady: number }
  /** That of the running request, as `prune` believes it. */
  #time: number
  /** When the next sign-in may end; until then `prune` has nothing to look for. */
  #nextEnd = 0

  constructor(around: Surroundings) {
    this.#around = around
    this.#time = around.now()
    this.#lastSeen = { clock: this.#time, steady: performance.now() }
    this.#table = around.store?.load() ?? new Map()
    this.#joinPeople()
  }

  get(id: string): SignInSession | undefined {
    return this.#closed ? undefined : this.#table.get(id)
  }

  values(): Iterable<SignInSession> {
    return this.#closed ? [] : this.#table.values()
  }

  /** Takes up the remembered sign-ins whose server is known since the start. Gives whether there are any. */
  recall(): boolean {
    const waiting = Array.from(this.#around.store?.load() ?? []).filter(([id]) => !this.#table.has(id))
    for (const [id, session] of waiting) this.#table.set(id, session)
    this.#joinPeople()
    this.#nextEnd = 0
    return waiting.length > 0
  }

  /** The live connections that the request's cookies name, in the order of the cookies. */
  connections(request: IncomingMessage): SelectedConnection[] {
    // Not "signed out": the page would believe it, and the remembered sign-in would be back after the restart.
    if (this.#closed) throw atCapacity()
    const sent = parseCookies(request)
    const own = connectionCookie(this.#around.config)
    const live = this.#named(sent, own)
    const isOlder = ({ selector, session }: SelectedConnection) =>
      !session.hasHostCookie && !live.some((each) => each.selector === selector)
    const older = own === HOST_COOKIE ? this.#named(sent, SECURE_COOKIE).filter(isOlder) : []
    const used = [...live, ...older].slice(0, MOST_CONNECTIONS)
    for (const { id, session } of used) this.#use(id, session)
    return used
  }

  #use(id: string, session: SignInSession): void {
    this.#table.delete(id)
    this.#table.set(id, session)
    const { store, now } = this.#around
    const { usedAt, remember } = session
    if (!remember || (usedAt && now() - usedAt < A_DAY)) return
    session.usedAt = now()
    try {
      store?.save(id, session)
    } catch {
      // After a restart it counts as older than it is.
    }
  }

  /** What services remember of a person is there once, however many sign-ins there are. */
  #joinPeople(): void {
    const people = Map.groupBy(this.#table.values(), userKey)
    for (const signIns of people.values()) linkSignIns(signIns.map(({ jmap }) => jmap))
  }

  #named(sent: Map<string, string>, base: string): SelectedConnection[] {
    return Array.from(sent).flatMap(([name, id]) => {
      const selector = name === base ? 'default' : name.startsWith(`${base}_`) ? name.slice(base.length + 1) : ''
      if (name !== base && !ADDED_SELECTOR.test(selector)) return []
      const session = this.get(id)
      const isLive = session && session.expires > this.#time && session.connectionId === selector
      return isLive ? [{ id, selector, session }] : []
    })
  }

  /** Turns a successful sign-in into a connection of this browser. */
  establish(request: IncomingMessage, response: ServerResponse, signIn: NewSignIn): SignInSession {
    if (this.#closed) throw atCapacity()
    const replaced = this.#replaced(this.connections(request), signIn)
    this.#makeRoom(signIn, replaced?.id)
    const { config, store, now } = this.#around
    const session: SignInSession = {
      server: signIn.server,
      jmap: signIn.jmap,
      auth: signIn.auth,
      csrf: createToken(),
      expires: now() + SIGN_IN_MS,
      remember: false,
      usedAt: now(),
      hasHostCookie: true,
      connectionId: replaced?.selector ?? (signIn.parent ? randomBytes(16).toString('base64url') : 'default'),
    }
    const id = createToken()
    if (signIn.remember && store) remember(store, id, session, now())
    if (replaced) this.forget(replaced.id)
    this.#table.set(id, session)
    this.#joinPeople()
    this.#nextEnd = Math.min(this.#nextEnd, session.expires)
    const name = connectionCookie(config, session.connectionId)
    setCookie(response, formatCookie(config, name, id, session.remember ? REMEMBERED_SECONDS : undefined))
    return session
  }

  /** Ends a connection. When that cannot be saved it stays, and the error goes to the caller. */
  forget(id: string, why: SessionEnd = 'over'): void {
    const session = this.get(id)
    if (!session) return
    if (session.remember) this.#around.store?.remove(id)
    this.#table.delete(id)
    session.ended = { at: this.#around.now(), why }
    stopStreams(session)
    const { server, auth } = session
    if (auth.kind !== 'password') return
    const isSame = (other: SignInSession) => other.server.id === server.id && isDeepStrictEqual(other.auth, auth)
    if (!this.#table.values().some(isSame)) this.#around.release(server, auth.value)
  }

  prune(): void {
    if (this.#closed) return
    this.#time = this.#believedTime()
    if (this.#time < this.#nextEnd) return
    for (const [id, session] of this.#table) if (session.expires <= this.#time) this.forget(id)
    this.#nextEnd = this.#table
      .values()
      .reduce((next, { expires }) => Math.min(next, expires), Number.POSITIVE_INFINITY)
  }

  /** Stores what changed of a remembered sign-in, also after `close`: its last requests may still renew a token. */
  persist(session: SignInSession): void {
    const id = session.remember && this.#idOf(session)
    if (id) this.#around.store?.save(id, session)
  }

  /** Ends a connection that the mail server has refused, and whatever somebody still does with its record. */
  refuse(session: SignInSession): void {
    const id = this.#idOf(session)
    if (id) this.forget(id, 'refused')
    else if (session.ended) session.ended.why = 'refused'
  }

  #idOf(session: SignInSession): string | undefined {
    return [...this.#table].find(([, each]) => each === session)?.[0]
  }

  /** The time of this request. A clock that jumps ahead counts once another request has seen it too. */
  #believedTime(): number {
    const seen = { clock: this.#around.now(), steady: performance.now() }
    const last = this.#lastSeen
    this.#lastSeen = seen
    const jump = seen.clock - last.clock - (seen.steady - last.steady)
    return jump > CLOCK_JUMP ? Math.min(this.#time, seen.clock) : seen.clock
  }

  /** The Authorization value of this moment; a token about to expire is renewed first, once for all who ask. */
  async authorization(session: SignInSession): Promise<string> {
    if (session.auth.kind === 'password') return session.auth.value
    if (session.auth.desktopOAuth && !this.#around.desktop)
      throw new Failure(401, 'DESKTOP_OAUTH_INVALID', 'This sign-in needs the desktop app.')
    if (session.auth.expires <= this.#around.now() + REFRESH_AHEAD_MS) {
      const { refresh } = session.auth
      if (!refresh) throw new Failure(401, 'SESSION_EXPIRED', 'Your sign-in expired. Connect again.')
      session.refreshing ??= this.#renew(session, refresh).finally(() => {
        session.refreshing = undefined
      })
      await session.refreshing
    }
    return `Bearer ${session.auth.access}`
  }

  /** Asks the mail server what this user can reach there. */
  async discover(server: ServerEntry, authorization: string): Promise<JmapDiscovery> {
    const options = { headers: { authorization } }
    try {
      const { fetcher } = this.#around
      const jmap = parseSession(server, await fetchJson(server, server.sessionUrl, options, fetcher))
      return {
        ...jmap,
        ...(await findAccessibleAccounts(new JmapConnection(server, jmap, async () => authorization, fetcher))),
      }
    } catch (error) {
      reportWrongSession(server, error)
      throw error
    }
  }

  /** From now on nobody is signed in here, but what was remembered stays saved. */
  close(): void {
    for (const session of this.#table.values()) stopStreams(session)
    this.#closed = true
  }

  /** Whoever signs in again and again ends the own sign-ins that are out of use, and nobody else's. */
  #makeRoom(signIn: NewSignIn, replaced: string | undefined): void {
    const others = Array.from(this.#table).filter(([id]) => id !== replaced)
    const own = others.filter(([, each]) => isSameUser(each, signIn))
    for (const [id] of own.slice(0, Math.max(0, own.length + 1 - MOST_OF_USER))) this.forget(id)
    if (replaced || this.#table.size < MOST_SESSIONS) return
    // Outsiders are signed out first.
    const oldest = others.find(([, session]) => isOutsider(session))
    if (!oldest) throw atCapacity()
    this.forget(oldest[0])
  }

  #replaced(live: SelectedConnection[], { parent, server, jmap }: NewSignIn): SelectedConnection | undefined {
    if (parent && !live.some(({ id, selector }) => id === parent.id && selector === parent.selector))
      throw new Failure(403, 'CONNECTION_CHANGED', 'The original connection signed out. Return to Tavro and try again.')
    const replaced = live.find(({ selector, session }) =>
      parent ? isSameUser(session, { server, jmap }) : selector === 'default',
    )
    if (!replaced && live.length >= MOST_CONNECTIONS)
      throw new Failure(
        400,
        'CONNECTION_LIMIT',
        'Sign out of a connection before adding another. Up to ten can stay signed in.',
      )
    return replaced
  }

  async #renew(session: SignInSession, refresh: string): Promise<void> {
    const { fetcher, now } = this.#around
    const { desktopOAuth } = session.auth as OAuthCredential
    const server = desktopOAuth ? desktopOAuthServer(session.server, desktopOAuth) : session.server
    const { token: endpoint } = await metadata(server, fetcher)
    const answer = await exchange(server, endpoint, { grant_type: 'refresh_token', refresh_token: refresh }, fetcher)
    session.auth = { ...oauthTokens(answer, now(), refresh), ...(desktopOAuth && { desktopOAuth }) }
    this.persist(session)
  }
}

/** A full disk keeps nobody out: the sign-in then ends as if nobody had wished to stay. */
function remember(store: SessionStore, id: string, session: SignInSession, now: number): void {
  const remembered = { ...session, remember: true, expires: now + REMEMBERED_SECONDS * 1000 }
  try {
    store.save(id, remembered)
    Object.assign(session, remembered)
  } catch {
    session.notRemembered = true
  }
}

function atCapacity(): Failure {
  return new Failure(503, 'CAPACITY', 'The service is at capacity. Try again later.')
}

function stopStreams(session: SignInSession): void {
  for (const stream of session.calendarStreams ?? []) stream.abort()
}

/** People read only that the mail server is away; whoever looks after this one may have another address to write down. */
function reportWrongSession({ id, kind, sessionUrl }: ServerEntry, error: unknown): void {
  const { code = '', upstreamStatus = 0 } = error as Partial<Failure>
  if (kind === 'imap' || !NO_SESSION.includes(code) || upstreamStatus >= 500) return
  const found = upstreamStatus ? `answers with status ${upstreamStatus}` : 'gives no JMAP session'
  logOncePerMinute(`${id} ${found}`, `The sessionUrl of server "${id}", ${sessionUrl}, ${found}.`)
}
