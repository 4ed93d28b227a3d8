import type { FileActionResult } from '../../../shared/files/files.ts'
import { type JsonObject, isObject } from '../../../shared/lib/json.ts'
import { outcomeOf } from '../../jmap/responses.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { type GuardFailures, guardedWrite } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { Failure } from '../../lib/failure.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { changeAccessBelow, giveBackAccess, type Opening, REVEALING } from '../access-below.ts'
import { takenBy } from '../access-shift.ts'
import { createdSince, idsCreatedSince, isFreshFolder } from '../created-since.ts'
import {
  type FileChange,
  Overtaken,
  type Place,
  type PreparedFileWrite,
  reviewOutdated,
  uncertain,
} from '../file-change.ts'
import { contentRevision, type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { inFileTurn, type Refusal } from '../turns/in-turn.ts'
import { contentHash } from './content-hash.ts'
import { findByName } from './places.ts'
import { prepareWrites, type SourceHashes, shapeOf } from './prepare-writes.ts'
import { revealTwins } from './reveal-twins.ts'

/** Each further one takes somebody else's change of the very items. */
const MOST_ROUNDS = 20

const REJECTIONS: Record<string, [code: string, message: string]> = {
  alreadyExists: ['FILE_EXISTS', 'An item with this name already exists here.'],
  nodeHasChildren: ['FILE_NOT_EMPTY', 'This folder is not empty. Move or remove its contents before deleting it.'],
  forbidden: ['FILE_PERMISSION', 'The server no longer allows this change.'],
  overQuota: ['FILE_QUOTA', 'This account does not have enough storage space.'],
  invalidProperties: ['INVALID_FILE_ACTION', 'The server rejected this name or destination.'],
}

type Outcome = FileActionResult | Failure
/** Reads what a change has made; the mail server has confirmed it by then. */
type Proof = () => Promise<Outcome>

interface WriteHooks {
  /** Stores a prepared write before it is sent, for whoever must find its result after a restart. */
  prepared?: (write: PreparedFileWrite) => unknown
  /** Stores the id of a new item as soon as the mail server has named it. */
  created?: (write: PreparedFileWrite, id: string) => unknown
  /** Gets the item as it was when the write was proved. */
  confirmed?: (node: FileNode) => unknown
}

/**
 * The one way in which files and folders are changed: prepared from what is there now, written once under the state that
 * was read, and proved by reading, down to the bytes. What an attempt with a lost answer has done can be found out.
 */
export class FileWriter {
  readonly files: FilesJmap
  readonly #hooks: WriteHooks

  constructor(files: FilesJmap, hooks: WriteHooks = {}) {
    this.files = files
    this.#hooks = hooks
  }

  async save(change: FileChange): Promise<FileActionResult> {
    const [outcome] = await this.saveAll([change])
    if (outcome instanceof Failure) throw outcome
    return outcome!
  }

  /** Makes several changes in one request; each has an outcome of its own. */
  async saveAll(changes: FileChange[]): Promise<Outcome[]> {
    // Large files take minutes to read, before a copy and after it: others have their turns meanwhile.
    const hashes: SourceHashes = new Map()
    const copies = changes.filter(({ kind }) => kind === 'copy')
    if (copies.length > 0) await prepareWrites(this.files, copies, hashes)
    const outcomes = await inFileTurn(this.files, changes, (refusal) => this.#saveAll(changes, hashes, refusal))
    return Promise.all(outcomes.map((outcome) => (typeof outcome === 'function' ? outcome() : outcome)))
  }

  async #saveAll(changes: FileChange[], hashes: SourceHashes, refusal: Refusal): Promise<(Outcome | Proof)[]> {
    const taken: Opening[] = []
    let refused = new Set(changes.map(idOf))
    try {
      const outcomes = await this.#tryAll(changes, hashes, refusal, taken)
      refused = new Set(changes.filter((_, index) => isRefusal(outcomes[index])).map(idOf))
      return outcomes
    } catch (error) {
      if (!isRefusal(error)) refused.clear()
      throw error
    } finally {
      // Who uses a folder that stays where it is goes on to do so; it is refused whatever becomes of this.
      const kept = taken.filter(({ folderId }) => refused.has(folderId))
      await giveBackAccess(this.files, kept).catch(() => {})
    }
  }

  async #tryAll(
    changes: FileChange[],
    hashes: SourceHashes,
    refusal: Refusal,
    taken: Opening[],
  ): Promise<(Outcome | Proof)[]> {
    for (let round = 1; ; round++) {
      const prepared = await prepareWrites(this.files, changes, hashes)
      const writes = prepared.map((write, index) => refusal(changes[index]!) ?? write)
      const ready = writes.filter((write): write is PreparedFileWrite => !(write instanceof Failure))
      await this.#clearBelow(ready, taken)
      for (const write of ready) await this.#hooks.prepared?.(write)
      try {
        const outcomes = new Map(await this.#writeAll(ready))
        return writes.map((write) => (write instanceof Failure ? write : outcomes.get(write)!))
      } catch (error) {
        // Another look tells which of the items has changed, and whether in what was reviewed.
        if (!(error instanceof Overtaken) || round === MOST_ROUNDS) throw error
      }
    }
  }

  /**
   * Finds what became of a write whose answer was lost. Gives nothing when it certainly did not happen: then the change
   * can be prepared and sent again.
   */
  async recover(write: PreparedFileWrite): Promise<FileActionResult | undefined> {
    const { change, state, desired } = write
    const isNew = write.create !== undefined
    const knownId = isNew ? write.createdId : 'id' in change ? change.id : undefined
    const read = knownId
      ? await this.files.get([knownId]).then((found) => ({ ...found, node: found.tree.find(knownId) }))
      : await findByName(this.files, change as Place)
    const { node, tree } = read
    if (!desired && !node) return { id: knownId!, unchanged: true, unavailable: true }
    // What was copied into a folder must never land in one that somebody else made.
    const isOwn = !node || change.kind !== 'copy' || knownId !== undefined || fileKind(node) === 'file'
    if (!isOwn && !(await isFreshFolder(this.files, node, state))) throw uncertain()
    if (node && tree.item(node).rights.mayRead && hasShape(write, node) && (await this.#hasBytes(write, node))) {
      await this.#settleBelow([write])
      this.#hooks.confirmed?.(node)
      return { id: node.id, unchanged: true }
    }
    const isUntouched =
      !isNew && node && 'revision' in change && [fileRevision(node), contentRevision(node)].includes(change.revision)
    if (isUntouched || read.state === state) return undefined
    if (isNew && !node && !knownId && (await this.#isNowhere(write))) return undefined
    throw reviewOutdated()
  }

  /** Whether nothing was made since that could be the new item, renamed or moved by somebody. */
  async #isNowhere({ state, desired }: PreparedFileWrite): Promise<boolean> {
    const created = await createdSince(this.files, state)
    const isAlike = (node: FileNode) => fileKind(node) === desired?.kind && shapeOf(node).size === desired.size
    return created !== undefined && !created.some(isAlike)
  }

  async #writeAll(writes: PreparedFileWrite[]): Promise<[PreparedFileWrite, Outcome | Proof][]> {
    if (writes.length === 0) return []
    const answer = await this.#send(writes)
    const outcomes = writes.map((write, index) => [write, outcome(write, answer, index)] as const)
    try {
      for (const [write, id] of outcomes)
        if (write.create && typeof id === 'string') {
          write.createdId = id
          await this.#hooks.created?.(write, id)
        }
      const ids = outcomes.flatMap(([, id]) => (typeof id === 'string' ? id : []))
      // Mail servers do not tell the folders above an item that another of its name hides.
      const folders = new Set(writes.flatMap(({ desired }) => desired?.parentId ?? []))
      const created = awaitLater(idsCreatedSince(this.files, writes[0]!.state))
      const { tree } = ids.length > 0 ? await this.files.get([...ids, ...folders]) : { tree: this.files.treeOf([]) }
      const results = outcomes.map(([write, id]): [PreparedFileWrite, Outcome | Proof] => [
        write,
        id instanceof Failure ? id : this.#confirmed(write, id, tree),
      ])
      await this.#settleBelow(results.flatMap(([write, result]) => (result instanceof Failure ? [] : write)))
      const named = outcomes.flatMap(([{ change }, id]) =>
        typeof id === 'string' && 'name' in change && change.kind !== 'replace' ? (tree.find(id) ?? []) : [],
      )
      // What was asked for is done, whatever becomes of this.
      await created.then((ids = []) => revealTwins(this.files, named, ids)).catch(() => {})
      return results
    } catch (error) {
      // The mail server has made the changes, so nothing that fails now refuses them.
      if (error instanceof Failure && error.status === 401) throw error
      throw uncertain()
    }
  }

  async #send(writes: PreparedFileWrite[]): Promise<JsonObject> {
    const { connection, account } = this.files
    // A file whose contents alone change keeps its name, unless another program has made a second one of that.
    const naming = writes.every(({ change }) => change.kind === 'replace') ? REVEALING : { onExists: null }
    const args: JsonObject = { onDestroyRemoveChildren: false, ...naming }
    // The mail server itself refuses a second item of a name.
    if (writes.some(({ create, between }) => !create || between)) args.ifInState = writes[0]!.state
    const create = writes.flatMap((write, index) => (write.create ? [[newKey(index), write.create]] : []))
    const update = writes.flatMap((write) => (write.update ? [[itemId(write), write.update]] : []))
    const destroy = writes.flatMap((write) => (write.create || write.update ? [] : itemId(write)))
    if (create.length > 0) args.create = Object.fromEntries(create)
    if (update.length > 0) args.update = Object.fromEntries(update)
    if (destroy.length > 0) args.destroy = destroy
    const call = { method: 'FileNode/set', accountId: account.id, args, using: [FILES], callId: 'file-write' }
    const failures: GuardFailures = {
      changed: () => new Overtaken(),
      noResponse: uncertain,
      methodError: (type) =>
        ['forbidden', 'accountReadOnly'].includes(type)
          ? new Failure(403, 'FILE_PERMISSION', 'The server no longer allows this change.')
          : undefined,
    }
    return guardedWrite(connection, call, failures, { ids: writes.flatMap(({ between }) => between ?? []) })
  }

  #confirmed(write: PreparedFileWrite, id: string, tree: FileTree): Outcome | Proof {
    const node = tree.find(id)
    if (!write.desired) return node ? uncertain() : { id }
    // Who may add to a folder and not look into it has the mail server's word alone.
    if (!node) return write.unseen ? { id } : uncertain()
    if (!hasShape(write, node)) return uncertain()
    return async () => {
      const isProved = !tree.item(node).rights.mayRead || (await this.#hasBytes(write, node).catch(unlessSignedOut))
      // What is new was made, whatever became of it since.
      if (!isProved && !(write.create && (await this.#isReplaced(node).catch(unlessSignedOut)))) return uncertain()
      this.#hooks.confirmed?.(node)
      return { id }
    }
  }

  async #hasBytes({ sha256 }: PreparedFileWrite, node: FileNode): Promise<boolean> {
    return !sha256 || (await contentHash(this.files, node)) === sha256
  }

  /** Whether somebody has put others in place of these contents, which the mail server may no longer give then. */
  async #isReplaced({ id, blobId }: FileNode): Promise<boolean> {
    const now = (await this.files.get([id])).tree.find(id)
    return now !== undefined && now.blobId !== blobId
  }

  /**
   * Takes what lies in folders from those whom they leave: nobody must keep it, should this end half-way. Where the name
   * is taken, the folder stays with its people.
   */
  async #clearBelow(writes: PreparedFileWrite[], changes: Opening[]): Promise<void> {
    const leaving = movedFolders(writes).flatMap(({ place, shift }) => {
      const taken = takenBy(shift)
      return Object.keys(taken).length > 0 ? { place, taken } : []
    })
    const twins = await Promise.all(leaving.map(({ place }) => findByName(this.files, place)))
    const clearing = leaving.filter((_, index) => !twins[index]!.node)
    await changeAccessBelow(this.files, new Map(clearing.map(({ place, taken }) => [place.id, taken])), { changes })
  }

  /** What lies in a moved folder follows it; also what somebody has put there meanwhile. */
  async #settleBelow(writes: PreparedFileWrite[]): Promise<void> {
    const shifts = new Map(movedFolders(writes).map(({ place, shift }) => [place.id, shift]))
    await changeAccessBelow(this.files, shifts, { last: true })
  }
}

