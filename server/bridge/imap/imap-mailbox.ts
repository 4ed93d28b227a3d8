import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type { MailEndpoint } from '../../config-types.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
import { BridgeError } from '../bridge-error.ts'
import { ImapConnection, SILENCE_TIMEOUT_MS, type TaskOptions } from './imap-connection.ts'
import type { ImapSession } from './imap-session.ts'
import type { FetchRequest, FlagChange, MailboxConnection, NewMessage, Uids } from './mailbox-connection.ts'
import type { SearchNode } from './search-node.ts'
import { ServerQuirks } from './server-quirks.ts'
import { type Credentials, signInToImap } from './sign-in.ts'

/** Providers limit the connections to a mailbox, and other programs need some of them, too. */
const MAX_EXTRA_CONNECTIONS = 3
/** After the provider has refused another connection. */
const RETRY_PAUSE_MS = 60_000
/**
 * If a provider closes a new connection sooner than this, there are probably too many. A provider that is down usually
 * doesn't respond at all.
 */
const QUICK_CLOSE_MS = 5000
/** For slow operations, in addition to the time for the transfer. */
const TRANSFER_TIMEOUT_MS = 120_000
/** How long a server may take to move or delete a message without sending anything. */
const MS_PER_MESSAGE = 500
/** How long a server may take to store a message. If we give up too early, the message may be stored twice. */
const APPEND_SILENCE_MS = 30_000
const READ_ONLY: TaskOptions = { isReadOnly: true }
/** Runs together with all other reads that start at the same moment. */
const BATCHED: TaskOptions = { isReadOnly: true, isBatched: true }
/** Up to this size, messages are transferred on the main connection, since nobody has to wait for long. */
const MAX_QUICK_BYTES = 262_144
const MAX_READ_BYTES = 52_428_800

/**
 * The connections to a mailbox: the main one for quick operations, and extra ones so that slow operations don't block
 * them.
 */
interface Connections {
  main: ImapConnection
  extra: ImapConnection[]
  open: () => ImapConnection
  /** Until then, no further connection is opened, as the provider has refused one. */
  limitedUntil: number
}

/** A mailbox at an IMAP server, with up to four connections. */
export class ImapMailbox implements MailboxConnection {
  readonly #connections: Connections
  readonly #signal: AbortSignal | undefined
  readonly #isBackground: boolean
  /** The extra connection for all reads that start at this moment. */
  #batchConnection?: ImapConnection

  private constructor(connections: Connections, signal?: AbortSignal, isBackground = false) {
    this.#connections = connections
    this.#signal = signal
    this.#isBackground = isBackground
  }

  static at(endpoint: MailEndpoint, credentials: Credentials, lookup?: InternetTransport['lookup']): ImapMailbox {
    const quirks = new ServerQuirks()
    const open = () => new ImapConnection((signal) => signInToImap(endpoint, credentials, signal, lookup), quirks)
    return new ImapMailbox({ main: open(), extra: [], open, limitedUntil: 0 })
  }

  get capabilities(): ReadonlySet<string> {
    return this.#connections.main.capabilities
  }

  get mixesUpMovedUids(): boolean {
    return this.#connections.main.mixesUpMovedUids
  }

