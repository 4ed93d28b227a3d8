import type { FileActionResult } from '../../../shared/files/files.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { onlyRemovals } from '../access-diff.ts'
import { type ConflictCheck, runFileChanges } from '../coordination/run-file-changes.ts'
import { isNewEmptyFolder, readCreatedSince, readIdsCreatedSince } from '../created-since.ts'
import {
  type FileChange,
  itemChanged,
  outcomeUnknown,
  type Place,
  type PreparedFileWrite,
  WriteConflict,
} from '../file-change.ts'
import { contentRevision, type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { type AccessUpdate, changeNestedAccess, restoreAccess } from '../nested-access.ts'
import { contentHash } from './content-hash.ts'
import { DeletedAccountFailure, removeAccess } from './deleted-account.ts'
import { findByName } from './destinations.ts'
import { comparedProperties, prepareWrites, type SourceHashes } from './prepare-writes.ts'
import { renameDuplicates } from './rename-duplicates.ts'
import { sendWrites } from './send-writes.ts'

/** Each attempt after the first one means that somebody else has changed the same items. */
const MAX_ATTEMPTS = 20

type Outcome = FileActionResult | Failure
/** Checks the contents of a file after the mail server has confirmed the change. */
type ContentCheck = () => Promise<Outcome>

interface WriteHooks {
  /** Called before a write is sent, to store it. After a restart, `recover` needs it to find the result. */
  onPrepared?: (write: PreparedFileWrite) => unknown
  /** Called as soon as the mail server has returned the id of a new item, to store it as well. */
  onCreated?: (write: PreparedFileWrite, id: string) => unknown
  /** Called with the item after the write was checked. */
  onConfirmed?: (node: FileNode) => unknown
}

/**
 * Makes all changes to files and folders. Each is prepared from the current state, written once, and checked by reading
 * the result, including its contents. If the response was lost, `recover` finds out whether a change was made.
 */
export class FileWriter {
  readonly files: FilesJmap
  readonly #hooks: WriteHooks
  readonly #removedAccounts = new Set<string>()

  constructor(files: FilesJmap, hooks: WriteHooks = {}) {
    this.files = files
    this.#hooks = hooks
  }

  async save(change: FileChange): Promise<FileActionResult> {
    const [outcome] = await this.saveAll([change])
    if (outcome instanceof Failure) throw outcome
    return outcome!
  }

  /** Makes several changes with one request. Each has its own outcome. */
  async saveAll(changes: FileChange[]): Promise<Outcome[]> {
    // Copied files are read before and after the write. That may take minutes, so it happens while others can make
    // changes.
    const hashes: SourceHashes = new Map()
    const copies = changes.filter(({ kind }) => kind === 'copy')
    if (copies.length > 0) await prepareWrites(this.files, copies, hashes)
    const outcomes = await runFileChanges(this.files, changes, (findConflict) =>
      this.#saveAll(changes, hashes, findConflict),
    )
    const results = await Promise.all(outcomes.map((outcome) => (typeof outcome === 'function' ? outcome() : outcome)))
    const repeatable = await this.#removeDeletedAccounts(changes, results)
    if (repeatable.length === 0) return results
    const repeated = await this.saveAll(repeatable).catch((error: unknown) => {
      if (error instanceof Failure) return repeatable.map(() => error)
      throw error
    })
    return results.map((result, index) => repeated[repeatable.indexOf(changes[index]!)] ?? result)
  }

  /**
   * Removes the deleted accounts for which changes were rejected from the access to their items and folders. Returns
   * the changes that can be repeated.
   */
  async #removeDeletedAccounts(changes: FileChange[], outcomes: Outcome[]): Promise<FileChange[]> {
    const rejected = changes.flatMap((change, index) => {
      const outcome = outcomes[index]
      return outcome instanceof DeletedAccountFailure ? { change, accountId: outcome.accountId } : []
    })
    const groups = Map.groupBy(rejected, ({ accountId }) => accountId)
    const repeatable: FileChange[] = []
    for (const [accountId, group] of groups) {
      // If the mail server still rejects it, trying again is pointless.
      if (this.#removedAccounts.has(accountId)) continue
      this.#removedAccounts.add(accountId)
      const ids = new Set(group.flatMap(({ change }) => sharedItems(change)))
      const correctedIds = await removeAccess(this.files, [...ids], accountId)
      const isCorrected = (change: FileChange) => sharedItems(change).every((id) => correctedIds.includes(id))
      repeatable.push(...group.map(({ change }) => change).filter(isCorrected))
    }
    return repeatable
  }

  async #saveAll(
    changes: FileChange[],
    hashes: SourceHashes,
    findConflict: ConflictCheck,
  ): Promise<(Outcome | ContentCheck)[]> {
    const removedAccess: AccessUpdate[] = []
    let rejectedIds = new Set(changes.map(idOf))
    try {
      const outcomes = await this.#prepareAndWrite(changes, hashes, findConflict, removedAccess)
      rejectedIds = new Set(changes.filter((_, index) => isRejection(outcomes[index])).map(idOf))
      return outcomes
    } catch (error) {
      if (!isRejection(error)) rejectedIds.clear()
      throw error
    } finally {
      // If a folder was not moved, its users get their access back. If this fails, the move is still reported as
      // rejected.
      const unchangedFolders = removedAccess.filter(({ folderId }) => rejectedIds.has(folderId))
      await restoreAccess(this.files, unchangedFolders).catch(() => {})
    }
  }

  async #prepareAndWrite(
    changes: FileChange[],
    hashes: SourceHashes,
    findConflict: ConflictCheck,
    removedAccess: AccessUpdate[],
  ): Promise<(Outcome | ContentCheck)[]> {
    for (let attempt = 1; ; attempt++) {
      const results = await prepareWrites(this.files, changes, hashes)
      const writes = results.map((write, index) => findConflict(changes[index]!) ?? write)
      const prepared = writes.filter((write): write is PreparedFileWrite => !(write instanceof Failure))
      await this.#removeNestedAccess(prepared, removedAccess)
      for (const write of prepared) await this.#hooks.onPrepared?.(write)
      try {
        const outcomes = new Map(await this.#writeAll(prepared))
        return writes.map((write) => (write instanceof Failure ? write : outcomes.get(write)!))
      } catch (error) {
        // Tries again with newly prepared changes. That shows which item has changed, and whether the user has to
        // review it.
        if (!(error instanceof WriteConflict) || attempt === MAX_ATTEMPTS) throw error
      }
    }
  }

  /**
   * Finds out whether a write has succeeded whose response was lost. Returns undefined if it certainly hasn't. Then the
   * change can be prepared and sent again.
   */
  async recover(write: PreparedFileWrite): Promise<FileActionResult | undefined> {
    const { change, state, desired } = write
    const isNew = write.create !== undefined
    const knownId = isNew ? write.createdId : 'id' in change ? change.id : undefined
    const result = knownId
      ? await this.files.get([knownId]).then((read) => ({ ...read, node: read.tree.find(knownId) }))
      : await findByName(this.files, change as Place)
    const { node, tree } = result
    if (!desired && !node) return { id: knownId!, unchanged: true, unavailable: true }
    // The contents of a copied folder must not be saved in one that somebody else has created.
    const isCertain = !node || change.kind !== 'copy' || knownId !== undefined || fileKind(node) === 'file'
    if (!isCertain && !(await isNewEmptyFolder(this.files, node, state))) throw outcomeUnknown()
    if (
      node &&
      tree.item(node).rights.mayRead &&
      hasExpectedProperties(write, node) &&
      (await this.#hasContents(write, node))
    ) {
      await this.#updateNestedAccess([write])
      this.#hooks.onConfirmed?.(node)
      return { id: node.id, unchanged: true }
    }
    const isUnchanged =
      !isNew && node && 'revision' in change && [fileRevision(node), contentRevision(node)].includes(change.revision)
    if (isUnchanged || result.state === state) return undefined
    if (isNew && !node && !knownId && (await this.#wasNotCreated(write))) return undefined
    throw itemChanged()
  }

  /** Whether the item was certainly not created. Somebody may have renamed or moved it since. */
  async #wasNotCreated({ state, desired }: PreparedFileWrite): Promise<boolean> {
    const created = await readCreatedSince(this.files, state)
    const isSimilar = (node: FileNode) =>
      fileKind(node) === desired?.kind && comparedProperties(node).size === desired.size
    return created !== undefined && !created.some(isSimilar)
  }

  async #writeAll(writes: PreparedFileWrite[]): Promise<[PreparedFileWrite, Outcome | ContentCheck][]> {
    if (writes.length === 0) return []
    const sent = await sendWrites(this.files, writes)
    const outcomes = writes.map((write, index) => [write, sent[index]!] as const)
    try {
      for (const [write, id] of outcomes)
        if (write.create && typeof id === 'string') {
          write.createdId = id
          await this.#hooks.onCreated?.(write, id)
        }
      const ids = outcomes.flatMap(([, id]) => (typeof id === 'string' ? id : []))
      // If an item is hidden by another one with the same name, mail servers don't return the folders above it.
      const folders = new Set(writes.flatMap(({ desired }) => desired?.parentId ?? []))
      const created = awaitLater(readIdsCreatedSince(this.files, writes[0]!.state))
      const { tree } = ids.length > 0 ? await this.files.get([...ids, ...folders]) : { tree: this.files.createTree([]) }
      const results = outcomes.map(([write, id]): [PreparedFileWrite, Outcome | ContentCheck] => [
        write,
        id instanceof Failure ? id : this.#checkResult(write, id, tree),
      ])
      await this.#updateNestedAccess(results.flatMap(([write, result]) => (result instanceof Failure ? [] : write)))
      const renamed = outcomes.flatMap(([{ change }, id]) =>
        typeof id === 'string' && 'name' in change && change.kind !== 'replace' ? (tree.find(id) ?? []) : [],
      )
      // The requested changes were made, even if this fails.
      await created.then((ids = []) => renameDuplicates(this.files, renamed, ids)).catch(() => {})
      return results
    } catch (error) {
      // The mail server has made the changes, so a failure from now on doesn't mean that they were rejected.
      if (error instanceof Failure && error.status === 401) throw error
      throw outcomeUnknown()
    }
  }

  #checkResult(write: PreparedFileWrite, id: string, tree: FileTree): Outcome | ContentCheck {
    const node = tree.find(id)
    if (!write.desired) return node ? outcomeUnknown() : { id }
    // If the user may add to a folder but not read it, only the response confirms the change.
    if (!node) return write.unseen ? { id } : outcomeUnknown()
    if (!hasExpectedProperties(write, node)) return outcomeUnknown()
    return async () => {
      const isCorrect =
        !tree.item(node).rights.mayRead || (await this.#hasContents(write, node).catch(falseUnlessSignedOut))
      // A new file was created even if somebody has already changed it.
      if (!isCorrect && !(write.create && (await this.#isReplaced(node).catch(falseUnlessSignedOut))))
        return outcomeUnknown()
      this.#hooks.onConfirmed?.(node)
      return { id }
    }
  }

  async #hasContents({ sha256 }: PreparedFileWrite, node: FileNode): Promise<boolean> {
    return !sha256 || (await contentHash(this.files, node)) === sha256
  }

  /** Whether somebody has replaced the contents. Then the mail server may no longer return the previous ones. */
  async #isReplaced({ id, blobId }: FileNode): Promise<boolean> {
    const current = (await this.files.get([id])).tree.find(id)
    return current !== undefined && current.blobId !== blobId
  }

  /**
   * Removes the access to the contents of folders before they are moved away from the people who use them. So nobody
   * keeps it if this is interrupted. Folders that can't be moved because of an existing item are skipped.
   */
  async #removeNestedAccess(writes: PreparedFileWrite[], applied: AccessUpdate[]): Promise<void> {
    const movedAway = movedFolders(writes).flatMap(({ change, shift }) => {
      const removed = onlyRemovals(shift)
      return Object.keys(removed).length > 0 ? { change, removed } : []
    })
    const existing = await Promise.all(movedAway.map(({ change }) => findByName(this.files, change)))
    const removals = movedAway.filter((_, index) => !existing[index]!.node)
    await changeNestedAccess(this.files, new Map(removals.map(({ change, removed }) => [change.id, removed])), {
      applied,
    })
  }

  /** Updates the access to the contents of moved folders, including items that somebody has added meanwhile. */
  async #updateNestedAccess(writes: PreparedFileWrite[]): Promise<void> {
    const shifts = new Map(movedFolders(writes).map(({ change, shift }) => [change.id, shift]))
    await changeNestedAccess(this.files, shifts, { checkAgain: true })
  }
}

