import type { FetchMessageObject, ImapAttribute, ImapFlow, ImapResponse, ListResponse } from 'imapflow'
import fetchMessages from 'imapflow/lib/commands/fetch.js'
import { countRange, encodePath, packMessageRange } from 'imapflow/lib/tools.js'
import { ownRound } from '../../lib/turns.ts'
import { BridgeError } from '../bridge-error.ts'
import { Allowance } from './allowance.ts'
import { isClaim } from './claims.ts'
import { isRefusal } from './classify.ts'
import { expandRange, inAscendingOrder } from './expand-range.ts'
import { Flights } from './flights.ts'
import { isSelectable, listWithCounters } from './folder-counters.ts'
import { type Group, noteRefusal, readHeldBack } from './held-back.ts'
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
import type { Manners } from './manners.ts'
import { type Found, foundBy, type Range, withOlder } from './message-limit.ts'
import { type Executor, OpenFolder } from './open-folder.ts'
import { fetchedMessage, folderEntry, joined, selection, statusOf, uidOf } from './records.ts'
import { type SearchNode, searchKeys, withoutUids } from './search-node.ts'
import { LARGEST_LITERAL } from './sign-in.ts'
import { codeValues } from './wire.ts'

/** Bytes of an honest answer: the folders of a mailbox, and the numbers of its messages. */
const LONGEST_LIST = 4_194_304
const LONGEST_NUMBERS = 8_000_000
/** So many messages that others come in between before they are dealt with. */
const MANY_NUMBERS = 50_000
/** Bytes beside what was asked for: the headers of a message, and what the server tells of others. */
const LARGEST_HEADER = 8_388_608
const ASIDE = 4 * LARGEST_HEADER
const USUAL_HEADER = 65_536
const DELETED = { flag: '\\Deleted', set: true }
/** Header fields that every server's index of a message has. */
const INDEXED = ['date', 'subject', 'from', 'sender', 'reply-to', 'to', 'cc', 'bcc', 'in-reply-to', 'message-id']

export type Work<T> = (session: ImapSession) => Promise<T>

interface Library extends Executor {
  streamer: { maxLiteralSize: number; maxResponseSize: number }
  skipLsub?: boolean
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
}

/**
 * One signed-in IMAP connection. Its methods are called one after the other, each of them whole; only `search`, `sort`
 * and `fetch` may be called many at once.
 */
export class ImapSession {
  readonly #client: ImapFlow & Library
  readonly #flights: Flights
  readonly #folder: OpenFolder
  readonly #allowance: Allowance
  readonly #legacy: Legacy
  /** Folders that are listed but cannot be opened. */
  readonly #closed = new Set<string>()
  readonly #manners: Manners

  constructor(client: ImapFlow, legacy: Legacy, manners: Manners) {
    this.#client = client as ImapFlow & Library
    this.#flights = new Flights(this.#client, manners)
    this.#folder = new OpenFolder(this.#client, this.#flights, manners)
    this.#allowance = new Allowance(this.#client)
    this.#legacy = legacy
    this.#manners = manners
  }

  /** Bytes. */
  get received(): number {
    return this.#client.stats().received
  }

  /** The most commands that were on their way at once since somebody last asked. */
  takeMostAtOnce(): number {
    const { most } = this.#flights
    this.#flights.most = 1
    return most
  }

