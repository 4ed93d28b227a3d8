import { isDeepStrictEqual } from 'node:util'
import type { FetchMessageObject, ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import fetchMessages from 'imapflow/lib/commands/fetch.js'
import { countRange, encodePath, packMessageRange } from 'imapflow/lib/tools.js'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { BridgeError } from '../bridge-error.ts'
import { isRefusal } from './classify.ts'
import { expandRange, sortAscending } from './expand-range.ts'
import { responseCodeValues } from './imapflow-internals.ts'
import {
  mergeRows,
  toFetchedMessage,
  toFolderEntry,
  toFolderSelection,
  toFolderStatus,
  uidIn,
} from './imapflow-records.ts'
import { type ListedFolder, listWithStatus } from './list-with-status.ts'
import { isLockFolder } from './lock-folders.ts'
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
import { type SearchResult, searchOlder, toSearchResult, type UidRange } from './message-limit.ts'
import { Pipeline } from './pipeline.ts'
import { ResponseLimit } from './response-limit.ts'
import { type Group, recordRefusal, retryInSmallerGroups } from './retry-in-smaller-groups.ts'
import { type SearchNode, searchKeys, withoutTildes, withoutUids } from './search-node.ts'
import { type ImapFlowExecutor, SelectedFolder } from './selected-folder.ts'
import type { ServerQuirks } from './server-quirks.ts'
import { MAX_LITERAL_SIZE } from './sign-in.ts'
import type { PendingMove, Unfinished } from './unfinished.ts'

/** Honest responses are smaller: all folders of a mailbox, and the UIDs of all messages in a folder. */
const MAX_LIST_BYTES = 4_194_304
const MAX_UIDS_BYTES = 8_000_000
/** Processing more UIDs than this takes long enough to let other requests in between. */
const MANY_UIDS = 50_000
/** What a server may send in addition to the requested data: the header of a message, and changed flags of others. */
const MAX_HEADER_BYTES = 8_388_608
const EXTRA_BYTES = 4 * MAX_HEADER_BYTES
const TYPICAL_HEADER_BYTES = 65_536
const DELETED = { flag: '\\Deleted', set: true }
/** Yahoo's index of a message has these header fields. */
const INDEXED_FIELDS = ['date', 'subject', 'from', 'sender', 'reply-to', 'to', 'cc', 'bcc', 'in-reply-to', 'message-id']

export type Task<T> = (session: ImapSession) => Promise<T>

interface ImapFlowClient extends ImapFlowExecutor {
  streamer: { maxLiteralSize: number; maxResponseSize: number }
  skipLsub?: boolean
}

/**
 * A signed-in IMAP connection. Its methods have to be called one after the other, except `search`, `sort` and `fetch`,
 * which can run at the same time.
 */
export class ImapSession {
  readonly #client: ImapFlow & ImapFlowClient
  readonly #pipeline: Pipeline
  readonly #folder: SelectedFolder
  readonly #responseLimit: ResponseLimit
  readonly #unfinished: Unfinished
  /** Folders that are listed although they can't be opened. */
  readonly #unselectable = new Set<string>()
  readonly #quirks: ServerQuirks

  constructor(client: ImapFlow, unfinished: Unfinished, quirks: ServerQuirks) {
    const { namespace, namespaces } = client
    // ImapFlow would add the prefix of the user's own folders, such as "INBOX.", to the paths of shared ones.
    if (namespace && (namespaces?.other || namespaces?.shared)) client.namespace = { ...namespace, prefix: '' }
    this.#client = client as ImapFlow & ImapFlowClient
    this.#pipeline = new Pipeline(this.#client, quirks)
    this.#folder = new SelectedFolder(this.#client, this.#pipeline, quirks)
    this.#responseLimit = new ResponseLimit(this.#client)
    this.#unfinished = unfinished
    this.#quirks = quirks
  }

  /** The number of bytes received. */
  get received(): number {
    return this.#client.stats().received
  }

  /** Returns the largest number of commands in flight since the last call. */
  takeMaxInFlight(): number {
    const { maxInFlight } = this.#pipeline
    this.#pipeline.maxInFlight = 1
    return maxInFlight
  }

  async list(): Promise<FolderList> {
    const highestModseq = this.#supports('CONDSTORE')
    const query = { messages: true, unseen: true, uidNext: true, uidValidity: true, highestModseq }
    const read = () =>
      this.#responseLimit.enforce({ extraBytes: MAX_LIST_BYTES, isStrict: true }, () =>
        listWithStatus(this.#client, this.#pipeline, query, this.#quirks.readRights),
      )
    const folders: FolderEntry[] = []
    for (const folder of await this.#folder.readAllFolders(read))
      folders.push({
        ...toFolderEntry(folder),
        owner: this.#ownerOf(folder.path),
        status: await this.#status(folder),
      })
    this.#quirks.uidValidities.clear()
    for (const { path, status } of folders)
      if (status?.uidValidity) this.#quirks.uidValidities.set(path, status.uidValidity)
    return { folders, prefix: this.#prefix }
  }

  /** Selects the folder again, so that all values are current. */
  async select(path: string): Promise<FolderSelection> {
    return toFolderSelection(await this.#folder.select(path))
  }

  get isInLargeFolder(): boolean {
    return this.#folder.isLarge
  }

  /** Runs several tasks at the same time. Each of them may call one method. */
  async readTogether(tasks: readonly Task<unknown>[]): Promise<PromiseSettledResult<unknown>[]> {
    const outcomes = await this.#folder.readTogether(tasks.map((task) => () => task(this)))
    // Repeat one by one what the server has not answered.
    for (const [index, task] of tasks.entries())
      if (!outcomes[index]) [outcomes[index]] = await Promise.allSettled([task(this)])
    return outcomes as PromiseSettledResult<unknown>[]
  }

  search(path: string, node: SearchNode): Promise<number[]> {
    return this.#retryWithoutTildes(node, (accepted) => this.#searchAll(path, accepted))
  }

  async #searchAll(path: string, node: SearchNode): Promise<number[]> {
    const newest = await this.#searchFresh(path, () => this.#search(node)).catch(async (error) => {
      const simpler = isRefusal(error) ? withoutUids(node) : undefined
      if (!simpler) throw error
      return { uids: (await this.search(path, simpler.node)).filter(simpler.matches) }
    })
    const searchRange = ({ first, last }: UidRange) => this.#search({ and: [node, { uid: `${first}:${last}` }] })
    const searchRanges = (ranges: UidRange[]) =>
      this.#folder.readFresh(path, () => Promise.all(ranges.map(searchRange)))
    return sortAscending(await searchOlder(newest, searchRanges))
  }

  sort(path: string, node: SearchNode): Promise<number[]> {
    return this.#retryWithoutTildes(node, (accepted) => this.#sortAll(path, accepted))
  }

  async #retryWithoutTildes<T>(node: SearchNode, search: (node: SearchNode) => Promise<T>): Promise<T> {
    try {
      return await search(node)
    } catch (error) {
      const accepted = withoutTildes(node)
      if (!isRefusal(error) || isDeepStrictEqual(accepted, node)) throw error
      return search(accepted)
    }
  }

  async #sortAll(path: string, node: SearchNode): Promise<number[]> {
    const { charset, keys } = searchKeys(node)
    // Once UTF-8 folder names are enabled, Courier accepts no other charset.
    const supportedCharset = this.#client.enabled.has('UTF8=ACCEPT') ? 'UTF-8' : charset
    // Messages of the same second come with the oldest first, even if REVERSE is requested.
    const sort = () => this.#readUids('SORT', [[atom('ARRIVAL')], atom(supportedCharset), ...keys])
    return (await this.#searchFresh(path, sort)).uids.reverse()
  }

  async fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = ({ uids, request }: Group) => this.#read(path, uids, request)
    return read({ uids, request }).catch((error) => retryInSmallerGroups({ uids, request }, error, read))
  }

  async #read(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = (uids: Uids) => () => this.#fetch(path, uids, request)
    // A server may answer two reads in the same folder in either order.
    const isOpen = this.#folder.isSelected(path) && this.#responseLimit.isIdle
    if (typeof uids === 'string' || !isOpen) return this.#folder.readFresh(path, read(uids))
    const rows = await this.#folder.readSelected(read(uids))
    if (rows.length >= uids.length) return rows
    // The server doesn't return messages that another connection has added until it has looked for them.
    const foundUids = new Set(rows.map(({ uid }) => uid))
    return [...rows, ...(await this.#folder.readFresh(path, read(uids.filter((uid) => !foundUids.has(uid)))))]
  }

  async store(path: string, uids: readonly number[], change: FlagChange): Promise<number[]> {
    await this.#folder.ensureSelected(path)
    const { add = [], remove = [], isFirst } = change
    let { unchangedSince } = change
    const skipped = new Set<number>()
    for (const [sign, flags] of [['+', add] as const, ['-', remove] as const]) {
      const remaining = uids.filter((uid) => !skipped.has(uid))
      if (flags.length === 0 || remaining.length === 0) continue
      const changed = await this.#changeFlags(sign, remaining, flags, {
        unchangedSince,
        isFirst: isFirst && sign === '+',
      })
      for (const uid of changed) skipped.add(uid)
      // The first command has changed them itself.
      unchangedSince = undefined
    }
    return [...skipped]
  }

  async move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    try {
      return await this.#move(path, uids, destination)
    } catch (error) {
      if (!isRefusal(error)) throw error
      // Some servers move nothing when another program has removed one of the messages.
      const existing = await this.#existingUids(path, uids)
      if (existing.length === uids.length) throw error
      const gone = without(uids, existing)
      if (existing.length === 0) return { gone }
      const moved = await this.move(path, existing, destination)
      return { ...moved, gone: [...gone, ...moved.gone] }
    }
  }

  async #move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    if (this.#client.capabilities.has('MOVE')) {
      // The server would leave out messages that this connection has not seen yet, and some would duplicate those that
      // are gone.
      await this.#folder.selectFresh(path)
      const moved = await this.#copy('UID MOVE', uids, destination)
      return { ...moved, gone: moved.uids ? without(uids, [...moved.uids.keys()]) : [] }
    }
    // Only messages that are copied now may be deleted afterwards.
    const [firstCopyUid, existing] = await this.#folder.runPipelined(
      () => this.#readUidNext(destination),
      () => this.#existingUids(path, uids),
    )
    if (existing.length === 0) return { gone: [...uids] }
    const pendingMove = { path, uids: existing, destination, firstCopyUid }
    this.#unfinished.pendingMoves.add(pendingMove)
    try {
      const { done, ...moved } = await this.#copyAndDelete(pendingMove)
      this.#unfinished.pendingMoves.delete(pendingMove)
      return { ...moved, gone: without(uids, done) }
    } catch (error) {
      if (isRefusal(error)) this.#unfinished.pendingMoves.delete(pendingMove)
      throw error
    }
  }

  /** Returns undefined on failure. The next command then fails with the reason. */
  async #readUidNext(path: string): Promise<number | undefined> {
    const status = await this.#client.status(path, { uidNext: true }).catch(() => false as const)
    return status ? status.uidNext : undefined
  }

  async #copyAndDelete({ path, uids, destination }: PendingMove) {
    const [copied, deletedBefore] = await this.#folder.runPipelined(
      () => this.#copy('UID COPY', uids, destination),
      () => this.#readDeletedUids(path),
    )
    const done = copied.uids ? [...copied.uids.keys()] : uids
    try {
      await this.#deleteExactly(path, done, deletedBefore)
    } catch (error) {
      // Delete the copies, so that there aren't two of each message.
      if (isRefusal(error) && copied.uids) await this.expunge(destination, [...copied.uids.values()])
      throw error
    }
    return { ...copied, done }
  }

  /** Copies or moves messages, and returns their new UIDs if the server reports them. */
  async #copy(command: string, uids: readonly number[], destination: string): Promise<Omit<Moved, 'gone'>> {
    const requested = new Set(uids)
    const newUids = new Map<number, number>()
    let uidValidity: number | undefined
    const readCopyUid = async (response: ImapResponse) => {
      const [validity, oldRange = '', newRange = ''] = responseCodeValues(response, 'COPYUID') ?? []
      const [from, to] = [oldRange, newRange].map((range) => expandLimited(range, uids.length)) as [number[], number[]]
      if (!validity || from.length !== to.length) return
      uidValidity = Number(validity)
      for (const [index, uid] of from.entries()) if (requested.has(uid)) newUids.set(uid, to[index]!)
    }
    const target = atom(encodePath(this.#client, destination))
    await readCopyUid(await this.#folder.command(command, [sequence(uids), target], { OK: readCopyUid }))
    return newUids.size === 0 ? {} : { uidValidity, uids: newUids }
  }

  async expunge(path: string, uids: readonly number[]): Promise<void> {
    await this.#deleteExactly(path, uids, await this.#readDeletedUids(path))
  }

  async append(path: string, { source, flags, receivedAt }: NewMessage): Promise<Appended> {
    const result = await this.#client.append(path, source, flags, receivedAt)
    if (!result) throw new BridgeError('rejected')
    // Without a UIDVALIDITY, the UID is only ImapFlow's guess.
    const { uid, uidValidity } = result
    return uidValidity === undefined ? {} : { uid, uidValidity: Number(uidValidity) }
  }

  async createFolder(path: string): Promise<string> {
    this.#quirks.uidValidities.delete(path)
    const { path: createdPath, created } = await this.#client.mailboxCreate(path)
    if (!created) throw new BridgeError('exists')
    return createdPath
  }

  async createLock(name: string, path: string, uids: readonly number[]): Promise<FetchedMessage[]> {
    this.#quirks.uidValidities.delete(name)
    const readFlags = () => this.#folder.readFresh(path, () => this.#fetch(path, uids, { flags: true }))
    const [, messages] = await this.#folder.runPipelined(
      () => this.#folder.command('CREATE', [atom(encodePath(this.#client, name))]),
      // If the messages can't be read, they are gone.
      () => readFlags().catch(ignoreRefusal),
    )
    return messages ?? []
  }

  /** Subscriptions stay with the old names, and other mail programs show only subscribed folders. */
  async renameFolder(path: string, newPath: string): Promise<void> {
    await this.#folder.deselect(path)
    this.#client.skipLsub = false
    const folders = await this.#client.list()
    await this.#client.mailboxRename(path, newPath)
    this.#quirks.uidValidities.clear()
    for (const { path: oldPath, delimiter, subscribed } of folders) {
      if (!subscribed || !(oldPath === path || (delimiter && oldPath.startsWith(path + delimiter)))) continue
      await this.#client.mailboxSubscribe(newPath + oldPath.slice(path.length))
      await this.#client.mailboxUnsubscribe(oldPath)
    }
  }

  async deleteFolder(path: string): Promise<void> {
    await this.#folder.deselect(path)
    await this.#client.mailboxDelete(path)
    await this.#client.mailboxUnsubscribe(path)
  }

  async quota(): Promise<{ used: number; limit: number } | undefined> {
    const quota = await this.#client.getQuota('INBOX')
    const { usage, limit } = quota ? (quota.storage ?? {}) : {}
    return usage === undefined || limit === undefined ? undefined : { used: usage, limit }
  }

  get #prefix(): string {
    return this.#client.namespaces?.personal[0]?.prefix ?? ''
  }

  #ownerOf(path: string): string | undefined {
    const namespaces = this.#client.namespaces?.other || []
    const namespace = namespaces.find(({ prefix }) => prefix && path.startsWith(prefix))
    return namespace && path.slice(namespace.prefix.length).split(namespace.delimiter || '/')[0]
  }

  #supports(extension: 'CONDSTORE'): boolean {
    return this.#client.capabilities.has(extension) || this.#client.capabilities.has('QRESYNC')
  }

  /** Returns the STATUS of a folder. Some servers leave out a folder in the list. It may have messages all the same. */
  async #status(folder: ListedFolder): Promise<FolderStatus | undefined> {
    if (!folder.canBeOpened) return undefined
    const status = toFolderStatus(folder.status)
    // A lock folder is probably being deleted at this moment.
    if (status || isLockFolder(folder) || this.#unselectable.has(folder.path)) return status
    try {
      const unseen = await this.#searchFresh(folder.path, () => this.#findUids({ flag: '\\Seen', set: false }))
      const { exists: messages, ...status } = await this.select(folder.path)
      return { ...status, messages, unseen: unseen.length }
    } catch (error) {
      if (!isRefusal(error)) throw error
      this.#unselectable.add(folder.path)
      return undefined
    }
  }

  async #fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const { threadId, labels, parts, ...items } = request
    const range = typeof uids === 'string' ? uids : packMessageRange([...uids])
    const { capabilities } = this.#client
    const query = {
      ...items,
      uid: true,
      bodyParts: parts,
      ...(capabilities.has('X-GM-EXT-1') && { threadId, labels }),
      // Yahoo reads single header fields from its index, and returns nothing for those that are missing there.
      ...(capabilities.has('XYMHIGHESTMODSEQ') && !isIndexed(items.headers) && { headers: true }),
    }
    const isRequested = isAmong(uids)
    const rows = new Map<number, FetchedMessage>()
    const noteMessage = (message: FetchMessageObject, next: () => void) => {
      if (isRequested(message.uid)) {
        const earlier = rows.get(message.uid)
        const row = toFetchedMessage(message)
        rows.set(row.uid, earlier ? mergeRows(earlier, row) : row)
      }
      next()
    }
    const sizes = pieceSizes(request)
    const messageSize = sizes.reduce((sum, each) => sum + each, 0)
    const expected = {
      bytes: countRange(range) * (messageSize + TYPICAL_HEADER_BYTES),
      extraBytes: EXTRA_BYTES,
      maxLiteral: Math.min(MAX_LITERAL_SIZE, Math.max(0, ...sizes) + MAX_HEADER_BYTES),
      maxResponse: Math.min(2 * MAX_LITERAL_SIZE, messageSize + 2 * MAX_HEADER_BYTES),
    }
    const response = this.#responseLimit.enforce(expected, () =>
      fetchMessages(this.#folder.clientFor(path), range, query, { uid: true, onUntaggedFetch: noteMessage }),
    )
    await response.catch((error: unknown) => {
      recordRefusal(error, rows.values())
      throw error
    })
    return [...rows.values()]
  }

  /** Returns the messages that have the flag \Deleted now. */
  async #readDeletedUids(path: string): Promise<Set<number>> {
    return new Set(await this.#searchFresh(path, () => this.#findUids(DELETED)))
  }

  /**
   * Deletes these messages and no others. Without UIDPLUS, EXPUNGE deletes all messages with the flag \Deleted, so it
   * is removed from other messages for that moment. If the server refuses, the flags are as they were before.
   */
  async #deleteExactly(path: string, uids: readonly number[], deletedBefore: ReadonlySet<number>): Promise<void> {
    const hasUidExpunge = this.#client.capabilities.has('UIDPLUS')
    const othersDeleted = hasUidExpunge ? [] : without([...deletedBefore], uids)
    const newlyDeleted = uids.filter((uid) => !deletedBefore.has(uid))
    try {
      if (othersDeleted.length > 0) {
        this.#unfinished.removedDeletedFlags.set(path, othersDeleted)
        await this.#changeFlags('-', othersDeleted, [DELETED.flag])
      }
      // Pipelined with STORE, EXPUNGE deletes nothing at some servers.
      await this.#changeFlags('+', uids, [DELETED.flag])
      if (hasUidExpunge) await this.#folder.command('UID EXPUNGE', [sequence(uids)])
      else await this.#folder.command('EXPUNGE')
    } catch (error) {
      if (isRefusal(error) && newlyDeleted.length > 0) await this.#changeFlags('-', newlyDeleted, [DELETED.flag])
      throw error
    } finally {
      // An error here must not replace the outcome of the deletion.
      await this.restoreDeletedFlags().catch(() => {})
    }
  }

  /** Finishes what the previous connection had to leave. */
  async finishPending(): Promise<void> {
    await this.restoreDeletedFlags()
    for (const pendingMove of this.#unfinished.pendingMoves) {
      await this.#finishMove(pendingMove).catch(ignoreRefusal)
      this.#unfinished.pendingMoves.delete(pendingMove)
    }
  }

  /** Deletes the originals if all of them were copied, or there would be two of each message. */
  async #finishMove({ path, uids, destination, firstCopyUid }: PendingMove): Promise<void> {
    if (firstCopyUid === undefined) return
    const read = { size: true, headers: true }
    const fingerprint = ({ size, headers }: FetchedMessage) => `${size} ${headers?.toString('latin1')}`
    await this.#folder.selectFresh(path)
    const remaining = await this.#existingUids(path, uids)
    const originals = remaining.length > 0 ? await this.#fetch(path, remaining, read) : []
    await this.#folder.selectFresh(destination)
    const copies = new Set((await this.#fetch(destination, `${firstCopyUid}:*`, read)).map(fingerprint))
    if (remaining.length > 0 && originals.every((each) => copies.has(fingerprint(each))))
      await this.expunge(path, remaining)
  }

  /**
   * Restores the flags \Deleted that were removed from other messages. If the connection is lost before, the next one
   * does it.
   */
  async restoreDeletedFlags(): Promise<void> {
    for (const [path, uids] of this.#unfinished.removedDeletedFlags) {
      const restore = async () => {
        await this.#folder.ensureSelected(path)
        await this.#changeFlags('+', uids, [DELETED.flag])
      }
      await restore().catch(ignoreRefusal)
      this.#unfinished.removedDeletedFlags.delete(path)
    }
  }

  /** Returns the messages that the server skipped, as somebody else has changed them. */
  async #changeFlags(
    sign: '+' | '-',
    uids: readonly number[],
    flags: string[],
    { unchangedSince, isFirst = false }: Pick<FlagChange, 'unchangedSince' | 'isFirst'> = {},
  ): Promise<number[]> {
    const condition = unchangedSince === undefined ? [] : [[atom('UNCHANGEDSINCE'), atom(unchangedSince)]]
    const name = atom(`${sign}FLAGS${isFirst ? '' : '.SILENT'}`)
    const changedUids = new Set<number>()
    const noteChange = async ({ attributes }: ImapResponse) => void changedUids.add(uidIn(attributes?.[1]))
    const store = () =>
      this.#folder.command(
        'UID STORE',
        [sequence(uids), ...condition, name, flags.map(atom)],
        isFirst ? { FETCH: noteChange } : {},
      )
    // Some servers respond NO when somebody else changes the message at the same moment.
    const response = await store().catch((error: unknown) => (isRefusal(error) ? store() : Promise.reject(error)))
    const [modified = ''] = responseCodeValues(response, 'MODIFIED') ?? []
    const skipped = expandLimited(modified, uids.length)
    return isFirst ? uids.filter((uid) => skipped.includes(uid) || !changedUids.has(uid)) : skipped
  }

  /** Runs a search, and repeats it in the traditional form if the server has returned only a count. */
  async #searchFresh<T>(path: string, search: () => Promise<T>): Promise<T> {
    const { sendsSearchRanges } = this.#quirks
    const result = await this.#folder.readFresh(path, search)
    return this.#quirks.sendsSearchRanges === sendsSearchRanges ? result : this.#folder.readFresh(path, search)
  }

  async #findUids(node: SearchNode): Promise<number[]> {
    return (await this.#search(node)).uids
  }

  #search(node: SearchNode): Promise<SearchResult> {
    const { charset, keys } = searchKeys(node)
    // With UTF-8 enabled, a search must not specify a charset (RFC 9755, section 3).
    const needsCharset = charset === 'UTF-8' && !this.#client.enabled.has('UTF8=ACCEPT')
    return this.#readUids('SEARCH', needsCharset ? [atom('CHARSET'), atom(charset), ...keys] : keys)
  }

  /** Returns those of the messages that still exist. */
  #existingUids(path: string, uids: readonly number[]): Promise<number[]> {
    return this.search(path, { uid: packMessageRange([...uids]) })
  }

  /**
   * Runs SEARCH or SORT and returns the UIDs in the server's order. In a large folder, the numbers take long to send
   * and to parse, so ranges are requested if the server can return them.
   */
  async #readUids(command: 'SEARCH' | 'SORT', attributes: ImapAttribute[]): Promise<SearchResult> {
    const uidLists: number[][] = []
    const responseLimit = this.#responseLimit
    const noteUids = async ({ numbers, attributes = [] }: ImapResponse) => {
      if (!responseLimit.takeUids((numbers ?? attributes).length)) return
      uidLists.push(numbers ?? attributes.map((attribute) => Number(attribute?.value)).filter(Number.isSafeInteger))
    }
    const untagged = {
      // `shortenResponse` turns long responses to SORT into SEARCH.
      ...{ SEARCH: noteUids, SORT: noteUids },
      ESEARCH: async ({ attributes = [] }: ImapResponse) => {
        const returned = (name: string) => {
          const index = attributes.findIndex((attribute) => attribute?.value === name)
          return index < 0 ? '' : String(attributes[index + 1]?.value)
        }
        const range = returned('ALL')
        if (!range && Number(returned('COUNT')) > 0) this.#quirks.sendsSearchRanges = false
        // A range of a few bytes can contain more UIDs than fit into memory.
        const count = countRange(range)
        if (!responseLimit.takeUids(count)) return
        if (count > MANY_UIDS) await waitForUserTurn()
        uidLists.push(expandRange(range))
      },
    }
    const requestsRanges = this.#client.capabilities.has(`E${command}`) && this.#quirks.sendsSearchRanges
    const returnOptions = requestsRanges ? [atom('RETURN'), [atom('ALL')]] : []
    const response = await responseLimit.enforce({ extraBytes: MAX_UIDS_BYTES }, () =>
      this.#folder.command(`UID ${command}`, [...returnOptions, ...attributes], untagged),
    )
    if (responseLimit.isExceeded) throw new BridgeError('limit')
    // The caller will need a while to process so many.
    if (uidLists.reduce((sum, { length }) => sum + length, 0) > MANY_UIDS) await waitForUserTurn()
    return toSearchResult(this.#client, uidLists.length === 1 ? uidLists[0]! : uidLists.flat(), response)
  }
}

