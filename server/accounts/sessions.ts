import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import type { Bridge } from '../bridge/bridge.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { connectionCookie, cookie, cookies, HOST_COOKIE, SECURE_COOKIE, setCookie } from '../http/cookies.ts'
import { isSameUser, userKey } from '../http/same-user.ts'
import { token } from '../http/tokens.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { linkSignIns } from '../jmap/per-sign-in.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import { isOutsider } from '../lib/outsiders.ts'
import type { OAuthCredential, SelectedSignIn, SessionAuth, SessionEnd, SignInSession } from '../session-types.ts'
import { desktopOAuthServer } from './desktop-registration.ts'
import { discoverSession } from './discover-session.ts'
import { exchangeToken, metadata, oauthTokens } from './oauth.ts'
import type { SessionStore } from './session-store.ts'
import { SteadyClock } from './steady-clock.ts'

const MAX_SESSIONS = 20_000
const MAX_PER_USER = 100
const MAX_PER_BROWSER = 10
const REMEMBERED_SECONDS = 2_592_000
const SESSION_LIFETIME_MS = 28_800_000
const DAY_MS = 86_400_000
const REFRESH_AHEAD_MS = 30_000
const ADDED_SELECTOR = /^[\w-]{22}$/

export interface ParentSignIn {
  id: string
  selector: string
}

type SignInParts = Pick<SignInSession, 'server' | 'jmap'>

interface NewSignIn {
  server: ServerEntry
  jmap: JmapDiscovery
  auth: SessionAuth
  /** Whether the user wants to stay signed in. Ignored if sign-ins aren't stored. */
  remember: boolean
  /** The sign-in to which this one is added. */
  parent?: ParentSignIn
}

interface SessionDependencies {
  config: AppConfig
  now: () => number
  fetcher: Fetcher
  /** Undefined if sign-ins aren't stored, and end with the process. */
  store?: SessionStore
  /** Called when the last session with a password has ended. */
  release: Bridge['release']
  /** Whether this is the desktop app. Only there can sign-ins through the system's browser be refreshed. */
  desktop: boolean
}

/** Manages all sign-ins. */
export class Sessions {
  readonly #dependencies: SessionDependencies
  /** The least recently used comes first. */
  readonly #sessions: Map<string, SignInSession>
  #closed = false
  /** Updated by `prune` for each request. */
  readonly #clock: SteadyClock
  /** No session expires before this time, so `prune` has nothing to do. */
  #nextExpiry = 0

  constructor(dependencies: SessionDependencies) {
    this.#dependencies = dependencies
    this.#clock = new SteadyClock(dependencies.now)
    this.#sessions = dependencies.store?.load() ?? new Map()
    this.#linkSignIns()
  }

  get(id: string): SignInSession | undefined {
    return this.#closed ? undefined : this.#sessions.get(id)
  }

  values(): Iterable<SignInSession> {
    return this.#closed ? [] : this.#sessions.values()
  }

