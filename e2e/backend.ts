import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { type Courier, startCourier, testsCourier } from './courier.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { type Dovecot, startDovecot, testsDovecot } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { startSmtpListener } from './smtp.ts'
import { testProvider, testServer } from './tavro.ts'

export type BackendName = 'development' | 'cyrus' | 'dovecot' | 'cyrus-imap'

/**
 * The functions of a mail server for tests that run against all of them. These tests check everything else in the page.
 */
export interface Backend {
  /** The server's entry in Tavro's settings. */
  entry: object
  /** Delivers a new message to a user's Inbox. */
  deliver(login: string, source: string): Promise<void>
  /** Permanently deletes the message with this subject from the Inbox, as another mail program might. */
  remove(login: string, subject: string): Promise<void>
  /** Moves a message out of the Inbox, as another mail program might. */
  move(login: string, subject: string, folder: string): Promise<void>
  /** The paths of a user's folders. */
  folders(login: string): Promise<string[]>
  /** The messages in a folder, oldest first. */
  messagesIn(login: string, folder: string): Promise<Buffer[]>
  /** The number of sent messages. */
  sentCount(): number
  close(): Promise<void>
}

export interface DevelopmentBackend extends Backend {
  mail: MailServer
}

export async function startBackend(name: BackendName, accounts: SeedAccount[]): Promise<Backend | DevelopmentBackend> {
  if (name === 'development') return developmentServer(accounts)
  if (name === 'cyrus') return cyrusServer(accounts)
  return imapProvider(name === 'dovecot' ? startDovecot : startCyrus, accounts)
}

/** Real mail servers. Tests skip those that aren't installed. */
export const realServers = [
  { name: 'Cyrus', start: startCyrus, isInstalled: testsCyrus },
  { name: 'Dovecot', start: startDovecot, isInstalled: testsDovecot },
]

/** The real mail servers, Courier, and a server without any IMAP extensions. */
export const imapServers = [
  ...realServers,
  { name: 'Courier', start: startCourier, isInstalled: testsCourier },
  { name: 'a plain IMAP server', start: () => startDovecot({ isPlain: true }), isInstalled: testsDovecot },
]

/** Returns the settings entry for a real server, which supports either JMAP or only IMAP. */
export function serverEntry(server: Courier | Cyrus | Dovecot): object {
  if ('jmapUrl' in server) return testServer(server.jmapUrl)
  return testProvider(server.imapPort)
}

async function cyrusServer(accounts: SeedAccount[]): Promise<Backend> {
  const server = await startCyrus()
  for (const account of accounts) await server.addAccount(account)
  const { close, received } = server
  return { ...imapMethods(server), entry: serverEntry(server), sentCount: () => received.length, close }
}

/** Also delivers sent messages to recipients who have a mailbox on this server. */
async function imapProvider(start: () => Promise<Cyrus | Dovecot>, accounts: SeedAccount[]): Promise<Backend> {
  const server = await start()
  for (const account of accounts) await server.addAccount(account)
  const methods = imapMethods(server)
  const smtp = await startSmtpListener(({ to, source }) =>
    Promise.all(to.map((login) => methods.deliver(login, source))),
  )
  return {
    ...methods,
    entry: testProvider(server.imapPort, smtp.port),
    sentCount: () => smtp.received.length,
    async close() {
      await smtp.close()
      await server.close()
    },
  }
}

async function developmentServer(accounts: SeedAccount[]): Promise<DevelopmentBackend> {
  const mail = await startMailServer({ accounts, rateLimits: false, followsStandards: true })
  const findMessage = (login: string, subject: string) =>
    mail
      .account(login)
      .messages.inOrder()
      .find(({ source }) => source.includes(`Subject: ${subject}\r\n`))!
  return {
    mail,
    entry: testServer(`${mail.url}/jmap/session`),
    close: mail.close,
    async deliver(login, source) {
      mail.deliver(login, source)
    },
    async remove(login, subject) {
      mail.account(login).messages.remove(findMessage(login, subject))
    },
    async move(login, subject, folder) {
      const account = mail.account(login)
      const change = { mailboxIds: { [account.mailboxAt(folder).id]: true } }
      const otherClient = new TestClient(mail, login, account.password)
      await otherClient.call('Email/set', { update: { [findMessage(login, subject).id]: change } })
    },
    folders: async (login) =>
      mail
        .account(login)
        .mailboxes.all()
        .map(({ name }) => name),
    async messagesIn(login, folder) {
      const account = mail.account(login)
      return account.messages.inOrder(account.mailboxAt(folder).id).map(({ source }) => source)
    },
    sentCount: () => mail.sent().length,
  }
}

function imapMethods({
  imapPort: port,
  messagesIn,
}: Cyrus | Dovecot): Pick<Backend, 'deliver' | 'remove' | 'move' | 'folders' | 'messagesIn'> {
  async function withClient<T>(login: string, work: (client: ImapClient) => Promise<T>): Promise<T> {
    const client = await ImapClient.connect(port, login, 'any')
    const result = await work(client)
    await client.close()
    return result
  }
  return {
    deliver: (login, source) =>
      withClient(login, (client) => client.append('INBOX', [{ source: Buffer.from(source) }])),
    remove: (login, subject) => withClient(login, (client) => client.remove('INBOX', subject)),
    move: (login, subject, folder) => withClient(login, (client) => client.move('INBOX', subject, folder)),
    folders: (login) => withClient(login, (client) => client.folders()),
    messagesIn: async (login, folder) => (await messagesIn(login, folder)).map(({ source }) => source),
  }
}
