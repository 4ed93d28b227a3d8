import { createServer, type RequestListener } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { Faults, DEFAULT_SWITCHES } from './faults.ts'
import type { SeedAccount } from './seed.ts'
import { type SeenRequest, Service } from './service.ts'
import { deliver, fileMessage } from './sieve/deliver.ts'
import type { Account } from './store/account.ts'
import { Clock } from './store/clock.ts'
import type { Message } from './store/messages.ts'
import type { SentMail } from './store/outbox.ts'
import { Store } from './store/store.ts'

interface MailServerOptions {
  /** Any free port unless given. */
  port?: number
  accounts: readonly SeedAccount[]
  /** Speaks https then, as "localhost", with this key and its certificate. */
  tls?: { key: string; cert: string }
  /** Offers the metadata extension, which Stalwart lacks. */
  metadata?: boolean
  /** Counts requests a minute, and uploads and mail an hour, as Stalwart does; false for tests that do much. */
  rateLimits?: boolean
}

export interface MailServer {
  url: string
  /** What goes wrong; over HTTP: POST /faults. */
  faults: Faults
  /** The server's time, which a test can put forward. */
  clock: Clock
  /** What was asked so far, oldest first: a row for each road taken and each JMAP method called. */
  seen: SeenRequest[]
  /** Every message that left the server, whoever it was for. */
  sent(): readonly SentMail[]
  /** What an account holds, to look at and to change behind the clients' backs. */
  account(login: string): Account
  /** New mail arrives and goes where the user's rules say; undefined when they keep no copy. */
  receive(login: string, source: string | Buffer): Message | undefined
  /** The same for mail that stays; put into the folder at a path, it passes the rules by. */
  deliver(login: string, source: string | Buffer, path?: string): Message
  close(): Promise<void>
}

/** A JMAP server in memory that answers like the one Tavro is built for. */
export async function startMailServer(options: MailServerOptions): Promise<MailServer> {
  const clock = new Clock()
  const faults = new Faults()
  const store = new Store(clock, faults.switches, options.accounts, deliver, options.rateLimits)
  const service = new Service(store, faults, options)
  const { tls } = options
  const listener: RequestListener = (request, response) => void service.serve(request, response)
  const server = tls ? createTlsServer(tls, listener) : createServer(listener)
  // A busy client would use a connection again at the moment in which it is closed.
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
      if (!message) throw new Error('The rules of the user keep no copy of this message.')
      // It came a while ago, unless the test is about an index that lags for longer.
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