/** Returns the folders whose access changes because they are moved. */
function movedFolders(writes: PreparedFileWrite[]) {
  return writes.flatMap(({ change, desired, shift }) =>
    shift && desired?.kind === 'folder' && change.kind === 'update' ? { change, shift } : [],
  )
}

/** Whether an outcome proves that nothing was written. */
function isRejection(outcome: unknown): boolean {
  return outcome instanceof Failure && outcome.code !== outcomeUnknown().code
}

function idOf(change: FileChange): string | undefined {
  return 'id' in change ? change.id : undefined
}

/** The items whose access determines that of a changed item. */
function sharedItems(change: FileChange): string[] {
  const parentId = 'parentId' in change ? change.parentId : null
  return [change.kind === 'copy' ? null : idOf(change), parentId].filter(isId)
}

function hasExpectedProperties({ change, desired }: PreparedFileWrite, node: FileNode): boolean {
  // Replacing the contents doesn't change the name or the folder.
  const destination = change.kind === 'replace' && { name: desired?.name, parentId: desired?.parentId }
  return canonicalJson({ ...comparedProperties(node), ...destination }) === canonicalJson(desired)
}

function falseUnlessSignedOut(error: unknown): false {
  if (error instanceof Failure && error.status === 401) throw error
  return false
}
