import type {
  FetchMessageObject,
  ImapAttribute,
  ImapFlow,
  ImapResponse,
  ListResponse,
  MailboxObject,
  StatusObject,
} from 'imapflow'
import { countRange, encodePath, expandRange, getStatusCode, packMessageRange } from 'imapflow/lib/tools.js'
import { BridgeError } from '../bridge-error.ts'
import { isSelectable, listWithCounters } from './folder-counters.ts'
import { foldersHolding } from './folder-search.ts'
import type {
  Appended,
  FetchedMessage,
  FetchRequest,
  FlagChange,
  FolderEntry,
  FolderList,
  FolderSelection,
  FolderStatus,
  Moved,
  NewMessage,
  Piece,
  Uids,
} from './mailbox-connection.ts'
import { type SearchNode, searchKeys } from './search-node.ts'
import { LARGEST_LITERAL } from './sign-in.ts'

const MOST_FOUND = 1_000_000
/** Bytes of an honest answer: the folders of a mailbox, and the numbers of its messages. */
const LONGEST_LIST = 4_194_304
const LONGEST_NUMBERS = 8 * MOST_FOUND
/** Bytes beside what was asked for: the headers of a message, and what the server tells of others. */
const LARGEST_HEADER = 8_388_608
const ASIDE = 4 * LARGEST_HEADER
const USUAL_HEADER = 65_536
const DELETED = { flag: '\\Deleted', set: true }

type Untagged = Record<string, (response: ImapResponse) => Promise<void>>

/**
 * The library answers many refused commands with `false` and keeps the server's reason to itself, so those commands are
 * sent here one level below: then a refusal is an error with its response code.
 */
interface Executor {
  exec: (
    command: string,
    attributes: ImapAttribute[],
    options?: { untagged: Untagged },
  ) => Promise<{ response: ImapResponse; next: () => void }>
  write: (bytes: Buffer) => void
  /** Reads what the server sends, and leaves it when a literal or an answer is larger than that. */
  streamer: { maxLiteralSize: number; maxResponseSize: number }
  /** What was listed, by path. */
  folders: Map<string, object>
}

interface HalfMove {
  path: string
  uids: readonly number[]
  destination: string
  /** The UIDs of the copies begin there. */
  next: number | undefined
}

/** What one connection leaves to the next. */
export class Legacy {
  /** Messages that other programs have marked as deleted, by folder, while their marks are off. */
  readonly takenMarks = new Map<string, number[]>()
  /** Messages that are copied, and whose originals are still to be deleted. */
  readonly halfMoved = new Set<HalfMove>()
  /** The UIDVALIDITY of each folder as it was listed last: the UIDs that are known belong to that. */
  readonly listed = new Map<string, number>()
}

/** One signed-in IMAP connection. Its methods are called one after the other, each of them whole. */
export class ImapSession {
  readonly #client: ImapFlow & Executor
  readonly #legacy: Legacy
  /** Folders that are listed but cannot be opened. */
  readonly #closed = new Set<string>()

  constructor(client: ImapFlow, legacy: Legacy) {
    this.#client = client as ImapFlow & Executor
    this.#legacy = legacy
  }

