import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type { MailEndpoint } from '../../config-types.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { BridgeError } from '../bridge-error.ts'
import { ImapLine, LONGEST_SILENCE, type Unit } from './imap-line.ts'
import type { ImapSession } from './imap-session.ts'
import type { FetchRequest, FlagChange, MailboxConnection, NewMessage, Uids } from './mailbox-connection.ts'
import { Manners } from './manners.ts'
import type { SearchNode } from './search-node.ts'
import { type Credentials, signInToImap } from './sign-in.ts'

/** Providers count the connections of a mailbox, and other programs have theirs. */
const MOST_APART = 3
/** Milliseconds before one more is tried, after the provider has refused it. */
const PAUSE = 60_000
/** Milliseconds in which a provider closes a connection that it doesn't want. One that is away mostly says nothing. */
const SOON = 5000
/** Milliseconds for what takes long, beside the time for its bytes. */
const LONG_TIMEOUT = 120_000
/** Milliseconds that a server may need to move or delete a message, without a word in between. */
const SLOWEST_MESSAGE = 500
/** Milliseconds that a server may need to store a letter. One that is given up may come in all the same, beside a second. */
const SLOWEST_LETTER = 30_000
const READING: Unit = { onlyReads: true }
/** The same together with what else is read at that moment. */
const JOINED: Unit = { onlyReads: true, joins: true }
/** Bytes that are read without anybody having to wait for them. */
const QUICK_READ = 262_144
const LARGEST_READ = 52_428_800

/** The connections of one mailbox: one for all that is quick, and others on which the rest holds up nobody. */
interface Lines {
  quick: ImapLine
  apart: ImapLine[]
  open: () => ImapLine
  /** Until when there are enough of them. */
  enoughUntil: number
}

/** A mailbox at an IMAP server. */
export class ImapMailbox implements MailboxConnection {
  readonly #lines: Lines
  readonly #asker: AbortSignal | undefined
  readonly #isAside: boolean
  /** The line apart on which all is read that is asked for at this moment. */
  #joined?: ImapLine

  private constructor(lines: Lines, asker?: AbortSignal, isAside = false) {
    this.#lines = lines
    this.#asker = asker
    this.#isAside = isAside
  }

  static at(endpoint: MailEndpoint, credentials: Credentials, lookup?: OutsideTransport['lookup']): ImapMailbox {
    const manners = new Manners()
    const open = () => new ImapLine((end) => signInToImap(endpoint, credentials, end, lookup), manners)
    return new ImapMailbox({ quick: open(), apart: [], open, enoughUntil: 0 })
  }

  get capabilities(): ReadonlySet<string> {
    return this.#lines.quick.capabilities
  }

  get mixesPlaces(): boolean {
    return this.#lines.quick.mixesPlaces
  }

