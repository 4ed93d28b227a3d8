import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type Application, type ApplicationOptions, createApplication, createHttpServer } from '../server/app.ts'
import type { ServerEntry } from '../server/config-types.ts'
import type { PublicSession } from '../shared/accounts/session.ts'

export interface Tavro {
  /** Where the page is, ending in "/". */
  url: string
  application: Application
  close: () => Promise<void>
}

/** A mail server for tests: everything switched on, reached over plain http on this machine. */
export function testServer(sessionUrl: string, changes: Partial<ServerEntry> = {}) {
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
    ...changes,
  }
}

/** The same of a provider that speaks only IMAP and SMTP, or IMAP alone. */
export function testProvider(imapPort: number, smtpPort?: number) {
  const side = (port: number) => ({ host: '127.0.0.1', port, security: 'none' })
  const features = { password: true, drafts: true, mailActions: true, allowLoopbackHttp: true }
  return {
    ...{ id: 'mail', label: 'Test mail', kind: 'imap', ...features, imap: side(imapPort) },
    ...(smtpPort !== undefined && { sending: true, smtp: side(smtpPort) }),
  }
}

/** Starts the local API server on a free port, or on the one it had before a restart. */
export async function startTavro(
  servers: object[],
  { port = 0, settings, ...options }: ApplicationOptions & { port?: number; settings?: object } = {},
): Promise<Tavro> {
  const server = createHttpServer((request, response) => application.handler(request, response))
  const { port: bound } = await listen(server, port)
  const url = `http://127.0.0.1:${bound}/`
  const application = createApplication(
    { publicUrl: url, development: true, servers, ...settings },
    { staticDir: join(import.meta.dirname, '../web/dist'), pushRelayUrl: url, ...options },
  )
  return {
    url,
    application,
    close: async () => {
      application.close()
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeIdleConnections()
      await closed
    },
  }
}

async function listen(server: Server, port: number): Promise<AddressInfo> {
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve))
  return server.address() as AddressInfo
}

export interface Reply<T = Record<string, unknown>> {
  status: number
  headers: Headers
  body: T
}

/** A browser as the local API sees it: it keeps cookies and quotes the secret of its connection. */
export class Client {
  readonly url: string
  readonly cookies = new Map<string, string>()
  session?: PublicSession
  readonly #headers: Record<string, string>

  /** A connection kept alive is as fast as a browser's, but does not outlive a restart of the server. */
  constructor(url: string, { keepAlive = false, packed = true } = {}) {
    this.url = url
    this.#headers = {
      connection: keepAlive ? 'keep-alive' : 'close',
      ...(!packed && { 'accept-encoding': 'identity' }),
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
    this.#keep(response.headers.getSetCookie())
    const text = await response.text()
    const json = response.headers.get('content-type')?.startsWith('application/json')
    return { status: response.status, headers: response.headers, body: (json ? JSON.parse(text) : text) as T }
  }

  async signIn(username: string, password: string, more: Record<string, unknown> = {}): Promise<PublicSession> {
    const reply = await this.post<PublicSession>('api/login', { serverId: 'mail', username, password, ...more })
    if (reply.status !== 200) throw new Error(`Sign-in answered ${reply.status} ${JSON.stringify(reply.body)}`)
    this.session = reply.body
    return reply.body
  }

  #keep(setCookies: string[]): void {
    for (const cookie of setCookies) {
      const [pair = '', ...attributes] = cookie.split('; ')
      const [name = '', value = ''] = pair.split('=')
      if (attributes.includes('Max-Age=0')) this.cookies.delete(name)
      else this.cookies.set(name, value)
    }
  }
}
