import type { ImapFlow } from 'imapflow'
import { encodePath } from 'imapflow/lib/tools.js'
import { BridgeError } from '../bridge-error.ts'
import { changeFlags } from './change-flags.ts'
import { ignoreRefusal, isRefusal } from './classify.ts'
import { ImapFetch } from './imap-fetch.ts'
import { ImapSearch } from './imap-search.ts'
import { atom } from './imapflow-internals.ts'
import { toFolderEntry, toFolderSelection, toFolderStatus } from './imapflow-records.ts'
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
  Uids,
} from './mailbox-connection.ts'
import { MessageMoves } from './message-moves.ts'
import { Pipeline } from './pipeline.ts'
import { ResponseLimit } from './response-limit.ts'
import type { SearchNode } from './search-node.ts'
import { type ImapFlowExecutor, SelectedFolder } from './selected-folder.ts'
import type { ServerQuirks } from './server-quirks.ts'
import type { Unfinished } from './unfinished.ts'

/** Honest responses are smaller: all folders of a mailbox. */
const MAX_LIST_BYTES = 4_194_304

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
  readonly #search: ImapSearch
  readonly #fetch: ImapFetch
  readonly #moves: MessageMoves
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
    this.#search = new ImapSearch(this.#client, this.#folder, this.#responseLimit, quirks)
    this.#fetch = new ImapFetch(this.#client, this.#folder, this.#responseLimit)
    this.#moves = new MessageMoves(this.#client, this.#folder, this.#search, this.#fetch, unfinished)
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
    return this.#search.search(path, node)
  }

  sort(path: string, node: SearchNode): Promise<number[]> {
    return this.#search.sort(path, node)
  }

  fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    return this.#fetch.fetch(path, uids, request)
  }

  async store(path: string, uids: readonly number[], change: FlagChange): Promise<number[]> {
    await this.#folder.ensureSelected(path)
    const { add = [], remove = [], isFirst } = change
    let { unchangedSince } = change
    const skipped = new Set<number>()
    for (const [sign, flags] of [['+', add] as const, ['-', remove] as const]) {
      const remaining = uids.filter((uid) => !skipped.has(uid))
      if (flags.length === 0 || remaining.length === 0) continue
      const changed = await changeFlags(this.#folder, sign, remaining, flags, {
        unchangedSince,
        isFirst: isFirst && sign === '+',
      })
      for (const uid of changed) skipped.add(uid)
      // The first command has changed them itself.
      unchangedSince = undefined
    }
    return [...skipped]
  }

  move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    return this.#moves.move(path, uids, destination)
  }

  expunge(path: string, uids: readonly number[]): Promise<void> {
    return this.#moves.expunge(path, uids)
  }

  /** Finishes what the previous connection had to leave. */
  finishPending(): Promise<void> {
    return this.#moves.finishPending()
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
    const readFlags = () => this.#folder.readFresh(path, () => this.#fetch.fetchOnce(path, uids, { flags: true }))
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
      const unseen = await this.search(folder.path, { flag: '\\Seen', set: false })
      const { exists: messages, ...status } = await this.select(folder.path)
      return { ...status, messages, unseen: unseen.length }
    } catch (error) {
      if (!isRefusal(error)) throw error
      this.#unselectable.add(folder.path)
      return undefined
    }
  }
}
