import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { type Dovecot, startDovecot, testsDovecot } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { startSmtpListener } from './smtp.ts'
import { testProvider, testServer } from './tavro.ts'

export type BackendName = 'development' | 'cyrus' | 'dovecot'

/** What a scenario that holds on every mail server may ask of it; the rest it sees through the page. */
export interface Backend {
  /** How Tavro reaches it. */
  entry: object
  /** Puts a new message into a user's Inbox. */
  deliver(login: string, source: string): Promise<void>
  /** Deletes the message with that subject from the Inbox for good, as another program of the user's might. */
  remove(login: string, subject: string): Promise<void>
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
  return name === 'cyrus' ? cyrusServer(accounts) : imapProvider(accounts)
}

/** Mail servers that other people run. They are left out where they are not installed. */
export const realServers = [
  { name: 'Cyrus', start: startCyrus, isThere: testsCyrus },
  { name: 'Dovecot', start: startDovecot, isThere: testsDovecot },
]

/** The same, and one that does without all that came after the first version of IMAP. */
export const imapServers = [
  ...realServers,
  { name: 'a plain IMAP server', start: () => startDovecot({ isPlain: true }), isThere: testsDovecot },
]

/** How Tavro reaches a real server: the one speaks JMAP, the other only IMAP. */
export function entryOf(server: Cyrus | Dovecot): object {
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
async function imapProvider(accounts: SeedAccount[]): Promise<Backend> {
  const server = await startDovecot()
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
  const mail = await startMailServer({ accounts, rateLimits: false })
  return {
    mail,
    entry: testServer(`${mail.url}/jmap/session`),
    close: mail.close,
    async deliver(login, source) {
      mail.deliver(login, source)
    },
    async remove(login, subject) {
      const { messages } = mail.account(login)
      const message = messages.inOrder().find(({ source }) => source.includes(`Subject: ${subject}\r\n`))
      messages.remove(message!)
    },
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
}: Cyrus | Dovecot): Pick<Backend, 'deliver' | 'remove' | 'messagesIn'> {
  async function elsewhere(login: string, work: (client: ImapClient) => Promise<void>): Promise<void> {
    const client = await ImapClient.connect(port, login, 'any')
    await work(client)
    await client.close()
  }
  return {
    deliver: (login, source) => elsewhere(login, (client) => client.append('INBOX', [{ source: Buffer.from(source) }])),
    remove: (login, subject) => elsewhere(login, (client) => client.remove('INBOX', subject)),
    messagesIn: async (login, folder) => (await messagesIn(login, folder)).map(({ source }) => source),
  }
}