  async list(): Promise<FolderList> {
    const highestModseq = this.#counts('CONDSTORE')
    const counters = { messages: true, unseen: true, uidNext: true, uidValidity: true, highestModseq }
    const read = () =>
      this.#allowance.within({ aside: LONGEST_LIST, isStrict: true }, () =>
        listWithCounters(this.#client, this.#flights, counters),
      )
    const folders: FolderEntry[] = []
    for (const folder of await this.#folder.askOfAll(read))
      folders.push({ ...folderEntry(folder), status: await this.#status(folder) })
    this.#manners.listed.clear()
    for (const { path, status } of folders) if (status?.uidValidity) this.#manners.listed.set(path, status.uidValidity)
    return { folders, prefix: this.#prefix }
  }

  /** Opens the folder anew, so that all it tells is of this moment. */
  async select(path: string): Promise<FolderSelection> {
    return selection(await this.#folder.enter(path))
  }

  get isInLargeFolder(): boolean {
    return this.#folder.isLarge
  }

  /** Reads several things in one go, each of them with one method. */
  async readTogether(works: readonly Work<unknown>[]): Promise<PromiseSettledResult<unknown>[]> {
    const outcomes = await this.#folder.readTogether(works.map((work) => () => work(this)))
    // What was left open is asked again, alone.
    for (const [index, work] of works.entries())
      if (!outcomes[index]) [outcomes[index]] = await Promise.allSettled([work(this)])
    return outcomes as PromiseSettledResult<unknown>[]
  }

  async search(path: string, node: SearchNode): Promise<number[]> {
    const found = await this.#findNow(path, () => this.#look(node)).catch(async (error) => {
      const all = isRefusal(error) ? withoutUids(node) : undefined
      if (!all) throw error
      return { uids: (await this.search(path, all.node)).filter(all.isMeant) }
    })
    const among = ({ first, last }: Range) => this.#look({ and: [node, { uid: `${first}:${last}` }] })
    const older = (ranges: Range[]) => this.#folder.askNow(path, () => Promise.all(ranges.map(among)))
    return inAscendingOrder(await withOlder(found, older))
  }

  async sort(path: string, node: SearchNode): Promise<number[]> {
    const { charset, keys } = searchKeys(node)
    // Where names are in UTF-8, Courier takes no other.
    const named = this.#client.enabled.has('UTF8=ACCEPT') ? 'UTF-8' : charset
    // Asked for the reverse order, servers still list mail of the same second with the oldest first.
    const sort = () => this.#numbers('SORT', [[atom('ARRIVAL')], atom(named), ...keys])
    return (await this.#findNow(path, sort)).uids.reverse()
  }

  async fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = ({ uids, request }: Group) => this.#read(path, uids, request)
    return read({ uids, request }).catch((error) => readHeldBack({ uids, request }, error, read))
  }

  async #read(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = (uids: Uids) => () => this.#fetch(path, uids, request)
    // Of two questions about one folder, servers may answer both at once.
    const isOpen = this.#folder.isOpen(path) && this.#allowance.isIdle
    if (typeof uids === 'string' || !isOpen) return this.#folder.askNow(path, read(uids))
    const found = await this.#folder.askHere(read(uids))
    if (found.length >= uids.length) return found
    // What came in by another connection is not there before the server has had a chance to look.
    const known = new Set(found.map(({ uid }) => uid))
    return [...found, ...(await this.#folder.askNow(path, read(uids.filter((uid) => !known.has(uid)))))]
  }

  async store(path: string, uids: readonly number[], change: FlagChange): Promise<number[]> {
    await this.#folder.open(path)
    const { add = [], remove = [], isFirst } = change
    let { unchangedSince } = change
    const lost = new Set<number>()
    for (const [sign, flags] of [['+', add] as const, ['-', remove] as const]) {
      const open = uids.filter((uid) => !lost.has(uid))
      if (flags.length === 0 || open.length === 0) continue
      const left = await this.#flag(sign, open, flags, { unchangedSince, isFirst: isFirst && sign === '+' })
      for (const uid of left) lost.add(uid)
      // The first command has changed them itself.
      unchangedSince = undefined
    }
    return [...lost]
  }

  async move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    try {
      return await this.#move(path, uids, destination)
    } catch (error) {
      if (!isRefusal(error)) throw error
      // Some servers refuse them all when another program has taken one away.
      const left = await this.#among(path, uids)
      if (left.length === uids.length) throw error
      const gone = without(uids, left)
      if (left.length === 0) return { gone }
      const moved = await this.move(path, left, destination)
      return { ...moved, gone: [...gone, ...moved.gone] }
    }
  }

  async #move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    if (this.#client.capabilities.has('MOVE')) {
      // Messages that this connection has not seen yet would stay behind, and some servers double those that have gone.
      await this.#folder.openNow(path)
      const moved = await this.#copy('UID MOVE', uids, destination)
      return { ...moved, gone: moved.uids ? without(uids, [...moved.uids.keys()]) : [] }
    }
    // What is not copied now must not be deleted later.
    const [next, there] = await this.#folder.inOneGo(
      () => this.#nextUid(destination),
      () => this.#among(path, uids),
    )
    if (there.length === 0) return { gone: [...uids] }
    const half = { path, uids: there, destination, next }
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
    const [copies, marked] = await this.#folder.inOneGo(
      () => this.#copy('UID COPY', uids, destination),
      () => this.#marked(path),
    )
    const done = copies.uids ? [...copies.uids.keys()] : uids
    try {
      await this.#remove(path, done, marked)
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
    await note(await this.#folder.command(command, [sequence(uids), target], { OK: note }))
    return places.size === 0 ? {} : { uidValidity, uids: places }
  }

  async expunge(path: string, uids: readonly number[]): Promise<void> {
    await this.#remove(path, uids, await this.#marked(path))
  }

  async append(path: string, { source, flags, receivedAt }: NewMessage): Promise<Appended> {
    const answer = await this.#client.append(path, source, flags, receivedAt)
    if (!answer) throw new BridgeError('rejected')
    // A UID without its UIDVALIDITY is a guess of the library.
    const { uid, uidValidity } = answer
    return uidValidity === undefined ? {} : { uid, uidValidity: Number(uidValidity) }
  }

  async createFolder(path: string): Promise<string> {
    this.#manners.listed.delete(path)
    const { path: given, created } = await this.#client.mailboxCreate(path)
    if (!created) throw new BridgeError('exists')
    return given
  }

  async claim(name: string, path: string, uids: readonly number[]): Promise<FetchedMessage[]> {
    this.#manners.listed.delete(name)
    const look = () => this.#folder.askNow(path, () => this.#fetch(path, uids, { flags: true }))
    const [, found] = await this.#folder.inOneGo(
      () => this.#folder.command('CREATE', [atom(encodePath(this.#client, name))]),
      // Messages that cannot be read have been taken away.
      () => look().catch(unlessLost),
    )
    return found ?? []
  }

