import { setImmediate } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import { BridgeError } from '../bridge-error.ts'
import { SilenceTimeout } from '../sockets/silence-timeout.ts'
import { classify } from './classify.ts'
import { ImapSession, type Task } from './imap-session.ts'
import type { ServerQuirks } from './server-quirks.ts'
import { Unfinished } from './unfinished.ts'

const OPERATION_TIMEOUT_MS = 45_000
const SIGN_IN_TIMEOUT_MS = 20_000
/**
 * A server that sends nothing for this long is gone: firewalls and sleeping computers lose connections without notice.
 */
export const SILENCE_TIMEOUT_MS = 10_000
/** A connection that was idle for this long is tested before it is used. */
const TEST_AFTER_MS = 30_000
/** If the test takes longer, another connection is opened at the same time. */
const TEST_TIMEOUT_MS = 4000
const IDLE_LOGOUT = 120_000
const LOGOUT_TIMEOUT_MS = 3000
/**
 * If somebody shares a folder with the user for the first time, Dovecot lists it on new connections at once, but on
 * others only within an hour. So they are replaced after this time, as soon as nobody has needed them for a moment.
 */
const DOVECOT_LIFETIME_MS = 300_000
const QUIET_MS = 3000
const QUEUE_LIMIT = 48
/** Further reads have to queue like all other tasks. */
const BATCH_SIZE = 200
/** When a connection is lost in the middle of a batch, results up to this size are kept, and the rest is read again. */
const MAX_KEPT_BYTES = 16_777_216

export interface TaskOptions {
  /** In milliseconds, including the time to connect. */
  timeout?: number
  /**
   * How long the server may send nothing, in milliseconds. The default is `timeout`, or 10 seconds if there is none.
   */
  silenceTimeout?: number
  /** Tasks that haven't started are dropped when this signal is aborted. */
  signal?: AbortSignal
  /** The task changes nothing, so it can be repeated when the connection turns out to be lost. */
  isReadOnly?: boolean
  /** `signal` also aborts the task once it has started. That costs the connection. */
  isAbortable?: boolean
  /**
   * Runs the task together with others that are started at the same moment, so that all of them take one round trip.
   */
  isBatched?: boolean
  /**
   * How much is done. Another connection is worth a try while this grows, since some servers close each one after a
   * while.
   */
  progress?: () => number
}

/** Tasks that run together. More can be added until they start. */
interface Batch {
  options: TaskOptions
  tasks: Task<unknown>[]
  outcomes: Promise<PromiseSettledResult<unknown>[]>
}

/**
 * A connection to an IMAP server, which runs one task at a time. It signs in when there is a task, again when the
 * connection was lost, and signs out after a while without tasks.
 */
export class ImapConnection {
  readonly #openClient: (end: AbortSignal) => Promise<ImapFlow>
  #client?: ImapFlow
  #session?: ImapSession
  readonly #unfinished = new Unfinished()
  readonly #quirks: ServerQuirks
  #lastTask: Promise<unknown> = Promise.resolve()
  #queueLength = 0
  #batch?: Batch
  #idleTimer?: NodeJS.Timeout
  #lastUsed = 0
  #replaceAfter = Number.POSITIVE_INFINITY
  /** Whether the connection is being tested. */
  #isTesting = false
  #closed = false
  capabilities: ReadonlySet<string> = new Set()
  mixesUpMovedUids = false

  constructor(openClient: (end: AbortSignal) => Promise<ImapFlow>, quirks: ServerQuirks) {
    this.#openClient = openClient
    this.#quirks = quirks
  }

  get queueLength(): number {
    return this.#queueLength
  }

  get isClosed(): boolean {
    return this.#closed
  }

  get isInLargeFolder(): boolean {
    return this.#session?.isInLargeFolder === true
  }

  async run<T>(task: Task<T>, options: TaskOptions = {}): Promise<T> {
    if (!options.isBatched) return this.#enqueue(task, options)
    const { signal, ...shared } = options
    // Tasks of different callers can share a batch, unless aborting one of them closes the connection.
    const batchOptions = options.isAbortable ? options : shared
    const batch = this.#batch && canJoin(this.#batch, batchOptions) ? this.#batch : this.#startBatch(batchOptions)
    const guarded: Task<T> = async (session) => {
      if (signal?.aborted) throw new BridgeError('busy')
      return task(session)
    }
    const index = batch.tasks.push(guarded) - 1
    const outcome = (await batch.outcomes)[index]!
    if (outcome.status === 'rejected') throw classify(outcome.reason)
    return outcome.value as T
  }

