import { setImmediate } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import { BridgeError } from '../bridge-error.ts'
import { Silence } from '../sockets/silence.ts'
import { classify } from './classify.ts'
import { ImapSession, Legacy, type Work } from './imap-session.ts'
import type { Manners } from './manners.ts'

const OPERATION_TIMEOUT = 45_000
const SIGN_IN_TIMEOUT = 20_000
/** Milliseconds after which a server that says nothing has gone: firewalls and sleeping computers forget connections. */
export const LONGEST_SILENCE = 10_000
/** Milliseconds without work after which the line is tried first, and those after which another one is opened, too. */
const UNUSED = 30_000
const TRIAL = 4000
const IDLE_LOGOUT = 120_000
const LOGOUT_TIMEOUT = 3000
const MOST_WAITING = 48
/** Things that are read together: whoever asks for more waits like everybody else. */
const MOST_TOGETHER = 200
/** Bytes of answers that are kept while the others are asked for on another line. */
const MOST_KEPT = 16_777_216

export interface Unit {
  /** Milliseconds, connecting included. */
  timeout?: number
  /** Milliseconds for which the server may say nothing; by default that is all the time of work with a time of its own. */
  silence?: number
  /** Whoever waits for it; once that one has left, work that has not begun is not done. */
  asker?: AbortSignal
  /** Work that changes nothing, and can be done once more when the line turns out to be lost. */
  onlyReads?: boolean
  /** Work that ends with its asker also when it has begun, at the price of the connection. */
  endsWithAsker?: boolean
  /** Reading that is done along with what is asked at the same moment, so that all of it takes one way there and back. */
  joins?: boolean
  /** How much of it is done: while that grows, another line is worth it, as some servers end each after a while. */
  progress?: () => number
}

/** What is read together, until that begins. */
interface Reads {
  unit: Unit
  works: Work<unknown>[]
  outcomes: Promise<PromiseSettledResult<unknown>[]>
}

/**
 * One connection that does one thing after the other, each whole. It signs in when there is work, again when it was cut
 * off, and out when there has been none for a while.
 */
export class ImapLine {
  readonly #signIn: (end: AbortSignal) => Promise<ImapFlow>
  #client?: ImapFlow
  #session?: ImapSession
  readonly #legacy = new Legacy()
  readonly #manners: Manners
  #last: Promise<unknown> = Promise.resolve()
  #waiting = 0
  #reads?: Reads
  #idle?: NodeJS.Timeout
  /** When it was last used. */
  #used = 0
  /** While it is not known whether the line is still one. */
  #isTried = false
  #closed = false
  capabilities: ReadonlySet<string> = new Set()
  mixesPlaces = false

  constructor(signIn: (end: AbortSignal) => Promise<ImapFlow>, manners: Manners) {
    this.#signIn = signIn
    this.#manners = manners
  }

  get waiting(): number {
    return this.#waiting
  }

  get isClosed(): boolean {
    return this.#closed
  }

  get isInLargeFolder(): boolean {
    return this.#session?.isInLargeFolder === true
  }

  async run<T>(work: Work<T>, unit: Unit = {}): Promise<T> {
    if (!unit.joins) return this.#inTurn(work, unit)
    const { asker, ...others } = unit
    // Only where the line ends with its asker does it matter whom else it serves.
    const joined = unit.endsWithAsker ? unit : others
    const reads = this.#reads && mayJoin(this.#reads, joined) ? this.#reads : this.#newReads(joined)
    const begun: Work<T> = async (session) => {
      if (asker?.aborted) throw new BridgeError('busy')
      return work(session)
    }
    const place = reads.works.push(begun) - 1
    const outcome = (await reads.outcomes)[place]!
    if (outcome.status === 'rejected') throw classify(outcome.reason)
    return outcome.value as T
  }

  #newReads(unit: Unit): Reads {
    const works: Work<unknown>[] = []
    const done = new Map<Work<unknown>, PromiseSettledResult<unknown>>()
    let received = 0
    const readAll = async (session: ImapSession) => {
      const before = session.received
      // Those who ask at the same moment may be some steps apart.
      await setImmediate()
      close()
      const open = works.filter((work) => !done.has(work))
      const outcomes = await session.readTogether(open)
      received += session.received - before
      const lost = outcomes.find(isLost)
      for (const [index, outcome] of outcomes.entries()) if (!isLost(outcome)) done.set(open[index]!, outcome)
      if (lost) throw lost.reason
      return works.map((work) => done.get(work)!)
    }
    const progress = () => (received > MOST_KEPT ? 0 : done.size)
    const close = () => {
      if (this.#reads === reads) this.#reads = undefined
    }
    // Without a connection nothing was read, and whoever asks later has to try anew.
    const outcomes = this.#inTurn(readAll, { ...unit, progress }).finally(close)
    const reads = { unit, works, outcomes }
    this.#reads = reads
    return reads
  }

