import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'
import { type Dovecot, startDovecot, testsDovecot } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { testServer } from './tavro.ts'

export type BackendName = 'development' | 'cyrus' | 'dovecot'

/** What a scenario that holds on every mail server may ask of it; the rest it sees through the page. */
export interface Backend {
  /** How Tavro reaches it. */
  entry: object
  /** Puts a new message into a user's Inbox. */
  deliver(login: string, source: string): Promise<void>
  /** Deletes the message with that subject from the Inbox for good, as another program of the user's might. */
  remove(login: string, subject: string): Promise<void>
  close(): Promise<void>
}

export interface DevelopmentBackend extends Backend {
  mail: MailServer
}

export async function startBackend(name: BackendName, accounts: SeedAccount[]): Promise<Backend | DevelopmentBackend> {
  if (name === 'development') return developmentServer(accounts)
  const server = name === 'cyrus' ? await startCyrus() : await startDovecot()
  for (const account of accounts) await server.addAccount(account)
  return { ...throughImap(server.imapPort), entry: entryOf(server), close: server.close }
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
  const imap = { host: '127.0.0.1', port: server.imapPort, security: 'none' }
  return {
    id: 'mail',
    label: 'Test mail',
    kind: 'imap',
    password: true,
    mailActions: true,
    allowLoopbackHttp: true,
    imap,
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
  }
}

function throughImap(port: number): Pick<Backend, 'deliver' | 'remove'> {
  async function elsewhere(login: string, work: (client: ImapClient) => Promise<void>): Promise<void> {
    const client = await ImapClient.connect(port, login, 'any')
    await work(client)
    await client.close()
  }
  return {
    deliver: (login, source) => elsewhere(login, (client) => client.append('INBOX', [{ source: Buffer.from(source) }])),
    remove: (login, subject) => elsewhere(login, (client) => client.remove('INBOX', subject)),
  }
}