  withSignal(signal: AbortSignal): ImapMailbox {
    return new ImapMailbox(this.#connections, signal, this.#isBackground)
  }

  inBackground(): ImapMailbox {
    return new ImapMailbox(this.#connections, this.#signal, true)
  }

  verify() {
    return this.#run(async () => {})
  }

  signInAgain() {
    this.#connections.main.replaceSoon()
  }

  list() {
    return this.#run((session) => session.list(), this.#connections.main.isInLargeFolder ? READ_ONLY : BATCHED)
  }

  select(path: string) {
    return this.#run((session) => session.select(path), READ_ONLY)
  }

  search(path: string, node: SearchNode) {
    return this.#runSearch(node, (session) => session.search(path, node))
  }

  sort(path: string, node: SearchNode) {
    return this.#runSearch(node, (session) => session.sort(path, node))
  }

  async fetch(path: string, uids: Uids, request: FetchRequest) {
    if (uids.length === 0) return []
    const read = (session: ImapSession) => session.fetch(path, uids, request)
    if (isSmall(request)) return this.#run(read, BATCHED)
    return this.#runOnExtra(read, { timeout: transferTimeout(MAX_READ_BYTES, TRANSFER_TIMEOUT_MS), isAbortable: true })
  }

  store(path: string, uids: readonly number[], change: FlagChange) {
    return this.#run((session) => session.store(path, uids, change))
  }

  move(path: string, uids: readonly number[], destination: string) {
    return this.#run((session) => session.move(path, uids, destination), silenceFor(uids))
  }

  expunge(path: string, uids: readonly number[]) {
    return this.#run((session) => session.expunge(path, uids), silenceFor(uids))
  }

  append(path: string, message: NewMessage) {
    const write = (session: ImapSession) => session.append(path, message)
    const { length } = message.source
    if (length <= MAX_QUICK_BYTES) return this.#run(write, { silenceTimeout: APPEND_SILENCE_MS })
    return this.#runOnExtra(write, { timeout: transferTimeout(length, TRANSFER_TIMEOUT_MS) })
  }

  createFolder(path: string) {
    return this.#run((session) => session.createFolder(path))
  }

  createLock(name: string, path: string, uids: readonly number[]) {
    return this.#run((session) => session.createLock(name, path, uids))
  }

  renameFolder(path: string, newPath: string) {
    return this.#run((session) => session.renameFolder(path, newPath))
  }

  deleteFolder(path: string) {
    return this.#run((session) => session.deleteFolder(path))
  }

  quota() {
    return this.#run((session) => session.quota(), READ_ONLY)
  }

  close() {
    const { main, extra } = this.#connections
    for (const connection of [main, ...extra]) connection.close()
  }

  #run<T>(task: (session: ImapSession) => Promise<T>, options: TaskOptions = {}): Promise<T> {
    return this.#isBackground
      ? this.#runOnExtra(task, options)
      : this.#connections.main.run(task, { ...options, signal: this.#signal })
  }

  #runSearch<T>(node: SearchNode, task: (session: ImapSession) => Promise<T>): Promise<T> {
    if (!readsMessages(node)) return this.#run(task, BATCHED)
    return this.#runOnExtra(task, { ...BATCHED, timeout: TRANSFER_TIMEOUT_MS, isAbortable: true })
  }

  async #runOnExtra<T>(task: (session: ImapSession) => Promise<T>, options: TaskOptions = {}): Promise<T> {
    const connections = this.#connections
    const connection = options.isBatched ? this.#batchedConnection() : this.#freeConnection()
    const taskOptions = { ...options, signal: this.#signal }
    const start = Date.now()
    const isOpen = await connection
      .run(async () => true, { signal: this.#signal, isBatched: options.isBatched })
      .catch((error: unknown) => {
        const kind = error instanceof BridgeError ? error.kind : undefined
        // Some providers respond to a connection too many with a wrong password, or just close it. If the password were
        // wrong, the main connection would know.
        const isClosed = kind === 'unavailable' && Date.now() - start < QUICK_CLOSE_MS
        if (kind === 'busy' || kind === 'auth' || isClosed) return false
        throw error
      })
    if (!isOpen && connection.queueLength === 0) {
      connections.extra = connections.extra.filter((each) => each !== connection)
      connections.limitedUntil = Date.now() + RETRY_PAUSE_MS
    }
    // If the provider allows no further connection, other operations have to wait after all.
    return (isOpen ? connection : connections.main).run(task, taskOptions)
  }

  #batchedConnection(): ImapConnection {
    if (!this.#batchConnection) setImmediate(() => (this.#batchConnection = undefined))
    this.#batchConnection ??= this.#freeConnection()
    return this.#batchConnection
  }

  #freeConnection(): ImapConnection {
    const { main, extra, open, limitedUntil } = this.#connections
    if (main.isClosed) return main
    const idle = extra.find(({ queueLength }) => queueLength === 0)
    if (idle) return idle
    if (extra.length < MAX_EXTRA_CONNECTIONS && Date.now() >= limitedUntil) return extra[extra.push(open()) - 1]!
    return extra.reduce(
      (best, connection) => (connection.queueLength < best.queueLength ? connection : best),
      extra[0] ?? main,
    )
  }
}

function silenceFor({ length }: readonly number[]): TaskOptions {
  return { silenceTimeout: SILENCE_TIMEOUT_MS + length * MS_PER_MESSAGE }
}

function isSmall({ source, parts = [] }: FetchRequest): boolean {
  const pieces = typeof source === 'object' ? [...parts, source] : parts
  const bytes = pieces.reduce((sum, { maxLength = Number.POSITIVE_INFINITY }) => sum + maxLength, 0)
  return source !== true && bytes <= MAX_QUICK_BYTES
}

/** Whether the server may have to read each message for this search. */
function readsMessages(node: SearchNode): boolean {
  if ('and' in node) return node.and.some(readsMessages)
  if ('or' in node) return node.or.some(readsMessages)
  if ('not' in node) return readsMessages(node.not)
  return 'field' in node || 'header' in node
}