  #startBatch(options: TaskOptions): Batch {
    const tasks: Task<unknown>[] = []
    const outcomesByTask = new Map<Task<unknown>, PromiseSettledResult<unknown>>()
    let received = 0
    const readAll = async (session: ImapSession) => {
      const before = session.received
      // Tasks that are started at the same moment may be some microtasks apart.
      await setImmediate()
      close()
      const remaining = tasks.filter((task) => !outcomesByTask.has(task))
      const outcomes = await session.readTogether(remaining)
      received += session.received - before
      const loss = outcomes.find(isConnectionLoss)
      for (const [index, outcome] of outcomes.entries())
        if (!isConnectionLoss(outcome)) outcomesByTask.set(remaining[index]!, outcome)
      if (loss) throw loss.reason
      return tasks.map((task) => outcomesByTask.get(task)!)
    }
    const progress = () => (received > MAX_KEPT_BYTES ? 0 : outcomesByTask.size)
    const close = () => {
      if (this.#batch === batch) this.#batch = undefined
    }
    // If connecting fails, tasks that come later start a new batch.
    const outcomes = this.#enqueue(readAll, { ...options, progress }).finally(close)
    const batch = { options, tasks, outcomes }
    this.#batch = batch
    return batch
  }

  async #enqueue<T>(task: Task<T>, options: TaskOptions): Promise<T> {
    if (this.#closed) throw new BridgeError('unavailable')
    if (this.#queueLength >= QUEUE_LIMIT) throw new BridgeError('busy')
    this.#queueLength++
    const turn = this.#lastTask.then(() => this.#performWithRetry(task, options))
    this.#lastTask = turn.catch(() => {})
    try {
      return await turn
    } catch (error) {
      throw classify(error)
    } finally {
      this.#queueLength--
    }
  }

  /** Opens a new connection after the next task, as soon as nobody has needed this one for a moment. */
  replaceSoon(): void {
    this.#replaceAfter = 0
  }

  close(): void {
    this.#closed = true
    void this.#logOut()
  }

  async #performWithRetry<T>(task: Task<T>, options: TaskOptions, isRetry = false): Promise<T> {
    const { isReadOnly, signal, progress = () => 0 } = options
    const wasOpen = this.#session !== undefined
    const progressBefore = progress()
    const { answersInOrder, maxInFlight } = this.#quirks
    try {
      return await this.#perform(task, options)
    } catch (error) {
      const hasLearned = this.#quirks.answersInOrder !== answersInOrder || this.#quirks.maxInFlight !== maxInFlight
      const isWorthRetrying = progress() > progressBefore || hasLearned || (wasOpen && !isRetry)
      const isLost = !this.#closed && classify(error).kind === 'unavailable'
      if (!isReadOnly || !isWorthRetrying || !isLost || signal?.aborted) throw error
      return this.#performWithRetry(task, options, true)
    }
  }

  async #perform<T>(task: Task<T>, options: TaskOptions): Promise<T> {
    const {
      timeout = OPERATION_TIMEOUT_MS,
      silenceTimeout = options.timeout ?? SILENCE_TIMEOUT_MS,
      signal,
      isAbortable,
    } = options
    signal?.throwIfAborted()
    if (this.#closed) throw new BridgeError('unavailable')
    clearTimeout(this.#idleTimer)
    const { answersInOrder } = this.#quirks
    const silence = new SilenceTimeout(silenceTimeout, () =>
      this.#isTesting ? undefined : this.#client?.stats().received,
    )
    const endSignals = [AbortSignal.timeout(timeout), silence.signal]
    const end = AbortSignal.any(signal && isAbortable ? [...endSignals, signal] : endSignals)
    try {
      const result = await unlessAborted(end, this.#connect(end).then(task))
      this.#quirks.recordSuccess(this.#session?.takeMaxInFlight() ?? 1)
      return result
    } catch (error) {
      const inFlight = this.#session?.takeMaxInFlight() ?? 1
      const isExplained = signal?.aborted || this.#quirks.answersInOrder !== answersInOrder
      if (inFlight > 1 && !isExplained && classify(error).kind === 'unavailable')
        this.#quirks.recordConnectionLoss(inFlight)
      throw error
    } finally {
      silence.stop()
      this.#lastUsed = Date.now()
      // ImapFlow can't cancel a command, so the connection has to be closed.
      if (end.aborted) this.#disconnect()
      const isOutdated = this.#lastUsed > this.#replaceAfter
      this.#idleTimer = setTimeout(
        () => (isOutdated ? this.#replace() : this.#logOut()),
        isOutdated ? QUIET_MS : IDLE_LOGOUT,
      ).unref()
    }
  }

  async #connect(end: AbortSignal): Promise<ImapSession> {
    const session = this.#session
    const current = this.#client
    if (!session || !current?.usable) {
      this.#disconnect()
      return this.#adopt(await this.#signIn(end), end)
    }
    if (Date.now() - this.#lastUsed < TEST_AFTER_MS) return session
    this.#isTesting = true
    try {
      const client = await this.#testConnection(current, end)
      if (client === current) return session
      this.#disconnect()
      return await this.#adopt(client, end)
    } finally {
      this.#isTesting = false
    }
  }

  /**
   * Tests a connection that was idle for a while. Unless it responds soon, another one is opened, and the first to be
   * ready is used.
   */
  async #testConnection(current: ImapFlow, end: AbortSignal): Promise<ImapFlow> {
    const test = current.noop().then(() => current)
    const isQuick = await unlessAborted(AbortSignal.timeout(TEST_TIMEOUT_MS), test).then(
      () => true,
      () => false,
    )
    if (isQuick) return current
    const cancellation = new AbortController()
    const replacement = this.#signIn(AbortSignal.any([end, cancellation.signal]))
    const first = await Promise.any([test, replacement]).catch(() => replacement)
    if (first === current) {
      cancellation.abort()
      replacement.then(
        (client) => client.close(),
        () => {},
      )
    }
    return first
  }

  #signIn(end: AbortSignal): Promise<ImapFlow> {
    return this.#openClient(AbortSignal.any([end, AbortSignal.timeout(SIGN_IN_TIMEOUT_MS)]))
  }

