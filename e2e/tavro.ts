/*
 * Starts the application for tests and provides a client that talks to it over HTTP. The
 * configuration helpers describe mail servers, the start function listens on a local port and
 * creates the application for that address, and the client then signs in and sends requests. The
 * client holds the state of one browser, its cookies and session, so separate users need separate
 * clients. Whoever starts an instance has to close it.
 */
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type Application, type ApplicationOptions, createApplication, createHttpServer } from '../server/app.ts'
import type { ServerEntry } from '../server/config-types.ts'
import type { PublicSession } from '../shared/accounts/session.ts'

export interface Tavro {
  /** The address of the page, ending in "/". */
  url: string
  application: Application
  close: () => Promise<void>
}

/** The settings for a mail server in tests: every feature is enabled, and plain HTTP on this machine is allowed. */
export function testServer(sessionUrl: string, overrides: Partial<ServerEntry> = {}) {
  return {
    id: 'mail',
    label: 'Test mail',
    sessionUrl,
    allowedOrigins: [new URL(sessionUrl).origin],
    allowLoopbackHttp: true,
    password: true,
    drafts: true,
    mailActions: true,
    sending: true,
    authenticationServer: 'mx.tavro.test',
    ...overrides,
  }
}

/** The same for a provider with IMAP, and SMTP if `smtpPort` is set. */
export function testProvider(imapPort: number, smtpPort?: number) {
  const connection = (port: number) => ({ host: '127.0.0.1', port, security: 'none' })
  const features = { password: true, drafts: true, mailActions: true, allowLoopbackHttp: true }
  return {
    ...{ id: 'mail', label: 'Test mail', kind: 'imap', ...features, imap: connection(imapPort) },
    ...(smtpPort !== undefined && { sending: true, smtp: connection(smtpPort) }),
  }
}

/** Starts the local API server on a free port. Pass `port` to keep the address after a restart. */
export async function startTavro(
  servers: object[],
  { port = 0, settings, ...options }: ApplicationOptions & { port?: number; settings?: object } = {},
): Promise<Tavro> {
  // The application is defined further down because it needs the address, and the port is known
  // only once the server listens. The callback reads the variable when a request arrives, not now.
  const server = createHttpServer((request, response) => application.handler(request, response))
  const { port: actualPort } = await listen(server, port)
  const url = `http://127.0.0.1:${actualPort}/`
  const application = createApplication(
    { publicUrl: url, development: true, servers, ...settings },
    { staticDir: join(import.meta.dirname, '../web/dist'), pushRelayUrl: url, ...options },
  )
  return {
    url,
    application,
    close: async () => {
      application.close()
      // Closing the server stops new connections at once, but its callback waits for the existing
      // ones.
      const closed = new Promise((resolve) => server.close(resolve))
      // Connections kept alive without a request would delay the callback, so they are ended here.
      // Running requests can still finish.
      server.closeIdleConnections()
      await closed
    },
  }
}

async function listen(server: Server, port: number): Promise<AddressInfo> {
  // A port that is already in use rejects the promise through the error event instead of leaving
  // the test waiting.
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve))
  return server.address() as AddressInfo
}

export interface Reply<T = Record<string, unknown>> {
  status: number
  headers: Headers
  body: T
}

/** Behaves like a browser toward the local API: keeps cookies and sends the CSRF token of the session. */
export class Client {
  readonly url: string
  readonly cookies = new Map<string, string>()
  /**
   * Set by a successful sign-in. From then on, each request carries its CSRF token.
   */
  session?: PublicSession
  readonly #headers: Record<string, string>

  /** With `keepAlive`, requests are as fast as those of a browser, but fail once the server was restarted. */
  constructor(url: string, { keepAlive = false, acceptsCompression = true } = {}) {
    this.url = url
    this.#headers = {
      connection: keepAlive ? 'keep-alive' : 'close',
      ...(!acceptsCompression && { 'accept-encoding': 'identity' }),
    }
  }

  async get<T = Record<string, unknown>>(path: string, query: Record<string, string> = {}): Promise<Reply<T>> {
    return this.request<T>(`${path}?${new URLSearchParams(query)}`)
  }

  async post<T = Record<string, unknown>>(path: string, body: unknown, headers = {}): Promise<Reply<T>> {
    return this.request<T>(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
  }

  async request<T = Record<string, unknown>>(path: string, init: RequestInit = {}): Promise<Reply<T>> {
    // Paths such as "api/login" are resolved against the address, which has to end in a slash for
    // that. Redirects aren't followed, so tests can check their status and headers.
    const response = await fetch(new URL(path, this.url), {
      redirect: 'manual',
      ...init,
      headers: {
        ...this.#headers,
        origin: new URL(this.url).origin,
        cookie: Array.from(this.cookies, ([name, value]) => `${name}=${value}`).join('; '),
        ...(this.session && { 'x-tavro-csrf': this.session.csrf }),
        ...init.headers,
      },
    })
    // Cookies are stored whatever the status is, so a failed request can change them too.
    this.#keep(response.headers.getSetCookie())
    const text = await response.text()
    const json = response.headers.get('content-type')?.startsWith('application/json')
    return { status: response.status, headers: response.headers, body: (json ? JSON.parse(text) : text) as T }
  }

  async signIn(username: string, password: string, options: Record<string, unknown> = {}): Promise<PublicSession> {
    const reply = await this.post<PublicSession>('api/login', { serverId: 'mail', username, password, ...options })
    // Fails right here, with the status and the reply, rather than in some later request that
    // lacks a session.
    if (reply.status !== 200) throw new Error(`The sign-in returned ${reply.status} ${JSON.stringify(reply.body)}`)
    this.session = reply.body
    return reply.body
  }

  #keep(setCookies: string[]): void {
    for (const cookie of setCookies) {
      // "a=b; Path=/; Max-Age=0" gives the pair "a=b" and two attributes. An age of 0 is how a
      // server deletes a cookie, so it is removed here as in a browser.
      const [pair = '', ...attributes] = cookie.split('; ')
      const [name = '', value = ''] = pair.split('=')
      if (attributes.includes('Max-Age=0')) this.cookies.delete(name)
      else this.cookies.set(name, value)
    }
  }
}