  async list(): Promise<FolderList> {
    const client = this.#client
    // The counters of the open folder stand still until the server has had a chance to look, and nothing else to do.
    if (client.mailbox) await this.#command('NOOP')
    const highestModseq = this.#counts('CONDSTORE')
    const counters = { messages: true, unseen: true, uidNext: true, uidValidity: true, highestModseq }
    const folders: FolderEntry[] = []
    for (const folder of await this.#within(LONGEST_LIST, listWithCounters(client, counters)))
      folders.push({ ...folderEntry(folder), status: await this.#status(folder) })
    this.#legacy.listed.clear()
    for (const { path, status } of folders) if (status?.uidValidity) this.#legacy.listed.set(path, status.uidValidity)
    return { folders, prefix: this.#prefix }
  }

  /** Opens the folder anew, so that all it tells is of this moment. */
  async select(path: string): Promise<FolderSelection> {
    const { uidValidity, uidNext, exists, permanentFlags, highestModseq, readOnly } = await this.#enter(path)
    return {
      uidValidity: Number(uidValidity),
      uidNext,
      exists,
      permanentFlags,
      highestModseq: highestModseq?.toString(),
      readOnly: readOnly === true,
    }
  }

  async search(path: string, node: SearchNode): Promise<number[]> {
    await this.#openNow(path)
    return (await this.#find(node)).sort((a, b) => a - b)
  }

  async sort(path: string, node: SearchNode): Promise<number[]> {
    await this.#openNow(path)
    const { charset, keys } = searchKeys(node)
    // Asked for the reverse order, servers still list mail of the same second with the oldest first.
    return (await this.#numbers('SORT', [[atom('ARRIVAL')], atom(charset), ...keys])).reverse()
  }

  async holding(paths: readonly string[], node: SearchNode): Promise<readonly string[]> {
    const { charset, keys } = searchKeys(node)
    const isTold = this.#client.capabilities.has('ESEARCH') && charset === 'US-ASCII'
    return isTold ? foldersHolding(this.#client, paths, keys) : paths
  }

  async fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    await this.#open(path)
    const found = await this.#fetch(uids, request)
    if (typeof uids === 'string' || found.length >= uids.length) return found
    // What came in by another connection is not there before the server has had a chance to look.
    await this.#command('NOOP')
    const known = new Set(found.map(({ uid }) => uid))
    return [
      ...found,
      ...(await this.#fetch(
        uids.filter((uid) => !known.has(uid)),
        request,
      )),
    ]
  }

  async store(path: string, uids: readonly number[], change: FlagChange): Promise<number[]> {
    await this.#open(path)
    const { add = [], remove = [] } = change
    let { unchangedSince } = change
    const lost = new Set<number>()
    for (const [sign, flags] of [['+', add] as const, ['-', remove] as const]) {
      const open = uids.filter((uid) => !lost.has(uid))
      if (flags.length === 0 || open.length === 0) continue
      for (const uid of await this.#flag(sign, open, flags, unchangedSince)) lost.add(uid)
      // The first command has changed them itself.
      unchangedSince = undefined
    }
    return [...lost]
  }

  async move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    // Messages that this connection has not seen yet would stay behind.
    await this.#openNow(path)
    try {
      return await this.#move(path, uids, destination)
    } catch (error) {
      if (!isRefusal(error)) throw error
      // Some servers refuse them all when another program has taken one away.
      await this.#command('NOOP')
      const left = await this.#among(uids)
      if (left.length === uids.length) throw error
      const gone = without(uids, left)
      if (left.length === 0) return { gone }
      const moved = await this.move(path, left, destination)
      return { ...moved, gone: [...gone, ...moved.gone] }
    }
  }

  async #move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    if (this.#client.capabilities.has('MOVE')) {
      const moved = await this.#copy('UID MOVE', uids, destination)
      return { ...moved, gone: moved.uids ? without(uids, [...moved.uids.keys()]) : [] }
    }
    // What is not copied now must not be deleted later.
    const there = await this.#among(uids)
    if (there.length === 0) return { gone: [...uids] }
    const half = { path, uids: there, destination, next: await this.#nextUid(destination) }
    this.#legacy.halfMoved.add(half)
    try {
      const { done, ...moved } = await this.#copyAndDelete(half)
      this.#legacy.halfMoved.delete(half)
      return { ...moved, gone: without(uids, done) }
    } catch (error) {
      if (isRefusal(error)) this.#legacy.halfMoved.delete(half)
      throw error
    }
  }

  /** Nothing where it cannot be told: whatever comes next then fails with the reason. */
  async #nextUid(path: string): Promise<number | undefined> {
    const status = await this.#client.status(path, { uidNext: true }).catch(() => false as const)
    return status ? status.uidNext : undefined
  }

  async #copyAndDelete({ path, uids, destination }: HalfMove) {
    const copies = await this.#copy('UID COPY', uids, destination)
    const done = copies.uids ? [...copies.uids.keys()] : uids
    try {
      await this.#remove(path, done)
    } catch (error) {
      // Two are worse than one in the old place.
      if (isRefusal(error) && copies.uids) await this.expunge(destination, [...copies.uids.values()])
      throw error
    }
    return { ...copies, done }
  }

  /** Gives the new places, where the server tells them. */
  async #copy(command: string, uids: readonly number[], destination: string): Promise<Omit<Moved, 'gone'>> {
    const asked = new Set(uids)
    const places = new Map<number, number>()
    let uidValidity: number | undefined
    const note = async (response: ImapResponse) => {
      const [validity, from = '', to = ''] = codeValues(response, 'COPYUID') ?? []
      const [olds, news] = [from, to].map((range) => numbersWithin(range, uids.length)) as [number[], number[]]
      if (!validity || olds.length !== news.length) return
      uidValidity = Number(validity)
      for (const [index, uid] of olds.entries()) if (asked.has(uid)) places.set(uid, news[index]!)
    }
    const target = atom(encodePath(this.#client, destination))
    await note(await this.#command(command, [sequence(uids), target], { OK: note }))
    return places.size === 0 ? {} : { uidValidity, uids: places }
  }

  async expunge(path: string, uids: readonly number[]): Promise<void> {
    await this.#open(path)
    await this.#remove(path, uids)
  }

  async append(path: string, { source, flags, receivedAt }: NewMessage): Promise<Appended> {
    const answer = await this.#client.append(path, source, flags, receivedAt)
    if (!answer) throw new BridgeError('rejected')
    // A UID without its UIDVALIDITY is a guess of the library.
    const { uid, uidValidity } = answer
    return uidValidity === undefined ? {} : { uid, uidValidity: Number(uidValidity) }
  }

  async createFolder(path: string, { isSubscribed } = { isSubscribed: true }): Promise<string> {
    this.#legacy.listed.delete(path)
    if (!isSubscribed) {
      await this.#command('CREATE', [atom(encodePath(this.#client, path))])
      return path
    }
    const { path: given, created } = await this.#client.mailboxCreate(path)
    if (!created) throw new BridgeError('exists')
    return given
  }

  /** Other mail programs show only what is subscribed, and servers leave that with the old names. */
  async renameFolder(path: string, newPath: string): Promise<void> {
    await this.#leave(path)
    const folders = await this.#client.list()
    await this.#client.mailboxRename(path, newPath)
    this.#legacy.listed.clear()
    for (const { path: old, delimiter, subscribed } of folders) {
      if (!subscribed || !(old === path || (delimiter && old.startsWith(path + delimiter)))) continue
      await this.#client.mailboxSubscribe(newPath + old.slice(path.length))
      await this.#client.mailboxUnsubscribe(old)
    }
  }

  async deleteFolder(path: string): Promise<void> {
    await this.#leave(path)
    await this.#client.mailboxDelete(path)
    await this.#client.mailboxUnsubscribe(path)
  }

  async quota(): Promise<{ used: number; limit: number } | undefined> {
    const quota = await this.#client.getQuota('INBOX')
    const { usage, limit } = quota ? (quota.storage ?? {}) : {}
    return usage === undefined || limit === undefined ? undefined : { used: usage, limit }
  }

  get #prefix(): string {
    return this.#client.namespace?.prefix ?? ''
  }

  #counts(extension: 'CONDSTORE'): boolean {
    return this.#client.capabilities.has(extension) || this.#client.capabilities.has('QRESYNC')
  }

  /** The counters of a folder. Some servers leave one out of the list: its size is unknown then, not zero. */
  async #status(folder: ListResponse): Promise<FolderStatus | undefined> {
    if (!isSelectable(folder) || this.#closed.has(folder.path)) return undefined
    const status = statusOf(folder.status)
    if (status) return status
    try {
      const { exists: messages, ...selection } = await this.select(folder.path)
      const unseen = await this.#find({ flag: '\\Seen', set: false })
      return { ...selection, messages, unseen: unseen.length }
    } catch (error) {
      if (!isRefusal(error)) throw error
      this.#closed.add(folder.path)
      return undefined
    }
  }

  #enter(path: string, options?: { readOnly: boolean }): Promise<MailboxObject> {
    const { folders } = this.#client
    // Else the library would ask for the folder's attributes first, at each new folder of each connection.
    if (!folders.has(path)) folders.set(path, {})
    return this.#client.mailboxOpen(path, options)
  }

  async #open(path: string): Promise<void> {
    const { mailbox } = this.#client
    if (!mailbox || mailbox.path !== path) await this.#enter(path)
    this.#proveSame(path)
  }