  /** Other mail programs show only what is subscribed, and servers leave that with the old names. */
  async renameFolder(path: string, newPath: string): Promise<void> {
    await this.#folder.leave(path)
    this.#client.skipLsub = false
    const folders = await this.#client.list()
    await this.#client.mailboxRename(path, newPath)
    this.#manners.listed.clear()
    for (const { path: old, delimiter, subscribed } of folders) {
      if (!subscribed || !(old === path || (delimiter && old.startsWith(path + delimiter)))) continue
      await this.#client.mailboxSubscribe(newPath + old.slice(path.length))
      await this.#client.mailboxUnsubscribe(old)
    }
  }

  async deleteFolder(path: string): Promise<void> {
    await this.#folder.leave(path)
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
    // A claim is given up while the folders are listed.
    if (status || isClaim(folder)) return status
    try {
      const unseen = await this.#findNow(folder.path, () => this.#find({ flag: '\\Seen', set: false }))
      const { exists: messages, ...counters } = await this.select(folder.path)
      return { ...counters, messages, unseen: unseen.length }
    } catch (error) {
      if (!isRefusal(error)) throw error
      this.#closed.add(folder.path)
      return undefined
    }
  }

  async #fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const { threadId, parts, ...items } = request
    const range = typeof uids === 'string' ? uids : packMessageRange([...uids])
    const { capabilities } = this.#client
    const query = {
      ...items,
      uid: true,
      bodyParts: parts,
      ...(capabilities.has('X-GM-EXT-1') && { threadId }),
      // Yahoo takes single fields from its index, and seems not to have the others.
      ...(capabilities.has('XYMHIGHESTMODSEQ') && !isIndexed(items.headers) && { headers: true }),
    }
    const isAsked = among(uids)
    const rows = new Map<number, FetchedMessage>()
    const note = (message: FetchMessageObject, next: () => void) => {
      if (isAsked(message.uid)) {
        const known = rows.get(message.uid)
        const row = fetchedMessage(message)
        rows.set(row.uid, known ? joined(known, row) : row)
      }
      next()
    }
    const lengths = lengthsOf(request)
    const length = lengths.reduce((sum, each) => sum + each, 0)
    const expected = {
      bytes: countRange(range) * (length + USUAL_HEADER),
      aside: ASIDE,
      literal: Math.min(LARGEST_LITERAL, Math.max(0, ...lengths) + LARGEST_HEADER),
      response: Math.min(2 * LARGEST_LITERAL, length + 2 * LARGEST_HEADER),
    }
    const reading = this.#allowance.within(expected, () =>
      fetchMessages(this.#folder.clientIn(path), range, query, { uid: true, onUntaggedFetch: note }),
    )
    await reading.catch((error: unknown) => {
      noteRefusal(error, rows.values())
      throw error
    })
    return [...rows.values()]
  }

  /** The messages that are marked as deleted by now. */
  async #marked(path: string): Promise<Set<number>> {
    return new Set(await this.#findNow(path, () => this.#find(DELETED)))
  }

  /**
   * Deletes these messages alone. Without UIDPLUS a server can only delete all that are marked, so the marks of others
   * are taken off meanwhile. If it refuses, no mark stays that was not there before.
   */
  async #remove(path: string, uids: readonly number[], marked: ReadonlySet<number>): Promise<void> {
    const isExact = this.#client.capabilities.has('UIDPLUS')
    const others = isExact ? [] : without([...marked], uids)
    const unmarked = uids.filter((uid) => !marked.has(uid))
    try {
      if (others.length > 0) {
        this.#legacy.takenMarks.set(path, others)
        await this.#flag('-', others, [DELETED.flag])
      }
      // Sent in one go with the marks, it deletes nothing at some servers.
      await this.#flag('+', uids, [DELETED.flag])
      if (isExact) await this.#folder.command('UID EXPUNGE', [sequence(uids)])
      else await this.#folder.command('EXPUNGE')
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
    await this.#folder.openNow(path)
    const left = await this.#among(path, uids)
    const originals = left.length > 0 ? await this.#fetch(path, left, read) : []
    await this.#folder.openNow(destination)
    const copies = new Set((await this.#fetch(destination, `${next}:*`, read)).map(nameOf))
    if (left.length > 0 && originals.every((each) => copies.has(nameOf(each)))) await this.expunge(path, left)
  }

  /** Puts back the marks of others that were taken off; when the line breaks before, the next connection does it. */
  async returnMarks(): Promise<void> {
    for (const [path, uids] of this.#legacy.takenMarks) {
      const mark = async () => {
        await this.#folder.open(path)
        await this.#flag('+', uids, [DELETED.flag])
      }
      await mark().catch(unlessLost)
      this.#legacy.takenMarks.delete(path)
    }
  }

  /** Gives the messages that the server left alone because they have changed. */
  async #flag(
    sign: '+' | '-',
    uids: readonly number[],
    flags: string[],
    { unchangedSince, isFirst = false }: Pick<FlagChange, 'unchangedSince' | 'isFirst'> = {},
  ): Promise<number[]> {
    const condition = unchangedSince === undefined ? [] : [[atom('UNCHANGEDSINCE'), atom(unchangedSince)]]
    const name = atom(`${sign}FLAGS${isFirst ? '' : '.SILENT'}`)
    const told = new Set<number>()
    const note = async ({ attributes }: ImapResponse) => void told.add(uidOf(attributes?.[1]))
    const store = () =>
      this.#folder.command(
        'UID STORE',
        [sequence(uids), ...condition, name, flags.map(atom)],
        isFirst ? { FETCH: note } : {},
      )
    // Some servers refuse it when somebody else changes the message in the same moment.
    const answer = await store().catch((error: unknown) => (isRefusal(error) ? store() : Promise.reject(error)))
    const [changed = ''] = codeValues(answer, 'MODIFIED') ?? []
    const left = numbersWithin(changed, uids.length)
    return isFirst ? uids.filter((uid) => left.includes(uid) || !told.has(uid)) : left
  }

  /** Looks for messages, and once more in the old way where the server has only counted them. */
  async #findNow<T>(path: string, question: () => Promise<T>): Promise<T> {
    const { namesFound } = this.#manners
    const found = await this.#folder.askNow(path, question)
    return this.#manners.namesFound === namesFound ? found : this.#folder.askNow(path, question)
  }

  async #find(node: SearchNode): Promise<number[]> {
    return (await this.#look(node)).uids
  }

  #look(node: SearchNode): Promise<Found> {
    const { charset, keys } = searchKeys(node)
    // Where names are in UTF-8, searches are too, and may not say so.
    const isNamed = charset === 'UTF-8' && !this.#client.enabled.has('UTF8=ACCEPT')
    return this.#numbers('SEARCH', isNamed ? [atom('CHARSET'), atom(charset), ...keys] : keys)
  }

  /** Those of the messages that are there. */
  #among(path: string, uids: readonly number[]): Promise<number[]> {
    return this.search(path, { uid: packMessageRange([...uids]) })
  }

  /** In their order. Of a great folder, the numbers take long to send and to read; where a server can, it sends ranges. */
  async #numbers(command: 'SEARCH' | 'SORT', attributes: ImapAttribute[]): Promise<Found> {
    const found: number[][] = []
    const allowance = this.#allowance
    const note = async ({ numbers, attributes = [] }: ImapResponse) => {
      if (!allowance.allows((numbers ?? attributes).length)) return
      found.push(numbers ?? attributes.map((attribute) => Number(attribute?.value)).filter(Number.isSafeInteger))
    }
    const untagged = {
      // Long answers to SORT come as if they were found by SEARCH.
      ...{ SEARCH: note, SORT: note },
      ESEARCH: async ({ attributes = [] }: ImapResponse) => {
        const told = (name: string) => {
          const place = attributes.findIndex((attribute) => attribute?.value === name)
          return place < 0 ? '' : String(attributes[place + 1]?.value)
        }
        const range = told('ALL')
        if (!range && Number(told('COUNT')) > 0) this.#manners.namesFound = false
        // Some bytes can name more messages than fit into the memory.
        const count = countRange(range)
        if (!allowance.allows(count)) return
        if (count > MANY_NUMBERS) await ownRound()
        found.push(expandRange(range))
      },
    }
    const sendsRanges = this.#client.capabilities.has(`E${command}`) && this.#manners.namesFound
    const wanted = sendsRanges ? [atom('RETURN'), [atom('ALL')]] : []
    const response = await allowance.within({ aside: LONGEST_NUMBERS }, () =>
      this.#folder.command(`UID ${command}`, [...wanted, ...attributes], untagged),
    )
    if (allowance.isExceeded) throw new BridgeError('limit')
    // What is made of so many takes a while, too.
    if (found.reduce((sum, { length }) => sum + length, 0) > MANY_NUMBERS) await ownRound()
    return foundBy(this.#client, found.length === 1 ? found[0]! : found.flat(), response)
  }
}

/** Passes over what cannot be done; what a lost line has prevented is for the next one. */
function unlessLost(error: unknown): void {
  if (!isRefusal(error) && !(error instanceof BridgeError)) throw error
}

function isIndexed(headers: FetchRequest['headers']): boolean {
  return !Array.isArray(headers) || headers.every((name) => INDEXED.includes(name.toLowerCase()))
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

function atom(value: string): ImapAttribute {
  return { type: 'ATOM', value }
}

function sequence(uids: readonly number[]): ImapAttribute {
  return { type: 'SEQUENCE', value: packMessageRange([...uids]) }
}

/** The numbers of a range; none when it names more than there can be, as some bytes can fill the memory. */
function numbersWithin(range: string, most: number): number[] {
  return countRange(range) <= most ? expandRange(range) : []
}

function without(uids: readonly number[], others: readonly number[]): number[] {
  const left = new Set(others)
  return uids.filter((uid) => !left.has(uid))
}
