import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { DEFAULT_SWITCHES, Faults } from './faults.ts'
import type { SeedAccount } from './seed.ts'
import { type SeenRequest, Service } from './service.ts'
import { deliver, fileMessage } from './sieve/deliver.ts'
import type { Account } from './store/account.ts'
import { Clock } from './store/clock.ts'
import type { Message } from './store/messages.ts'
import type { SentMail } from './store/outbox.ts'
import { Store } from './store/store.ts'

interface MailServerOptions {
  /** Defaults to any free port. */
  port?: number
  accounts: readonly SeedAccount[]
  /** Serves HTTPS as "localhost", with this key and its certificate. */
  tls?: { key: string; cert: string }
  /** Stores calendars as the standards define them, and supports the metadata extension. Stalwart does neither. */
  followsStandards?: boolean
  /** Whether Stalwart's limits for requests, uploads and mail apply. Tests that exceed them set it to false. */
  rateLimits?: boolean
}

export interface MailServer {
  url: string
  /** The faults and switches. Other processes set them with `POST /faults`. */
  faults: Faults
  /** The server's clock, which a test can advance. */
  clock: Clock
  /** The latest requests, oldest first: one row for each endpoint or JMAP method that was called. */
  seen: SeenRequest[]
  /** Returns all messages that were sent, to local users and to others. */
  sent(): readonly SentMail[]
  /** Returns the stored account, which tests can read and change directly. */
  account(login: string): Account
  /** Delivers a message according to the user's rules. Returns undefined if they keep no copy. */
  receive(login: string, source: string | Buffer): Message | undefined
  /**
   * Like `receive`, but throws if no copy is kept. With a path, the message goes into that folder without any rules.
   */
  deliver(login: string, source: string | Buffer, path?: string): Message
  close(): Promise<void>
}

/** Starts a JMAP server that keeps everything in memory and behaves like Stalwart. */
export async function startMailServer(options: MailServerOptions): Promise<MailServer> {
  const clock = new Clock()
  const faults = new Faults()
  const store = new Store(clock, faults.switches, options.accounts, deliver, options.rateLimits)
  const service = new Service(store, faults, options)
  const { tls } = options
  const listener: RequestListener = (request, response) => void service.serve(request, response)
  const server = tls ? createTlsServer(tls, listener) : createServer(listener)
  // With a shorter timeout, a busy client may reuse a connection at the moment when it is closed.
  server.keepAliveTimeout = 60_000
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(options.port ?? 0, '127.0.0.1', resolve)
  })
  const { port } = server.address() as AddressInfo
  const url = tls ? `https://localhost:${port}` : `http://127.0.0.1:${port}`
  service.setUrl(url)
  const receive = (login: string, source: string | Buffer) => deliver(store, store.user(login), Buffer.from(source))
  const deliveryTimer = setInterval(() => store.outbox.sendDue(), 250).unref()
  return {
    url,
    faults,
    clock,
    seen: service.seen,
    sent: () => {
      store.outbox.sendDue()
      return store.outbox.sent
    },
    account: (login) => {
      store.outbox.sendDue()
      return store.user(login)
    },
    receive,
    deliver: (login, source, path) => {
      const user = store.user(login)
      const message =
        path === undefined
          ? receive(login, source)
          : fileMessage(store, user, Buffer.from(source), [user.mailboxAt(path)])
      if (!message) throw new Error("The user's rules keep no copy of this message.")
      // The message is indexed immediately, unless a test has set a longer delay.
      if (faults.switches.indexLag <= DEFAULT_SWITCHES.indexLag) user.messages.getUnindexed(0)
      return message
    },
    close: () =>
      new Promise((resolve) => {
        clearInterval(deliveryTimer)
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}
