import type { ServerEntry } from '../config-types.ts'
import { Folders } from './folders/folders.ts'
import { accountId } from './ids.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'

const LOCAL_PART = '[^\\s<>@,;:"\\\\]+'
const ADDRESS = new RegExp(`^${LOCAL_PART}@${LOCAL_PART}\\.${LOCAL_PART}$`)
const NAME = new RegExp(`^${LOCAL_PART}$`)

/** One signed-in mailbox, as long as the pool holds it. */
export class Account {
  readonly id: string
  readonly server: ServerEntry
  readonly username: string
  /** What the mailbox sends from; without one it cannot send. */
  readonly address: string | undefined
  readonly mailbox: MailboxConnection
  readonly folders: Folders
  readonly now: () => number

  constructor(server: ServerEntry, username: string, mailbox: MailboxConnection, now: () => number) {
    this.id = accountId(server.id, username)
    this.server = server
    this.username = username
    this.address = senderAddress(username, server.emailDomain)
    this.mailbox = mailbox
    this.folders = new Folders(mailbox, now)
    this.now = now
  }

  /** Gmail keeps each message once and shows it in every folder that it belongs to. */
  get isGmail(): boolean {
    return this.mailbox.capabilities.has('X-GM-EXT-1')
  }
}

function senderAddress(username: string, emailDomain: string | undefined): string | undefined {
  if (ADDRESS.test(username)) return username
  return emailDomain && NAME.test(username) ? `${username}@${emailDomain}` : undefined
}