  /** Loads stored sign-ins whose server was configured after the start. Returns whether there are any. */
  loadRemembered(): boolean {
    const added = Array.from(this.#dependencies.store?.load() ?? []).filter(([id]) => !this.#sessions.has(id))
    for (const [id, session] of added) this.#sessions.set(id, session)
    this.#linkSignIns()
    this.#nextExpiry = 0
    return added.length > 0
  }

  /** Finds the sign-ins of a request by its cookies, in their order. */
  connections(request: IncomingMessage): SelectedSignIn[] {
    // During a restart, the page must not think that it was signed out.
    if (this.#closed) throw atCapacity()
    const received = cookies(request)
    const cookieName = connectionCookie(this.#dependencies.config)
    const current = this.#findSignIns(received, cookieName)
    const isOld = ({ selector, session }: SelectedSignIn) =>
      !session.hasHostCookie && !current.some((signIn) => signIn.selector === selector)
    const old = cookieName === HOST_COOKIE ? this.#findSignIns(received, SECURE_COOKIE).filter(isOld) : []
    const signIns = [...current, ...old].slice(0, MAX_PER_BROWSER)
    for (const { id, session } of signIns) this.#markUsed(id, session)
    return signIns
  }

  #markUsed(id: string, session: SignInSession): void {
    this.#sessions.delete(id)
    this.#sessions.set(id, session)
    const { store, now } = this.#dependencies
    const { usedAt, remember } = session
    if (!remember || (usedAt && now() - usedAt < DAY_MS)) return
    session.usedAt = now()
    try {
      store?.save(id, session)
    } catch {
      // After a restart, the session is considered less recently used than it is.
    }
  }

  /** Lets all sign-ins of a user share their `perUser` values. */
  #linkSignIns(): void {
    const users = Map.groupBy(this.#sessions.values(), userKey)
    for (const signIns of users.values()) linkSignIns(signIns.map(({ jmap }) => jmap))
  }

  #findSignIns(cookies: Map<string, string>, base: string): SelectedSignIn[] {
    return Array.from(cookies).flatMap(([name, id]) => {
      const selector = name === base ? 'default' : name.startsWith(`${base}_`) ? name.slice(base.length + 1) : ''
      if (name !== base && !ADDED_SELECTOR.test(selector)) return []
      const session = this.get(id)
      const isValid = session && session.expires > this.#clock.time && session.connectionId === selector
      return isValid ? [{ id, selector, session }] : []
    })
  }

  /** Creates a session after a successful sign-in, and sets its cookie. */
  establish(request: IncomingMessage, response: ServerResponse, signIn: NewSignIn): SignInSession {
    if (this.#closed) throw atCapacity()
    const replaced = this.#findReplaced(this.connections(request), signIn)
    this.#makeRoom(signIn, replaced?.id)
    const { config, store, now } = this.#dependencies
    const session: SignInSession = {
      server: signIn.server,
      jmap: signIn.jmap,
      auth: signIn.auth,
      csrf: token(),
      expires: now() + SESSION_LIFETIME_MS,
      remember: false,
      usedAt: now(),
      hasHostCookie: true,
      connectionId: replaced?.selector ?? (signIn.parent ? randomBytes(16).toString('base64url') : 'default'),
    }
    const id = token()
    if (signIn.remember && store) remember(store, id, session, now())
    if (replaced) this.forget(replaced.id)
    this.#sessions.set(id, session)
    this.#linkSignIns()
    this.#nextExpiry = Math.min(this.#nextExpiry, session.expires)
    const name = connectionCookie(config, session.connectionId)
    setCookie(response, cookie(config, name, id, session.remember ? REMEMBERED_SECONDS : undefined))
    return session
  }

  /** Ends a session. If that can't be saved, the session stays and an error is thrown. */
  forget(id: string, reason: SessionEnd = 'over'): void {
    const session = this.get(id)
    if (!session) return
    if (session.remember) this.#dependencies.store?.remove(id)
    this.#sessions.delete(id)
    session.ended = { at: this.#dependencies.now(), reason }
    stopStreams(session)
    const { server, auth } = session
    if (auth.kind !== 'password') return
    const isSame = (other: SignInSession) => other.server.id === server.id && isDeepStrictEqual(other.auth, auth)
    if (!this.#sessions.values().some(isSame)) this.#dependencies.release(server, auth.value)
  }

  prune(): void {
    if (this.#closed) return
    const time = this.#clock.update()
    if (time < this.#nextExpiry) return
    for (const [id, session] of this.#sessions) if (session.expires <= time) this.forget(id)
    this.#nextExpiry = this.#sessions
      .values()
      .reduce((next, { expires }) => Math.min(next, expires), Number.POSITIVE_INFINITY)
  }

  /**
   * Stores the changes to a remembered sign-in. That also works after `close`, since the last requests may refresh a
   * token.
   */
  persist(session: SignInSession): void {
    const id = session.remember && this.#idOf(session)
    if (id) this.#dependencies.store?.save(id, session)
  }

  /** Ends a session that the mail server no longer accepts. If it has already ended, only the reason changes. */
  endRejected(session: SignInSession): void {
    const id = this.#idOf(session)
    if (id) this.forget(id, 'refused')
    else if (session.ended) session.ended.reason = 'refused'
  }

  #idOf(session: SignInSession): string | undefined {
    return [...this.#sessions].find(([, other]) => other === session)?.[0]
  }

  /**
   * Returns the current Authorization value. A token that expires soon is refreshed first, once for all simultaneous
   * calls.
   */
  async authorization(session: SignInSession): Promise<string> {
    if (session.auth.kind === 'password') return session.auth.value
    if (session.auth.desktopOAuth && !this.#dependencies.desktop)
      throw new Failure(401, 'DESKTOP_OAUTH_INVALID', 'This sign-in needs the desktop app.')
    if (session.auth.expires <= this.#dependencies.now() + REFRESH_AHEAD_MS) {
      const { refresh } = session.auth
      if (!refresh) throw new Failure(401, 'SESSION_EXPIRED', 'Your sign-in expired. Connect again.')
      session.refreshing ??= this.#refreshToken(session, refresh).finally(() => {
        session.refreshing = undefined
      })
      await session.refreshing
    }
    return `Bearer ${session.auth.access}`
  }

  discover(server: ServerEntry, authorization: string): Promise<JmapDiscovery> {
    return discoverSession(server, authorization, this.#dependencies.fetcher)
  }

  /** Ends all sessions, but keeps the stored sign-ins. */
  close(): void {
    for (const session of this.#sessions.values()) stopStreams(session)
    this.#closed = true
  }

  /** Ends the least recently used sessions of a user who has too many. */
  #makeRoom(signIn: NewSignIn, replaced: string | undefined): void {
    const others = Array.from(this.#sessions).filter(([id]) => id !== replaced)
    const own = others.filter(([, session]) => isSameUser(session, signIn))
    for (const [id] of own.slice(0, Math.max(0, own.length + 1 - MAX_PER_USER))) this.forget(id)
    if (replaced || this.#sessions.size < MAX_SESSIONS) return
    // Only outsiders are signed out to make room for others.
    const oldest = others.find(([, session]) => isOutsider(session))
    if (!oldest) throw atCapacity()
    this.forget(oldest[0])
  }

  #findReplaced(signIns: SelectedSignIn[], { parent, server, jmap }: NewSignIn): SelectedSignIn | undefined {
    if (parent && !signIns.some(({ id, selector }) => id === parent.id && selector === parent.selector))
      throw new Failure(403, 'CONNECTION_CHANGED', 'The original connection signed out. Return to Tavro and try again.')
    const replaced = signIns.find(({ selector, session }) =>
      parent ? isSameMailbox(session, { server, jmap }) : selector === 'default',
    )
    if (!replaced && signIns.length >= MAX_PER_BROWSER)
      throw new Failure(
        400,
        'CONNECTION_LIMIT',
        'Sign out of a connection before adding another. Up to ten can stay signed in.',
      )
    return replaced
  }

  async #refreshToken(session: SignInSession, refresh: string): Promise<void> {
    const { fetcher, now } = this.#dependencies
    const { desktopOAuth } = session.auth as OAuthCredential
    const server = desktopOAuth ? desktopOAuthServer(session.server, desktopOAuth) : session.server
    const { token: endpoint } = await metadata(server, fetcher)
    const response = await exchangeToken(
      server,
      endpoint,
      { grant_type: 'refresh_token', refresh_token: refresh },
      fetcher,
    )
    session.auth = { ...oauthTokens(response, now(), refresh), ...(desktopOAuth && { desktopOAuth }) }
    this.persist(session)
  }
}

/**
 * Whether two sign-ins belong to the same mailbox. At an "Other mail provider", it stays the same when the user corrects
 * the outgoing server. People who move to another provider have two mailboxes with the same address.
 */
function isSameMailbox(one: SignInParts, other: SignInParts): boolean {
  const isCustom = one.server.custom === true && other.server.custom === true
  const isSameAddress = one.jmap.username.toLowerCase() === other.jmap.username.toLowerCase()
  return isSameUser(one, other) || (isCustom && isSameAddress && one.server.imap?.host === other.server.imap?.host)
}

/** If a sign-in can't be stored, for example because the disk is full, the user is signed in for a few hours. */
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
