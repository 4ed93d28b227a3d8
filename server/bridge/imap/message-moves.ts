import type { ImapFlow, ImapResponse } from 'imapflow'
import { encodePath } from 'imapflow/lib/tools.js'
import { changeFlags } from './change-flags.ts'
import { ignoreRefusal, isRefusal } from './classify.ts'
import { expandLimited } from './expand-range.ts'
import type { ImapFetch } from './imap-fetch.ts'
import type { ImapSearch } from './imap-search.ts'
import { atom, responseCodeValues, uidsArgument } from './imapflow-internals.ts'
import type { FetchedMessage, Moved } from './mailbox-connection.ts'
import type { ImapFlowExecutor, SelectedFolder } from './selected-folder.ts'
import type { PendingMove, Unfinished } from './unfinished.ts'

const DELETED = { flag: '\\Deleted', set: true }

/** Moves and deletes messages, also at servers that only support copying and deleting all messages with a flag. */
export class MessageMoves {
  readonly #client: ImapFlow & ImapFlowExecutor
  readonly #folder: SelectedFolder
  readonly #search: ImapSearch
  readonly #fetch: ImapFetch
  readonly #unfinished: Unfinished

  constructor(
    client: ImapFlow & ImapFlowExecutor,
    folder: SelectedFolder,
    search: ImapSearch,
    fetch: ImapFetch,
    unfinished: Unfinished,
  ) {
    this.#client = client
    this.#folder = folder
    this.#search = search
    this.#fetch = fetch
    this.#unfinished = unfinished
  }

  async move(path: string, uids: readonly number[], destination: string): Promise<Moved> {
    try {
      return await this.#move(path, uids, destination)
    } catch (error) {
      if (!isRefusal(error)) throw error
      // Some servers move nothing when another program has removed one of the messages.
      const existing = await this.#search.existingUids(path, uids)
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
      () => this.#search.existingUids(path, uids),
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
    await readCopyUid(await this.#folder.command(command, [uidsArgument(uids), target], { OK: readCopyUid }))
    return newUids.size === 0 ? {} : { uidValidity, uids: newUids }
  }

  async expunge(path: string, uids: readonly number[]): Promise<void> {
    await this.#deleteExactly(path, uids, await this.#readDeletedUids(path))
  }

  /** Returns the messages that have the flag \Deleted now. */
  async #readDeletedUids(path: string): Promise<Set<number>> {
    return new Set(await this.#search.search(path, DELETED))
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
        await changeFlags(this.#folder, '-', othersDeleted, [DELETED.flag])
      }
      // Pipelined with STORE, EXPUNGE deletes nothing at some servers.
      await changeFlags(this.#folder, '+', uids, [DELETED.flag])
      if (hasUidExpunge) await this.#folder.command('UID EXPUNGE', [uidsArgument(uids)])
      else await this.#folder.command('EXPUNGE')
    } catch (error) {
      if (isRefusal(error) && newlyDeleted.length > 0)
        await changeFlags(this.#folder, '-', newlyDeleted, [DELETED.flag])
      throw error
    } finally {
      // An error here must not replace the outcome of the deletion.
      await this.#restoreDeletedFlags().catch(() => {})
    }
  }

  /** Finishes what the previous connection had to leave. */
  async finishPending(): Promise<void> {
    await this.#restoreDeletedFlags()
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
    const remaining = await this.#search.existingUids(path, uids)
    const originals = remaining.length > 0 ? await this.#fetch.fetchOnce(path, remaining, read) : []
    await this.#folder.selectFresh(destination)
    const copies = new Set((await this.#fetch.fetchOnce(destination, `${firstCopyUid}:*`, read)).map(fingerprint))
    if (remaining.length > 0 && originals.every((each) => copies.has(fingerprint(each))))
      await this.expunge(path, remaining)
  }

  /**
   * Restores the flags \Deleted that were removed from other messages. If the connection is lost before, the next one
   * does it.
   */
  async #restoreDeletedFlags(): Promise<void> {
    for (const [path, uids] of this.#unfinished.removedDeletedFlags) {
      const restore = async () => {
        await this.#folder.ensureSelected(path)
        await changeFlags(this.#folder, '+', uids, [DELETED.flag])
      }
      await restore().catch(ignoreRefusal)
      this.#unfinished.removedDeletedFlags.delete(path)
    }
  }
}

function without(uids: readonly number[], others: readonly number[]): number[] {
  const excluded = new Set(others)
  return uids.filter((uid) => !excluded.has(uid))
}