/** The folders whose move changes who may use them. */
function movedFolders(writes: PreparedFileWrite[]) {
  return writes.flatMap(({ change, desired, shift }) =>
    shift && desired?.kind === 'folder' && change.kind === 'update' ? { place: change, shift } : [],
  )
}

/** Whether an outcome proves that nothing was written. */
function isRefusal(outcome: unknown): boolean {
  return outcome instanceof Failure && outcome.code !== uncertain().code
}

function idOf(change: FileChange): string | undefined {
  return 'id' in change ? change.id : undefined
}

const newKey = (index: number) => `item${index}`

function itemId({ change }: PreparedFileWrite): string {
  if ('id' in change) return change.id
  throw new Error('A new item has no id yet.')
}

function hasShape({ change, desired }: PreparedFileWrite, node: FileNode): boolean {
  // Whoever replaces contents gives the file no place.
  const place = change.kind === 'replace' && { name: desired?.name, parentId: desired?.parentId }
  return canonicalJson({ ...shapeOf(node), ...place }) === canonicalJson(desired)
}

function unlessSignedOut(error: unknown): false {
  if (error instanceof Failure && error.status === 401) throw error
  return false
}

/** The id that the mail server confirms, or why it has not made the change. */
function outcome(write: PreparedFileWrite, answer: JsonObject, index: number): string | Failure {
  const key = write.create ? newKey(index) : itemId(write)
  const refusal = outcomeOf(answer, write.create ? 'notCreated' : write.update ? 'notUpdated' : 'notDestroyed', key)
  if (refusal) {
    const type = isObject(refusal.value) ? String(refusal.value.type) : ''
    // Another program has deleted it at that moment.
    if (type === 'notFound') return reviewOutdated()
    const [code, message] = REJECTIONS[type] ?? [
      'FILE_REJECTED',
      'The server rejected this change. Refresh and check the item.',
    ]
    return new Failure(409, code, message)
  }
  if (write.create) {
    const created = outcomeOf(answer, 'created', key)?.value
    return isObject(created) && isId(created.id) ? created.id : uncertain()
  }
  const isDone = write.update
    ? outcomeOf(answer, 'updated', key) !== undefined
    : Array.isArray(answer.destroyed) && answer.destroyed.includes(key)
  return isDone ? key : uncertain()
}
