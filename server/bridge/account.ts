import type { ServerEntry } from '../config-types.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { Folders } from './folders/folders.ts'
import { accountId } from './ids.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'
import type { MovedMessages } from './moved-messages.ts'
import { senderAddress } from './senders/mail-address.ts'
import type { SenderProfile, SenderProfiles } from './senders/sender-profiles.ts'
import type { Submit } from './sending/submit.ts'
import type { UnfiledMessages, UnfiledMessagesOf } from './sending/unfiled-messages.ts'

/** Shared by all accounts. */
export interface AccountServices {
  now: () => number
  profiles: SenderProfiles
  unfiled: UnfiledMessagesOf
  movedMessages: { ofUsers: MovedMessages; ofOutsiders: MovedMessages }
}

/** The clients for one user at a provider. */
export interface ProviderClients {
  /** Connects when it is first used. */
  mailbox: MailboxConnection
  /** Undefined if the account can't send mail. */
  submit?: Submit
}

/** A signed-in mailbox at an IMAP provider. It exists as long as it is in the pool. */
export class Account {
  readonly id: string
  readonly server: ServerEntry
  readonly username: string
  /** The sender address. Without one, the account can't send mail. */
  readonly address: string | undefined
  readonly mailbox: MailboxConnection
  readonly submit: Submit | undefined
  readonly folders: Folders
  readonly now: () => number
  readonly unfiled: UnfiledMessages
  readonly movedMessages: MovedMessages
  isClosed = false

  readonly #profiles: SenderProfiles

  constructor(
    server: ServerEntry,
    username: string,
    { mailbox, submit }: ProviderClients,
    { now, profiles, unfiled, movedMessages }: AccountServices,
  ) {
    this.id = accountId(server.id, username)
    this.server = server
    this.username = username
    this.address = senderAddress(username, server.emailDomain)
    this.mailbox = mailbox
    this.submit = submit
    this.now = now
    this.movedMessages = isOutsider(this) ? movedMessages.ofOutsiders : movedMessages.ofUsers
    this.folders = new Folders({ id: this.id, mailbox, now, movedMessages: this.movedMessages })
    this.unfiled = unfiled([server.id, username])
    this.#profiles = profiles
  }

  /** The name, signature and so on with which the user writes. Undefined until it is set. */
  get profile(): SenderProfile | undefined {
    return this.#profiles.get([this.server.id, this.username])
  }

  set profile(profile: SenderProfile) {
    this.#profiles.set([this.server.id, this.username], profile)
  }

  close(): void {
    this.isClosed = true
    this.mailbox.close()
  }

  get canSend(): boolean {
    return this.submit !== undefined && this.address !== undefined
  }

  /** Gmail stores each message once and shows it in several folders. */
  get isGmail(): boolean {
    return this.mailbox.capabilities.has('X-GM-EXT-1')
  }
}