/** Ignores a refusal. After a lost connection, the next one tries again. */
function ignoreRefusal(error: unknown): void {
  if (!isRefusal(error) && !(error instanceof BridgeError)) throw error
}

function isIndexed(headers: FetchRequest['headers']): boolean {
  return !Array.isArray(headers) || headers.every((name) => INDEXED_FIELDS.includes(name.toLowerCase()))
}

/** Returns the maximum size of each piece that is read of a message. */
function pieceSizes({ source = false, parts = [] }: FetchRequest): number[] {
  const pieces: Piece[] = typeof source === 'object' ? [...parts, source] : source ? [...parts, {}] : parts
  return pieces.map(({ maxLength = MAX_LITERAL_SIZE }) => maxLength)
}

/** Servers also send the flags of other messages that have changed. */
function isAmong(uids: Uids): (uid: number) => boolean {
  if (typeof uids !== 'string') {
    const requested = new Set(uids)
    return (uid) => requested.has(uid)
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

/** Expands a range of UIDs. Returns none if there are more than expected, since a few bytes could fill the memory. */
function expandLimited(range: string, limit: number): number[] {
  return countRange(range) <= limit ? expandRange(range) : []
}

function without(uids: readonly number[], others: readonly number[]): number[] {
  const excluded = new Set(others)
  return uids.filter((uid) => !excluded.has(uid))
}
