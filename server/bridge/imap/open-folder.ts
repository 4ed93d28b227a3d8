import type { ImapAttribute, ImapFlow, ImapResponse, MailboxObject } from 'imapflow'
import { underWay } from '../../jmap/joint-reads.ts'
import { BridgeError } from '../bridge-error.ts'
import { AnyOrder } from './any-order.ts'
import type { Flights } from './flights.ts'
import { type Manners, MOST_AT_ONCE } from './manners.ts'
import type { Untagged, Wire } from './wire.ts'

/** Messages in a folder that some servers take long to open. */
const MANY = 5000

/**
 * The library answers many refused commands with `false` and keeps the server's reason to itself, so those commands are
 * sent here one level below: then a refusal is an error with its response code.
 */
export interface Executor extends Wire {
  /** What was listed, by path. */
  folders: Map<string, object>
}

/** The folder that is open once all has arrived that was sent. */
interface Opened {
  path: string
  mailbox: Promise<MailboxObject>
  /** Some servers take long to open it anew. */
  isLarge: boolean
}

interface Aside {
  questions: AnyOrder
  /** How often folders are to be opened, by the UIDVALIDITY that they were listed with. */
  listed: Map<number, number>
  /** The same of those that could be opened. */
  opened: Promise<ReadonlyMap<number, number>>
}

/** There was no answer, or none that belongs to the question for sure. */
class LeftOpen extends Error {}

/** The folder that is open on a connection, and what may be asked there at once. */
export class OpenFolder {
  readonly #client: ImapFlow & Executor
  readonly #flights: Flights
  readonly #manners: Manners
  #opened: Opened | undefined
  /** Whether several questions are on their way at once. */
  #isShared = false
  /** While questions are gathered for a server that answers in any order. */
  #inAnyOrder: Aside | undefined

  constructor(client: ImapFlow & Executor, flights: Flights, manners: Manners) {
    this.#client = client
    this.#flights = flights
    this.#manners = manners
  }

  get isLarge(): boolean {
    return this.#opened?.isLarge === true
  }

  isOpen(path: string): boolean {
    return this.#opened?.path === path
  }

