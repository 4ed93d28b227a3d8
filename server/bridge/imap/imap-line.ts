import type { ImapFlow } from 'imapflow'
import { unlessAborted } from '../../../shared/unless-aborted.ts'
import { BridgeError } from '../bridge-error.ts'
import { classify } from './classify.ts'
import { ImapSession } from './imap-session.ts'

const OPERATION_TIMEOUT = 45_000
const IDLE_LOGOUT = 120_000
const LOGOUT_TIMEOUT = 3000
const MOST_WAITING = 48

export interface Unit {
  /** Milliseconds, connecting included. */
  timeout?: number
  /** Whoever waits for it; once that one has left, work that has not begun is not done. */
  asker?: AbortSignal
  /** Work that ends with its asker also when it has begun, at the price of the connection. */
  endsWithAsker?: boolean
}

/**
 * One connection that does one thing after the other, each whole. It signs in when there is work, again when it was cut
 * off, and out when there has been none for a while.
 */
export class ImapLine {
  readonly #signIn: (end: AbortSignal) => Promise<ImapFlow>
  #client?: ImapFlow
  #session?: ImapSession
  /** They outlive the connection that has taken them off. */
  readonly #takenMarks = new Map<string, number[]>()
  #last: Promise<unknown> = Promise.resolve()
  #waiting = 0
  #idle?: NodeJS.Timeout
  #closed = false
  capabilities: ReadonlySet<string> = new Set()

  constructor(signIn: (end: AbortSignal) => Promise<ImapFlow>) {
    this.#signIn = signIn
  }

  get waiting(): number {
    return this.#waiting
  }

  get isClosed(): boolean {
    return this.#closed
  }

  async run<T>(work: (session: ImapSession) => Promise<T>, unit: Unit = {}): Promise<T> {
    if (this.#closed) throw new BridgeError('unavailable')
    if (this.#waiting >= MOST_WAITING) throw new BridgeError('busy')
    this.#waiting++
    const turn = this.#last.then(() => this.#perform(work, unit))
    this.#last = turn.catch(() => {})
    try {
      return await turn
    } catch (error) {
      throw classify(error)
    } finally {
      this.#waiting--
    }
  }

  close(): void {
    this.#closed = true
    void this.#logOut()
  }

  async #perform<T>(work: (session: ImapSession) => Promise<T>, unit: Unit): Promise<T> {
    const { timeout = OPERATION_TIMEOUT, asker, endsWithAsker } = unit
    asker?.throwIfAborted()
    clearTimeout(this.#idle)
    const time = AbortSignal.timeout(timeout)
    const end = asker && endsWithAsker ? AbortSignal.any([time, asker]) : time
    try {
      return await unlessAborted(end, this.#connected(end).then(work))
    } finally {
      // The library still works on what was given up, so it loses the connection.
      if (end.aborted) this.#drop()
      this.#idle = setTimeout(() => this.#logOut(), IDLE_LOGOUT).unref()
    }
  }

  async #connected(end: AbortSignal): Promise<ImapSession> {
    if (this.#session && this.#client?.usable) return this.#session
    this.#drop()
    const client = await this.#signIn(end)
    if (end.aborted || this.#closed) {
      client.close()
      throw new BridgeError('unavailable')
    }
    this.#client = client
    this.#session = new ImapSession(client, this.#takenMarks)
    this.capabilities = new Set(Array.from(client.capabilities.keys(), (name) => name.toUpperCase()))
    await this.#session.returnMarks()
    return this.#session
  }

  #drop(): ImapFlow | undefined {
    const client = this.#client
    this.#client = undefined
    this.#session = undefined
    client?.close()
    return client
  }

  async #logOut(): Promise<void> {
    clearTimeout(this.#idle)
    const client = this.#client
    this.#client = undefined
    this.#session = undefined
    if (!client) return
    await unlessAborted(AbortSignal.timeout(LOGOUT_TIMEOUT), client.logout()).catch(() => {})
    client.close()
  }
}