  /** The same, with all that has come in until now. */
  async #openNow(path: string): Promise<void> {
    const { mailbox } = this.#client
    if (mailbox && mailbox.path === path) await this.#command('NOOP')
    else await this.#enter(path)
    this.#proveSame(path)
  }

  /** Another program may have deleted a folder and made a new one: there the same UIDs are other messages. */
  #proveSame(path: string): void {
    const { mailbox } = this.#client
    const now = mailbox ? Number(mailbox.uidValidity) : undefined
    const listed = this.#legacy.listed.get(path)
    if (now && listed && now !== listed) throw new BridgeError('missing')
  }

  /** Closing a folder deletes what any program has marked for it, unless it was opened only to be read. */
  async #leave(path: string): Promise<void> {
    const { mailbox } = this.#client
    if (!mailbox || mailbox.path !== path) return
    await this.#enter(path, { readOnly: true })
    await this.#client.mailboxClose()
  }

  async #fetch(uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const { threadId, parts, ...items } = request
    const range = typeof uids === 'string' ? uids : packMessageRange([...uids])
    const isGmail = this.#client.capabilities.has('X-GM-EXT-1')
    const query = { ...items, uid: true, bodyParts: parts, ...(isGmail && { threadId }) }
    const isAsked = among(uids)
    const rows = new Map<number, FetchedMessage>()
    const read = async () => {
      for await (const message of this.#client.fetch(range, query, { uid: true })) {
        if (!isAsked(message.uid)) continue
        const known = rows.get(message.uid)
        const row = fetchedMessage(message)
        rows.set(row.uid, known ? joined(known, row) : row)
      }
    }
    const lengths = lengthsOf(request)
    const length = lengths.reduce((sum, each) => sum + each, 0)
    const { streamer } = this.#client
    streamer.maxLiteralSize = Math.min(LARGEST_LITERAL, Math.max(0, ...lengths) + LARGEST_HEADER)
    streamer.maxResponseSize = Math.min(2 * LARGEST_LITERAL, length + 2 * LARGEST_HEADER)
    await this.#within(countRange(range) * (length + USUAL_HEADER) + ASIDE, read())
    return [...rows.values()]
  }

  /**
   * Deletes these messages alone. Without UIDPLUS a server can only delete all that are marked, so the marks of others
   * are taken off meanwhile. If it refuses, no mark stays that was not there before.
   */
  async #remove(path: string, uids: readonly number[]): Promise<void> {
    const isExact = this.#client.capabilities.has('UIDPLUS')
    // Marks that others have set meanwhile are not there before the server has had a chance to look.
    await this.#command('NOOP')
    const marked = new Set(await this.#find(DELETED))
    const others = isExact ? [] : [...marked.difference(new Set(uids))]
    const unmarked = uids.filter((uid) => !marked.has(uid))
    try {
      if (others.length > 0) {
        this.#legacy.takenMarks.set(path, others)
        await this.#flag('-', others, [DELETED.flag])
      }
      await this.#flag('+', uids, [DELETED.flag])
      if (isExact) await this.#command('UID EXPUNGE', [sequence(uids)])
      else await this.#command('EXPUNGE')
    } catch (error) {
      if (isRefusal(error) && unmarked.length > 0) await this.#flag('-', unmarked, [DELETED.flag])
      throw error
    } finally {
      // By now the messages are gone or not, whatever becomes of the marks.
      await this.returnMarks().catch(() => {})
    }
  }

  /** Settles what the connection before this one has left half done. */
  async settle(): Promise<void> {
    await this.returnMarks()
    for (const half of this.#legacy.halfMoved) {
      await this.#finishMove(half).catch(unlessLost)
      this.#legacy.halfMoved.delete(half)
    }
  }

  /** Deletes the originals if all of them were copied: or there would be two of each. */
  async #finishMove({ path, uids, destination, next }: HalfMove): Promise<void> {
    if (next === undefined) return
    const read = { size: true, headers: true }
    const nameOf = ({ size, headers }: FetchedMessage) => `${size} ${headers?.toString('latin1')}`
    await this.#openNow(path)
    const left = await this.#among(uids)
    const originals = left.length > 0 ? await this.#fetch(left, read) : []
    await this.#openNow(destination)
    const copies = new Set((await this.#fetch(`${next}:*`, read)).map(nameOf))
    if (left.length > 0 && originals.every((each) => copies.has(nameOf(each)))) await this.expunge(path, left)
  }

  /** Puts back the marks of others that were taken off; when the line breaks before, the next connection does it. */
  async returnMarks(): Promise<void> {
    for (const [path, uids] of this.#legacy.takenMarks) {
      const mark = async () => {
        await this.#open(path)
        await this.#flag('+', uids, [DELETED.flag])
      }
      await mark().catch(unlessLost)
      this.#legacy.takenMarks.delete(path)
    }
  }

  /** Gives the messages that the server left alone because they have changed. */
  async #flag(sign: '+' | '-', uids: readonly number[], flags: string[], unchangedSince?: string): Promise<number[]> {
    const condition = unchangedSince === undefined ? [] : [[atom('UNCHANGEDSINCE'), atom(unchangedSince)]]
    const answer = await this.#command('UID STORE', [
      sequence(uids),
      ...condition,
      atom(`${sign}FLAGS.SILENT`),
      flags.map(atom),
    ])
    const [changed = ''] = codeValues(answer, 'MODIFIED') ?? []
    return numbersWithin(changed, uids.length)
  }

  #find(node: SearchNode): Promise<number[]> {
    const { charset, keys } = searchKeys(node)
    // Where names are in UTF-8, searches are too, and may not say so.
    const isNamed = charset === 'UTF-8' && !this.#client.enabled.has('UTF8=ACCEPT')
    return this.#numbers('SEARCH', isNamed ? [atom('CHARSET'), atom(charset), ...keys] : keys)
  }

  /** Those of the messages that this connection knows. */
  #among(uids: readonly number[]): Promise<number[]> {
    return this.#find({ uid: packMessageRange([...uids]) })
  }

  /** In their order. Of a great folder, the numbers take long to send and to read; where a server can, it sends ranges. */
  async #numbers(command: 'SEARCH' | 'SORT', attributes: ImapAttribute[]): Promise<number[]> {
    const found: number[][] = []
    let left = MOST_FOUND
    const untagged = {
      [command]: async ({ numbers, attributes = [] }: ImapResponse) => {
        left -= (numbers ?? attributes).length
        if (left < 0) return
        found.push(numbers ?? attributes.map((attribute) => Number(attribute?.value)).filter(Number.isSafeInteger))
      },
      ESEARCH: async ({ attributes = [] }: ImapResponse) => {
        const all = attributes.findIndex((attribute) => attribute?.value === 'ALL')
        const range = all < 0 ? '' : String(attributes[all + 1]?.value)
        // Some bytes can name more messages than fit into the memory.
        left -= countRange(range)
        if (left >= 0) found.push(expandRange(range))
      },
    }
    const sendsRanges = this.#client.capabilities.has(`E${command}`)
    const wanted = sendsRanges ? [atom('RETURN'), [atom('ALL')]] : []
    await this.#within(LONGEST_NUMBERS, this.#command(`UID ${command}`, [...wanted, ...attributes], untagged))
    if (left < 0) throw new BridgeError('limit')
    return found.length === 1 ? found[0]! : found.flat()
  }

  /** Some bytes of an answer can take up many times as much here, so a server that goes on and on is left. */
  async #within<T>(most: number, answer: Promise<T>): Promise<T> {
    const client = this.#client
    const before = client.stats().received
    const watch = setInterval(() => {
      if (client.stats().received - before > most) client.close()
    }, 100)
    try {
      return await answer
    } finally {
      clearInterval(watch)
    }
  }

  async #command(command: string, attributes: ImapAttribute[] = [], untagged: Untagged = {}): Promise<ImapResponse> {
    const { response, next } = await this.#client.exec(command, attributes, { untagged })
    next()
    // The library takes one refusal for success, as is right for what is only read: that messages are gone.
    if (/COPY|MOVE/.test(command) && response.command?.toUpperCase() === 'NO')
      throw Object.assign(new Error('Refused'), { response, responseStatus: 'NO' })
    return response
  }
}