  /** Asks about all folders. Of the open one, servers tell the counters that it had when they last looked. */
  async askOfAll<T>(question: () => Promise<T>): Promise<T> {
    if (this.#inAnyOrder) throw new LeftOpen()
    const opened = this.#opened
    const isLookedAt = opened?.isLarge === true && !this.#isShared
    if (isLookedAt) await this.command('NOOP')
    return this.#flights.together(() => {
      if (opened && !isLookedAt) underWay(this.enter(opened.path))
      return question()
    })
  }

  /** Reads several things in one go. Nothing stands for what has to be asked again, alone. */
  async readTogether(
    reads: readonly (() => Promise<unknown>)[],
  ): Promise<(PromiseSettledResult<unknown> | undefined)[]> {
    const outcomes = this.#manners.isOrderly ? await this.#readInOrder(reads) : await this.#readInAnyOrder(reads)
    return outcomes.map((outcome) => (outcome && isLeftOpen(outcome) ? undefined : outcome))
  }

  async #readInOrder(reads: readonly (() => Promise<unknown>)[]): Promise<PromiseSettledResult<unknown>[]> {
    const manners = this.#manners
    const outcomes = await this.#sharing(reads.length > 1, () => Promise.allSettled(reads.map((read) => read())))
    // Some servers understand only what comes alone.
    const { most } = manners
    for (const [index, outcome] of outcomes.entries()) {
      if (most === 1 || !isMisunderstood(outcome)) continue
      manners.most = 1
      const [alone] = await Promise.allSettled([reads[index]!()])
      outcomes[index] = alone
      if (isMisunderstood(alone)) manners.most = most
    }
    return outcomes
  }

  async #readInAnyOrder(
    reads: readonly (() => Promise<unknown>)[],
  ): Promise<(PromiseSettledResult<unknown> | undefined)[]> {
    if (reads.length === 1 || this.#manners.most < MOST_AT_ONCE) return reads.map(() => undefined)
    if (!this.#hasOpened) await this.enter('INBOX')
    const questions = new AnyOrder()
    const opened = Promise.withResolvers<ReadonlyMap<number, number>>()
    this.#opened = undefined
    this.#inAnyOrder = { questions, listed: new Map(), opened: underWay(opened.promise) }
    const outcomes = Promise.allSettled(reads.map((read) => read()))
    this.#inAnyOrder = undefined
    this.#flights.most = 2 * reads.length
    await questions.send(this.#client).then(opened.resolve, opened.reject)
    return outcomes
  }

  enter(path: string, options?: { readOnly: boolean }): Promise<MailboxObject> {
    const { folders } = this.#client
    // Else the library would ask for the folder's attributes first, at each new folder of each connection.
    if (!folders.has(path)) folders.set(path, {})
    const opened: Opened = { path, mailbox: this.#client.mailboxOpen(path, options), isLarge: false }
    this.#opened = opened
    opened.mailbox.then(
      ({ exists }) => {
        opened.isLarge = exists > MANY
      },
      () => {
        if (this.#opened === opened) this.#opened = undefined
      },
    )
    return opened.mailbox
  }

  /** Whether any folder is open. Who answers in any order looks for that before the next one is opened. */
  get #hasOpened(): boolean {
    return this.#client.state === this.#client.states.SELECTED
  }

  async open(path: string): Promise<void> {
    if (this.#opened?.path !== path) return this.openNow(path)
    this.#proveSame(path, await this.#opened.mailbox)
  }

  /** The same, with all that has come in until now. */
  async openNow(path: string): Promise<void> {
    if (!this.#isToLookAt(path)) return this.#proveSame(path, await this.enter(path))
    await this.command('NOOP')
    return this.open(path)
  }

  /**
   * A large folder that is open already is only looked at again. That is done alone: told to look along with something
   * else, servers do it last.
   */
  #isToLookAt(path: string): boolean {
    return this.#opened?.path === path && this.#opened.isLarge && !this.#isShared
  }

  /**
   * Opens a folder and asks at once, which is one wait instead of two. That is done also when it is open already, unless
   * it is large: so there is nothing that the server has not seen yet.
   */
  async askNow<T>(path: string, question: () => Promise<T>): Promise<T> {
    if (this.#inAnyOrder) return this.#askAside(path, question, this.#inAnyOrder)
    if (this.#isToLookAt(path)) {
      await this.command('NOOP')
      return this.askHere(question)
    }
    if (!this.#manners.isOrderly && !this.#hasOpened) await this.enter(path)
    return this.#flights.together(() => this.#ask(path, this.enter(path), question))
  }

  async #askAside<T>(path: string, question: () => Promise<T>, aside: Aside): Promise<T> {
    const answer = underWay(aside.questions.about(path, question))
    const now = this.#manners.listed.get(path)
    if (!now) return answer
    aside.listed.set(now, (aside.listed.get(now) ?? 0) + 1)
    // One of them may have been made anew, also between two questions about it.
    const opened = await aside.opened
    if ((opened.get(now) ?? 0) < aside.listed.get(now)!) throw new LeftOpen()
    return answer
  }

  /**
   * One thing after the other, and where the server keeps to that, nobody waits in between. The second one only reads, and
   * begins with opening a folder: that waits for whatever came before.
   */
  async inOneGo<A, B>(first: () => Promise<A>, second: () => Promise<B>): Promise<[A, B]> {
    if (!this.#manners.isOrderly) return [await first(), await second()]
    return this.#sharing(true, async () => {
      const [one, other] = [underWay(first()), underWay(second())]
      return [await one, await other]
    })
  }

  /** Sends at once what `ask` begins; `isShared` when that is more than one question. */
  async #sharing<T>(isShared: boolean, ask: () => Promise<T>): Promise<T> {
    this.#isShared = isShared
    try {
      return await this.#flights.together(ask)
    } finally {
      this.#isShared = false
    }
  }

  /** Asks about the folder that is open, as the server knew it when it last looked. */
  askHere<T>(question: () => Promise<T>): Promise<T> {
    const { path, mailbox } = this.#opened!
    return this.#ask(path, mailbox, question)
  }

  async #ask<T>(path: string, mailbox: Promise<MailboxObject>, question: () => Promise<T>): Promise<T> {
    const answer = underWay(this.#flights.together(question))
    this.#proveSame(path, await mailbox)
    return answer
  }

  /** Another program may have deleted a folder and made a new one: there the same UIDs are other messages. */
  #proveSame(path: string, { uidValidity }: MailboxObject): void {
    const [now, listed] = [Number(uidValidity), this.#manners.listed.get(path)]
    if (!now || !listed || now === listed) return
    // Opened anew, it may be the one that was listed.
    this.#opened = undefined
    throw new BridgeError('missing')
  }

  /** Closing a folder deletes what any program has marked for it, unless it was opened only to be read. */
  async leave(path: string): Promise<void> {
    if (this.#opened?.path !== path) return
    await this.enter(path, { readOnly: true })
    this.#opened = undefined
    await this.#client.mailboxClose()
  }

  /** The client as a command of the library wants it: with the folder open, which it is once the command arrives. */
  clientIn(path: string): ImapFlow {
    const { states } = this.#client
    const exec: Executor['exec'] = (...command) => {
      // The library tries again by itself when the server is busy, and another folder may be open by then.
      if (!this.#inAnyOrder && this.#opened?.path !== path) underWay(this.enter(path))
      return this.#exec(...command)
    }
    return Object.create(this.#client, {
      mailbox: { value: { path } },
      state: { value: states.SELECTED },
      exec: { value: exec },
    }) as ImapFlow
  }

  async #exec(...[command, attributes, options]: Parameters<Wire['exec']>): ReturnType<Wire['exec']> {
    if (!this.#inAnyOrder) return this.#client.exec(command, attributes, options)
    if (!(await this.#inAnyOrder.questions.add(command, attributes, options?.untagged ?? {}))) throw new LeftOpen()
    return { response: { tag: '', command: 'OK' }, next: () => {} }
  }

  async command(command: string, attributes: ImapAttribute[] = [], untagged: Untagged = {}): Promise<ImapResponse> {
    const { response, next } = await this.#exec(command, attributes, { untagged })
    next()
    // The library takes one refusal for success, as is right for what is only read: that messages are gone.
    if (/COPY|MOVE/.test(command) && response.command?.toUpperCase() === 'NO')
      throw Object.assign(new Error('Refused'), { response, responseStatus: 'NO' })
    return response
  }
}

function isLeftOpen(outcome: PromiseSettledResult<unknown>): boolean {
  return outcome.status === 'rejected' && outcome.reason instanceof LeftOpen
}

function isMisunderstood(outcome: PromiseSettledResult<unknown>): boolean {
  return outcome.status === 'rejected' && (outcome.reason as { responseStatus?: string }).responseStatus === 'BAD'
}
