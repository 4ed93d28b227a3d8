import { withoutHeader } from '../../server/mime/without-header.ts'
import { RateLimit } from '../rate-limit.ts'
import type { Account, Envelope, Submission } from './account.ts'
import type { Store } from './store.ts'

/** A message that was sent, as the recipients received it. */
export interface SentMail {
  from: string
  to: string[]
  source: Buffer
  sentAt: number
}

/** Delivers a message to a user of this server, according to their rules. */
export type Deliver = (store: Store, recipient: Account, source: Buffer, from: string) => unknown

interface QueuedMessage {
  owner: Account
  submission: Submission
  source: Buffer
}

/** Per hour, from one domain to one address. */
const MAX_MESSAGES_PER_DOMAIN = 25
const HOUR = 3_600_000

/** The queue of outgoing mail. Messages to users of this server are delivered to them. */
export class Outbox {
  readonly sent: SentMail[] = []
  readonly #store: Store
  readonly #deliver: Deliver
  readonly #recipientLimit: RateLimit
  #queue: QueuedMessage[] = []

  constructor(store: Store, deliver: Deliver, hasLimits: boolean) {
    this.#store = store
    this.#deliver = deliver
    this.#recipientLimit = new RateLimit(
      store.clock,
      hasLimits ? MAX_MESSAGES_PER_DOMAIN : Number.POSITIVE_INFINITY,
      HOUR,
    )
  }

  /**
   * Returns the recipients of an envelope that are rejected, with the server's response. The others count toward the
   * rate limit.
   */
  findRefusals({ mailFrom, rcptTo }: Envelope): Map<string, string> {
    const senderDomain = mailFrom.email.replace(/^.*@/, '').toLowerCase()
    const refused = new Map<string, string>()
    for (const { email } of rcptTo) {
      if (!this.accepts(email)) refused.set(email, '550 5.1.2 Mailbox does not exist.')
      else if (!this.#recipientLimit.allows(`${senderDomain} ${email.toLowerCase()}`)) {
        refused.set(email, '452 4.4.5 Rate limit exceeded, try again later.')
      }
    }
    return refused
  }

  /** Whether mail to an address is accepted. In the domains of this server, the address must belong to a user. */
  accepts(address: string): boolean {
    const [, domain] = /^[^@\s]+@([^@\s]+)$/.exec(address.toLowerCase()) ?? []
    if (domain === undefined) return false
    const isLocal = this.#store.accounts().some(({ login }) => login.endsWith(`@${domain}`))
    return !isLocal || this.#store.findByLogin(address) !== undefined
  }

  add(owner: Account, submission: Submission, source: Buffer): void {
    // Recipients must not see who got a blind copy.
    this.#queue.push({ owner, submission, source: withoutHeader(source, 'Bcc') })
  }

  /** Removes a message from the queue. Returns false if it was already sent. */
  cancel(submission: Submission): boolean {
    const before = this.#queue.length
    this.#queue = this.#queue.filter((queued) => queued.submission !== submission)
    return this.#queue.length < before
  }

  /** Sends the messages that are due. */
  sendDue(): void {
    const now = this.#store.clock.now()
    const due = this.#queue.filter(({ submission }) => submission.sendAt <= now)
    if (due.length === 0) return
    this.#queue = this.#queue.filter((queued) => !due.includes(queued))
    for (const queued of due) this.#sendQueued(queued)
  }

  #sendQueued({ owner, submission, source }: QueuedMessage): void {
    const { mailFrom, rcptTo } = submission.envelope
    const recipients = rcptTo.map(({ email }) => email).filter((address) => !submission.refused.has(address))
    this.send(mailFrom.email, recipients, source)
    submission.undoStatus = 'final'
    if (owner.submissions.get(submission.id)) owner.submissions.recordUpdate(submission.id)
  }

  /** Sends a message immediately. Rules use this to redirect and reply. */
  send(from: string, recipients: readonly string[], source: Buffer): void {
    const sentAt = this.#store.clock.now()
    const to = recipients.filter((address) => this.accepts(address))
    this.sent.push({ from, to, source, sentAt })
    // Stalwart only adds a Received header to mail that comes over SMTP.
    for (const user of new Set(to.map((address) => this.#store.findByLogin(address)))) {
      const header = Buffer.from(`Delivered-To: ${user?.login}\r\n`)
      if (user) this.#deliver(this.#store, user, Buffer.concat([header, source]), from)
    }
  }
}