/** Whether the server has understood a command and said no; anything else leaves its outcome open. */
export function isRefusal(error: unknown): boolean {
  const { responseStatus } = error as { responseStatus?: string }
  return responseStatus === 'NO' || responseStatus === 'BAD'
}

/** Passes over what cannot be done; what a lost line has prevented is for the next one. */
function unlessLost(error: unknown): void {
  if (!isRefusal(error) && !(error instanceof BridgeError)) throw error
}

function folderEntry(folder: ListResponse): FolderEntry {
  const { path, name, delimiter, parentPath, flags, specialUse, specialUseSource, subscribed } = folder
  return {
    path,
    name,
    delimiter: delimiter || '',
    parentPath,
    flags,
    ...(specialUseSource === 'extension' && { specialUse }),
    subscribed: subscribed === true,
  }
}

function statusOf(status: StatusObject | undefined): FolderStatus | undefined {
  const { messages, unseen, uidNext, uidValidity, highestModseq } = status ?? {}
  if (messages === undefined || unseen === undefined) return undefined
  return {
    messages,
    unseen,
    uidNext,
    uidValidity: uidValidity === undefined ? undefined : Number(uidValidity),
    highestModseq: highestModseq?.toString(),
  }
}

/** The most bytes of each piece that is read of a message. */
function lengthsOf({ source = false, parts = [] }: FetchRequest): number[] {
  const pieces: Piece[] = typeof source === 'object' ? [...parts, source] : source ? [...parts, {}] : parts
  return pieces.map(({ maxLength = LARGEST_LITERAL }) => maxLength)
}

