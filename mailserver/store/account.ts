import { SetError } from '../../server/jmap-host/errors.ts'
import type { SeedAccount } from '../seed.ts'
import type { Blobs } from './blobs.ts'
import { Calendars } from './calendars.ts'
import { Collection } from './collection.ts'
import { Contacts } from './contacts.ts'
import { Files } from './files.ts'
import { Journal } from './journal.ts'
import { Messages } from './messages.ts'
import type { ShareNotification } from './share-notifications.ts'
import type { Rights, Shares } from './sharing.ts'

export interface Mailbox {
  id: string
  name: string
  parentId: string | null
  role: string | null
  sortOrder: number
  /** The ids of the accounts that are subscribed to it. */
  subscribers: Set<string>
  shareWith: Shares<MailboxRight>
  /** The private metadata of each user, by account id and namespace. */
  privateMetadata: Map<string, Map<string, unknown>>
}

export const MAILBOX_RIGHTS = [
  'mayReadItems',
  'mayAddItems',
  'mayRemoveItems',
  'maySetSeen',
  'maySetKeywords',
  'mayCreateChild',
  'mayRename',
  'maySubmit',
  'mayDelete',
  'mayShare',
] as const
export type MailboxRight = (typeof MAILBOX_RIGHTS)[number]
export type MailboxRights = Rights<MailboxRight>

export interface Identity {
  id: string
  name: string
  email: string
  replyTo: unknown
  bcc: unknown
  textSignature: string
  htmlSignature: string
}

export interface EnvelopeAddress {
  email: string
  parameters: Record<string, string | null> | null
}

export interface Envelope {
  mailFrom: EnvelopeAddress
  rcptTo: EnvelopeAddress[]
}

export interface Submission {
  id: string
  identityId: string
  emailId: string
  threadId: string
  envelope: Envelope
  sendAt: number
  undoStatus: 'pending' | 'final' | 'canceled'
  /** The server's response for each recipient that it rejected. */
  refused: Map<string, string>
}

export interface SieveScript {
  id: string
  name: string
  blobId: string
  isActive: boolean
}

export interface Vacation {
  fromDate: string | null
  toDate: string | null
  subject: string | null
  textBody: string | null
  htmlBody: string | null
}

export const EMPTY_VACATION: Vacation = { fromDate: null, toDate: null, subject: null, textBody: null, htmlBody: null }

/** The folders of a new account. In every account they have the ids "a" to "e". */
const DEFAULT_MAILBOXES = [
  ['Inbox', 'inbox'],
  ['Deleted Items', 'trash'],
  ['Junk Mail', 'junk'],
  ['Drafts', 'drafts'],
  ['Sent Items', 'sent'],
] as const

export type SharedKind = 'mail' | 'contacts' | 'calendars' | 'files'

/** A user and everything that belongs to them. The account's id is also the user's principal id. */
export class Account {
  readonly id: string
  readonly login: string
  password: string
  readonly displayName: string
  readonly journal = new Journal()
  readonly mailboxes = new Collection<Mailbox>(this.journal, 'Mailbox')
  readonly identities = new Collection<Identity>(this.journal, 'Identity')
  readonly submissions = new Collection<Submission>(this.journal, 'EmailSubmission')
  readonly shareNotifications = new Collection<ShareNotification>(this.journal, 'ShareNotification')
  readonly sieveScripts = new Collection<SieveScript>(this.journal, 'SieveScript')
  vacation = EMPTY_VACATION
  readonly messages: Messages
  readonly contacts: Contacts
  readonly calendars: Calendars
  readonly files: Files
  readonly #blobs: Blobs
  /** The octets that the account may use, or null without a limit. */
  quota: number | null

  constructor(id: string, seed: SeedAccount, blobs: Blobs) {
    this.id = id
    this.login = seed.login.trim().toLowerCase()
    this.password = seed.password
    this.displayName = seed.displayName
    this.quota = seed.quota ?? null
    this.#blobs = blobs
    this.messages = new Messages(this.journal, blobs, id)
    this.contacts = new Contacts(this.journal, this, seed.addressBooks ?? [])
    this.calendars = new Calendars(this.journal, this, seed.calendars ?? [])
    this.files = new Files(this.journal, blobs, id, seed.files ?? [])
    for (const [name, role] of DEFAULT_MAILBOXES) this.addMailbox(name, null, role)
    for (const { path, role } of seed.mailboxes ?? []) this.mailboxAt(path, role)
    for (const message of seed.messages ?? []) {
      const mailboxIds = message.mailboxes.map((path) => this.mailboxAt(path).id)
      this.messages.add({
        origin: message,
        mailboxIds,
        keywords: message.keywords ?? [],
        receivedAt: message.receivedAt.getTime(),
      })
    }
    this.messages.getUnindexed(0)
    this.identities.add({
      id: this.identities.newId(),
      name: this.displayName,
      email: this.login,
      replyTo: null,
      bcc: null,
      textSignature: '',
      htmlSignature: '',
    })
  }

  /** Whether something of a kind is shared with a user, or anything at all if no kind is specified. */
  isSharedWith(user: Account, kind?: SharedKind): boolean {
    const hasShares = (items: Collection<{ id: string; shareWith: Map<string, unknown> }>) =>
      items.all().some(({ shareWith }) => shareWith.has(user.id))
    const checks: Record<SharedKind, () => boolean> = {
      mail: () => hasShares(this.mailboxes),
      contacts: () => hasShares(this.contacts.books),
      calendars: () => this.calendars.calendarsFor(user).length > 0,
      files: () => this.files.isSharedWith(user),
    }
    return kind ? checks[kind]() : Object.values(checks).some((isOpen) => isOpen())
  }

  /** Throws if the account doesn't have space for this many more octets. */
  checkQuota(octets: number): void {
    const used = this.messages.totalSize() + this.files.totalSize()
    if (this.quota !== null && used + octets > this.quota) throw new SetError('overQuota', 'The account is full.')
  }

  addMailbox(name: string, parentId: string | null, role: string | null = null): Mailbox {
    return this.mailboxes.add({
      id: this.mailboxes.newId(),
      name,
      parentId,
      role,
      sortOrder: 0,
      subscribers: new Set([this.id]),
      shareWith: new Map(),
      privateMetadata: new Map(),
    })
  }

  /** Creates a script or saves changes to one. A new source gets a new blob. */
  saveScript({ name, source }: { name: string; source: Buffer | undefined }, script?: SieveScript): SieveScript {
    const blob = source && this.#blobs.add({ accountId: this.id, type: 'application/sieve', origin: { source } })
    if (!script) {
      return this.sieveScripts.add({ id: this.sieveScripts.newId(), name, blobId: blob?.id ?? '', isActive: false })
    }
    if (blob) this.#blobs.remove(script.blobId)
    Object.assign(script, { name, blobId: blob?.id ?? script.blobId })
    this.sieveScripts.recordUpdate(script.id)
    return script
  }

  /** Makes this script the only active one, or deactivates all scripts. */
  activateScript(id: string | undefined): void {
    for (const script of this.sieveScripts.all()) script.isActive = script.id === id
  }

  /** Returns the folder at a path of names separated by "/". Missing folders are created. */
  mailboxAt(path: string, role: string | null = null): Mailbox {
    let current: Mailbox | undefined
    const names = path.split('/')
    for (const [depth, name] of names.entries()) {
      const parentId = current?.id ?? null
      const isLast = depth === names.length - 1
      current =
        this.mailboxes.all().find((mailbox) => mailbox.parentId === parentId && mailbox.name === name) ??
        this.addMailbox(name, parentId, isLast ? role : null)
    }
    return current!
  }
}