  async #inTurn<T>(work: Work<T>, unit: Unit): Promise<T> {
    if (this.#closed) throw new BridgeError('unavailable')
    if (this.#waiting >= MOST_WAITING) throw new BridgeError('busy')
    this.#waiting++
    const turn = this.#last.then(() => this.#performSurely(work, unit))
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

  async #performSurely<T>(work: Work<T>, unit: Unit, isAgain = false): Promise<T> {
    const { onlyReads, asker, progress = () => 0 } = unit
    const wasOpen = this.#session !== undefined
    const done = progress()
    const { isOrderly, most } = this.#manners
    try {
      return await this.#perform(work, unit)
    } catch (error) {
      const hasLearned = this.#manners.isOrderly !== isOrderly || this.#manners.most !== most
      const mayWork = progress() > done || hasLearned || (wasOpen && !isAgain)
      const isLost = !this.#closed && classify(error).kind === 'unavailable'
      if (!onlyReads || !mayWork || !isLost || asker?.aborted) throw error
      return this.#performSurely(work, unit, true)
    }
  }

  async #perform<T>(work: Work<T>, unit: Unit): Promise<T> {
    const { timeout = OPERATION_TIMEOUT, silence = unit.timeout ?? LONGEST_SILENCE, asker, endsWithAsker } = unit
    asker?.throwIfAborted()
    if (this.#closed) throw new BridgeError('unavailable')
    clearTimeout(this.#idle)
    const { isOrderly } = this.#manners
    const silent = new Silence(silence, () => (this.#isTried ? undefined : this.#client?.stats().received))
    const ends = [AbortSignal.timeout(timeout), silent.signal]
    const end = AbortSignal.any(asker && endsWithAsker ? [...ends, asker] : ends)
    try {
      const result = await unlessAborted(end, this.#connected(end).then(work))
      this.#manners.answered(this.#session?.takeMostAtOnce() ?? 1)
      return result
    } catch (error) {
      const atOnce = this.#session?.takeMostAtOnce() ?? 1
      const isExplained = asker?.aborted || this.#manners.isOrderly !== isOrderly
      if (atOnce > 1 && !isExplained && classify(error).kind === 'unavailable') this.#manners.lost(atOnce)
      throw error
    } finally {
      silent.end()
      this.#used = Date.now()
      // The library still works on what was given up, so it loses the connection.
      if (end.aborted) this.#drop()
      this.#idle = setTimeout(() => this.#logOut(), IDLE_LOGOUT).unref()
    }
  }

  async #connected(end: AbortSignal): Promise<ImapSession> {
    const session = this.#session
    const before = this.#client
    if (!session || !before?.usable) {
      this.#drop()
      return this.#use(await this.#signedIn(end), end)
    }
    if (Date.now() - this.#used < UNUSED) return session
    this.#isTried = true
    try {
      const client = await this.#livelier(before, end)
      if (client === before) return session
      this.#drop()
      return await this.#use(client, end)
    } finally {
      this.#isTried = false
    }
  }

  /** A line that was not used for a while may be none any more, or only slow: another one is opened beside it. */
  async #livelier(before: ImapFlow, end: AbortSignal): Promise<ImapFlow> {
    const trial = before.noop().then(() => before)
    const isQuick = await unlessAborted(AbortSignal.timeout(TRIAL), trial).then(
      () => true,
      () => false,
    )
    if (isQuick) return before
    const needless = new AbortController()
    const another = this.#signedIn(AbortSignal.any([end, needless.signal]))
    const first = await Promise.any([trial, another]).catch(() => another)
    if (first === before) {
      needless.abort()
      another.then(
        (client) => client.close(),
        () => {},
      )
    }
    return first
  }

  #signedIn(end: AbortSignal): Promise<ImapFlow> {
    return this.#signIn(AbortSignal.any([end, AbortSignal.timeout(SIGN_IN_TIMEOUT)]))
  }

  async #use(client: ImapFlow, end: AbortSignal): Promise<ImapSession> {
    if (end.aborted || this.#closed) {
      client.close()
      throw new BridgeError('unavailable')
    }
    client.on('error', ({ code }: { code?: string }) => {
      if (code === 'UnexpectedTag') this.#manners.isOrderly = false
    })
    this.#client = client
    this.#session = new ImapSession(client, this.#legacy, this.#manners)
    this.capabilities = new Set(Array.from(client.capabilities.keys(), (name) => name.toUpperCase()))
    const isMainPeer = /^stalwart/i.test(String(client.serverInfo?.name))
    this.mixesPlaces = isMainPeer || this.capabilities.has('XYMHIGHESTMODSEQ')
    await this.#session.settle()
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

function isLost(outcome: PromiseSettledResult<unknown>): outcome is PromiseRejectedResult {
  return outcome.status === 'rejected' && classify(outcome.reason).kind === 'unavailable'
}

function mayJoin({ unit, works }: Reads, other: Unit): boolean {
  const names = ['timeout', 'silence', 'asker', 'onlyReads', 'endsWithAsker'] as const
  return works.length < MOST_TOGETHER && names.every((name) => unit[name] === other[name])
}