/** Servers also tell of others whose flags have changed meanwhile. */
function among(uids: Uids): (uid: number) => boolean {
  if (typeof uids !== 'string') {
    const asked = new Set(uids)
    return (uid) => asked.has(uid)
  }
  const [first, last] = uids.split(':')
  return (uid) => uid >= Number(first) && (last === '*' || uid <= Number(last))
}

function fetchedMessage(message: FetchMessageObject): FetchedMessage {
  const { uid, modseq, flags, internalDate, size, headers, bodyStructure, source, threadId, bodyParts } = message
  return {
    uid,
    modseq: modseq?.toString(),
    flags,
    internalDate: internalDate === undefined ? undefined : new Date(internalDate),
    size,
    headers,
    bodyStructure,
    source,
    threadId,
    parts: bodyParts,
  }
}

/** What a server tells of one message in several answers: its changed flags in one, and what was asked for in another. */
function joined(known: FetchedMessage, more: FetchedMessage): FetchedMessage {
  const told = Object.entries(more).filter(([, value]) => value !== undefined)
  return { ...known, ...Object.fromEntries(told) }
}

function atom(value: string): ImapAttribute {
  return { type: 'ATOM', value }
}

function sequence(uids: readonly number[]): ImapAttribute {
  return { type: 'SEQUENCE', value: packMessageRange([...uids]) }
}

/** What a response says in brackets: a code and its values. */
function codeValues(response: ImapResponse, code: string): string[] | undefined {
  if (getStatusCode(response) !== code) return undefined
  return response.attributes?.[0]?.section?.slice(1).map((value) => String(value?.value))
}

/** The numbers of a range; none when it names more than there can be, as some bytes can fill the memory. */
function numbersWithin(range: string, most: number): number[] {
  return countRange(range) <= most ? expandRange(range) : []
}

function without(uids: readonly number[], others: readonly number[]): number[] {
  const left = new Set(others)
  return uids.filter((uid) => !left.has(uid))
}