  async #adopt(client: ImapFlow, end: AbortSignal): Promise<ImapSession> {
    if (end.aborted || this.#closed) {
      client.close()
      throw new BridgeError('unavailable')
    }
    client.on('error', ({ code }: { code?: string }) => {
      if (code === 'UnexpectedTag') this.#quirks.answersInOrder = false
    })
    this.#client = client
    this.#session = new ImapSession(client, this.#unfinished, this.#quirks)
    this.capabilities = new Set(Array.from(client.capabilities.keys(), (name) => name.toUpperCase()))
    const isStalwart = /^stalwart/i.test(String(client.serverInfo?.name))
    this.mixesUpMovedUids = isStalwart || this.capabilities.has('XYMHIGHESTMODSEQ')
    if (/^dovecot/i.test(String(client.serverInfo?.name)) && client.namespaces?.other)
      this.#replaceAfter = Date.now() + DOVECOT_LIFETIME_MS
    await this.#session.finishPending()
    return this.#session
  }

  #disconnect(): ImapFlow | undefined {
    const client = this.#client
    this.#client = undefined
    this.#session = undefined
    client?.close()
    return client
  }

  /**
   * Signs in again, and closes the old connection only then. Dovecot delays all sign-ins of Tavro's users after one of
   * them has entered a wrong password, and a provider may refuse them for a while.
   */
  async #replace(): Promise<void> {
    this.#replaceAfter = Number.POSITIVE_INFINITY
    const end = AbortSignal.timeout(OPERATION_TIMEOUT_MS)
    let client: ImapFlow | undefined
    let isPasswordWrong = false
    try {
      client = await this.#signIn(end)
    } catch (error) {
      isPasswordWrong = classify(error).kind === 'auth'
      this.#replaceAfter = Date.now() + DOVECOT_LIFETIME_MS
    }
    const adopt = async () => {
      // If the password is wrong, the next request has to fail, so that the user is asked for the new one.
      if (client || isPasswordWrong) void this.#logOut()
      if (client) await this.#adopt(client, end)
    }
    await this.run(adopt).catch(() => client?.close())
  }

  async #logOut(): Promise<void> {
    clearTimeout(this.#idleTimer)
    const client = this.#client
    this.#client = undefined
    this.#session = undefined
    if (!client) return
    await unlessAborted(AbortSignal.timeout(LOGOUT_TIMEOUT_MS), client.logout()).catch(() => {})
    client.close()
  }
}

function isConnectionLoss(outcome: PromiseSettledResult<unknown>): outcome is PromiseRejectedResult {
  return outcome.status === 'rejected' && classify(outcome.reason).kind === 'unavailable'
}

function canJoin({ options, tasks }: Batch, other: TaskOptions): boolean {
  const names = ['timeout', 'silenceTimeout', 'signal', 'isReadOnly', 'isAbortable'] as const
  return tasks.length < BATCH_SIZE && names.every((name) => options[name] === other[name])
}