  until(signal: AbortSignal): ImapMailbox {
    return new ImapMailbox(this.#lines, signal, this.#isAside)
  }

  aside(): ImapMailbox {
    return new ImapMailbox(this.#lines, this.#asker, true)
  }

  verify() {
    return this.#quick(async () => {})
  }

  list() {
    return this.#quick((session) => session.list(), this.#lines.quick.isInLargeFolder ? READING : JOINED)
  }

  select(path: string) {
    return this.#quick((session) => session.select(path), READING)
  }

  search(path: string, node: SearchNode) {
    return this.#find(node, (session) => session.search(path, node))
  }

  sort(path: string, node: SearchNode) {
    return this.#find(node, (session) => session.sort(path, node))
  }

  async fetch(path: string, uids: Uids, request: FetchRequest) {
    if (uids.length === 0) return []
    const read = (session: ImapSession) => session.fetch(path, uids, request)
    if (isQuick(request)) return this.#quick(read, JOINED)
    return this.#apart(read, { timeout: transferTimeout(LARGEST_READ, LONG_TIMEOUT), endsWithAsker: true })
  }

  store(path: string, uids: readonly number[], change: FlagChange) {
    return this.#quick((session) => session.store(path, uids, change))
  }

  move(path: string, uids: readonly number[], destination: string) {
    return this.#quick((session) => session.move(path, uids, destination), timeFor(uids))
  }

  expunge(path: string, uids: readonly number[]) {
    return this.#quick((session) => session.expunge(path, uids), timeFor(uids))
  }

  append(path: string, message: NewMessage) {
    const write = (session: ImapSession) => session.append(path, message)
    const { length } = message.source
    if (length <= QUICK_READ) return this.#quick(write, { silence: SLOWEST_LETTER })
    return this.#apart(write, { timeout: transferTimeout(length, LONG_TIMEOUT) })
  }

  createFolder(path: string) {
    return this.#quick((session) => session.createFolder(path))
  }

  claim(name: string, path: string, uids: readonly number[]) {
    return this.#quick((session) => session.claim(name, path, uids))
  }

  renameFolder(path: string, newPath: string) {
    return this.#quick((session) => session.renameFolder(path, newPath))
  }

  deleteFolder(path: string) {
    return this.#quick((session) => session.deleteFolder(path))
  }

  quota() {
    return this.#quick((session) => session.quota(), READING)
  }

  close() {
    const { quick, apart } = this.#lines
    for (const line of [quick, ...apart]) line.close()
  }

  #quick<T>(work: (session: ImapSession) => Promise<T>, unit: Unit = {}): Promise<T> {
    return this.#isAside ? this.#apart(work, unit) : this.#lines.quick.run(work, { ...unit, asker: this.#asker })
  }

  #find<T>(node: SearchNode, work: (session: ImapSession) => Promise<T>): Promise<T> {
    if (!readsMessages(node)) return this.#quick(work, JOINED)
    return this.#apart(work, { ...JOINED, timeout: LONG_TIMEOUT, endsWithAsker: true })
  }

  async #apart<T>(work: (session: ImapSession) => Promise<T>, unit: Unit = {}): Promise<T> {
    const lines = this.#lines
    const line = unit.joins ? this.#joinedLine() : this.#freeLine()
    const asked = { ...unit, asker: this.#asker }
    const begun = Date.now()
    const isOpen = await line
      .run(async () => true, { asker: this.#asker, joins: unit.joins })
      .catch((error: unknown) => {
        const kind = error instanceof BridgeError ? error.kind : undefined
        // Some call the password wrong when there are too many connections, or close one more without a word. The first
        // one would know.
        const isClosed = kind === 'unavailable' && Date.now() - begun < SOON
        if (kind === 'busy' || kind === 'auth' || isClosed) return false
        throw error
      })
    if (!isOpen && line.waiting === 0) {
      lines.apart = lines.apart.filter((each) => each !== line)
      lines.enoughUntil = Date.now() + PAUSE
    }
    // Where the provider allows no further connection, others have to wait after all.
    return (isOpen ? line : lines.quick).run(work, asked)
  }

  #joinedLine(): ImapLine {
    if (!this.#joined) setImmediate(() => (this.#joined = undefined))
    this.#joined ??= this.#freeLine()
    return this.#joined
  }

  #freeLine(): ImapLine {
    const { quick, apart, open, enoughUntil } = this.#lines
    if (quick.isClosed) return quick
    const free = apart.find(({ waiting }) => waiting === 0)
    if (free) return free
    if (apart.length < MOST_APART && Date.now() >= enoughUntil) return apart[apart.push(open()) - 1]!
    return apart.reduce((best, line) => (line.waiting < best.waiting ? line : best), apart[0] ?? quick)
  }
}

function timeFor({ length }: readonly number[]): Unit {
  return { silence: LONGEST_SILENCE + length * SLOWEST_MESSAGE }
}

function isQuick({ source, parts = [] }: FetchRequest): boolean {
  const pieces = typeof source === 'object' ? [...parts, source] : parts
  const bytes = pieces.reduce((sum, { maxLength = Number.POSITIVE_INFINITY }) => sum + maxLength, 0)
  return source !== true && bytes <= QUICK_READ
}

/** Whether a server may have to open each message to answer. */
function readsMessages(node: SearchNode): boolean {
  if ('and' in node) return node.and.some(readsMessages)
  if ('or' in node) return node.or.some(readsMessages)
  if ('not' in node) return readsMessages(node.not)
  return 'field' in node || 'header' in node
}
