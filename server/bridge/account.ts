import type { ServerEntry } from '../config-types.ts'
import { Folders } from './folders/folders.ts'
import { accountId } from './ids.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'
import { senderAddress } from './senders/mail-address.ts'
import type { SenderProfile, SenderProfiles } from './senders/sender-profiles.ts'
import type { Submit } from './sending/submit.ts'
import type { UnfiledLetters, UnfiledLettersOf } from './sending/unfiled-letters.ts'

/** What all accounts share. */
export interface Surroundings {
  now: () => number
  profiles: SenderProfiles
  unfiled: UnfiledLettersOf
}

/** What a sign-in opens at a provider. */
export interface Connection {
  /** Not connected yet. */
  mailbox: MailboxConnection
  /** Absent where nothing can be sent. */
  submit?: Submit
}

/** One signed-in mailbox, as long as the pool holds it. */
export class Account {
  readonly id: string
  readonly server: ServerEntry
  readonly username: string
  /** What the mailbox sends from; without one it cannot send. */
  readonly address: string | undefined
  readonly mailbox: MailboxConnection
  readonly submit: Submit | undefined
  readonly folders: Folders
  readonly now: () => number
  readonly unfiled: UnfiledLetters
  isClosed = false

  readonly #profiles: SenderProfiles

  constructor(
    server: ServerEntry,
    username: string,
    { mailbox, submit }: Connection,
    { now, profiles, unfiled }: Surroundings,
  ) {
    this.id = accountId(server.id, username)
    this.server = server
    this.username = username
    this.address = senderAddress(username, server.emailDomain)
    this.mailbox = mailbox
    this.submit = submit
    this.folders = new Folders(mailbox, now)
    this.now = now
    this.unfiled = unfiled([server.id, username])
    this.#profiles = profiles
  }

  /** How the mailbox presents itself to others; nothing when that was never set. */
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

  /** Gmail keeps each message once and shows it in every folder that it belongs to. */
  get isGmail(): boolean {
    return this.mailbox.capabilities.has('X-GM-EXT-1')
  }
}
