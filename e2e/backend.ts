import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { startCyrus } from './cyrus.ts'
import { ImapClient } from './imap.ts'

export type BackendName = 'development' | 'cyrus'

/** What a scenario that holds on every mail server may ask of it; the rest it sees through the page. */
export interface Backend {
  jmapUrl: string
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
  return name === 'cyrus' ? realServer(accounts) : developmentServer(accounts)
}

async function developmentServer(accounts: SeedAccount[]): Promise<DevelopmentBackend> {
  const mail = await startMailServer({ accounts, rateLimits: false })
  return {
    mail,
    jmapUrl: `${mail.url}/jmap/session`,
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

async function realServer(accounts: SeedAccount[]): Promise<Backend> {
  const cyrus = await startCyrus()
  for (const account of accounts) await cyrus.addAccount(account)

  async function elsewhere(login: string, work: (client: ImapClient) => Promise<void>): Promise<void> {
    const client = await ImapClient.connect(cyrus.imapPort, login, 'any')
    await work(client)
    await client.close()
  }
  return {
    jmapUrl: cyrus.jmapUrl,
    close: cyrus.close,
    deliver: (login, source) => elsewhere(login, (client) => client.append('INBOX', [{ source: Buffer.from(source) }])),
    remove: (login, subject) => elsewhere(login, (client) => client.remove('INBOX', subject)),
  }
}
