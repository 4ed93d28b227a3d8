import { TestClient } from '../mailserver/client.ts'
import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { type Courier, startCourier, testsCourier } from './courier.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { type Dovecot, startDovecot, testsDovecot } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { startSmtpListener } from './smtp.ts'
import { testProvider, testServer } from './tavro.ts'

export type BackendName = 'development' | 'cyrus' | 'dovecot' | 'cyrus-imap'

/** What a scenario that holds on every mail server may ask of it; the rest it sees through the page. */
export interface Backend {
  /** How Tavro reaches it. */
  entry: object
  /** Puts a new message into a user's Inbox. */
  deliver(login: string, source: string): Promise<void>
  /** Deletes the message with that subject from the Inbox for good, as another program of the user's might. */
  remove(login: string, subject: string): Promise<void>
  /** Moves one out of the Inbox, as another program might. */
  move(login: string, subject: string, folder: string): Promise<void>
  /** The paths of a user's folders. */
  folders(login: string): Promise<string[]>
  /** What a folder holds, oldest first. */
  messagesIn(login: string, folder: string): Promise<Buffer[]>
  /** How many letters have left. */
  sent(): number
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

/** Mail servers that other people run. They are left out where they are not installed. */
export const realServers = [
  { name: 'Cyrus', start: startCyrus, isThere: testsCyrus },
  { name: 'Dovecot', start: startDovecot, isThere: testsDovecot },
]

/** The same, and one that does without all that came after the first version of IMAP. */
export const imapServers = [
  ...realServers,
  { name: 'Courier', start: startCourier, isThere: testsCourier },
  { name: 'a plain IMAP server', start: () => startDovecot({ isPlain: true }), isThere: testsDovecot },
]

/** How Tavro reaches a real server: the one speaks JMAP, the other only IMAP. */
export function entryOf(server: Courier | Cyrus | Dovecot): object {
  if ('jmapUrl' in server) return testServer(server.jmapUrl)
  return testProvider(server.imapPort)
}

async function cyrusServer(accounts: SeedAccount[]): Promise<Backend> {
  const server = await startCyrus()
  for (const account of accounts) await server.addAccount(account)
  const { close, received } = server
  return { ...throughImap(server), entry: entryOf(server), sent: () => received.length, close }
}

/** Hands what is sent to those who have a mailbox there too. */
async function imapProvider(start: () => Promise<Cyrus | Dovecot>, accounts: SeedAccount[]): Promise<Backend> {
  const server = await start()
  for (const account of accounts) await server.addAccount(account)
  const ways = throughImap(server)
  const smtp = await startSmtpListener(({ to, source }) => Promise.all(to.map((login) => ways.deliver(login, source))))
  return {
    ...ways,
    entry: testProvider(server.imapPort, smtp.port),
    sent: () => smtp.received.length,
    async close() {
      await smtp.close()
      await server.close()
    },
  }
}

async function developmentServer(accounts: SeedAccount[]): Promise<DevelopmentBackend> {
  const mail = await startMailServer({ accounts, rateLimits: false, metadata: true })
  const messageOf = (login: string, subject: string) =>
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
      mail.account(login).messages.remove(messageOf(login, subject))
    },
    async move(login, subject, folder) {
      const account = mail.account(login)
      const change = { mailboxIds: { [account.mailboxAt(folder).id]: true } }
      const elsewhere = new TestClient(mail, login, account.password)
      await elsewhere.call('Email/set', { update: { [messageOf(login, subject).id]: change } })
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
    sent: () => mail.sent().length,
  }
}

function throughImap({
  imapPort: port,
  messagesIn,
}: Cyrus | Dovecot): Pick<Backend, 'deliver' | 'remove' | 'move' | 'folders' | 'messagesIn'> {
  async function elsewhere<T>(login: string, work: (client: ImapClient) => Promise<T>): Promise<T> {
    const client = await ImapClient.connect(port, login, 'any')
    const result = await work(client)
    await client.close()
    return result
  }
  return {
    deliver: (login, source) => elsewhere(login, (client) => client.append('INBOX', [{ source: Buffer.from(source) }])),
    remove: (login, subject) => elsewhere(login, (client) => client.remove('INBOX', subject)),
    move: (login, subject, folder) => elsewhere(login, (client) => client.move('INBOX', subject, folder)),
    folders: (login) => elsewhere(login, (client) => client.folders()),
    messagesIn: async (login, folder) => (await messagesIn(login, folder)).map(({ source }) => source),
  }
}
