import {
  type FileAction,
  type FileActionOutcome,
  type FileActionResult,
  MOST_FILE_ACTIONS,
} from '../../../shared/files/files.ts'
import { asObject } from '../../../shared/lib/json.ts'
import { listOf, nullable, variants } from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { isId } from '../../jmap/ids.ts'
import { type Operation, OperationJournal } from '../../jmap/operation-journal.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { type FileChange, type PreparedFileWrite, uncertain } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { LOCK_MISMATCH } from '../turns/document-locks.ts'
import { FileWriter } from './file-writer.ts'
import { checkedName, noDestination, plainName } from './places.ts'
import { giveBackUpload, takeUpload } from './uploads.ts'

/** Ten thousands of files are moved, or uploaded with their folder, in one go. */
const MOST_OPERATIONS = 20_000
const UNCERTAIN = uncertain().code
/** An outcome that nobody knows, and a document that an editor will close again. */
const PASSING = [UNCERTAIN, LOCK_MISMATCH]

/** Names are checked later, in words of their own. */
const isName = (_: unknown): _ is string => true
const placed = { operationId: isUuid, name: isName, parentId: nullable(isId) }
const reviewed = { operationId: isUuid, id: isId, revision: isRevision }
const checks = {
  folder: placed,
  upload: { ...placed, uploadId: isUuid },
  replace: { ...placed, ...reviewed, uploadId: isUuid },
  update: { ...placed, ...reviewed },
  delete: reviewed,
  copy: { ...placed, ...reviewed },
}
const KINDS = Object.keys(checks)
const isFileAction = variants<FileAction>(checks)
const isFileActions = listOf(isFileAction, MOST_FILE_ACTIONS)

/** Kept with a sign-in, since a repeated request gets a service of its own. */
const journalOf = perSignIn(
  () =>
    new OperationJournal<PreparedFileWrite, FileActionResult>({
      maxOperations: MOST_OPERATIONS,
      full: () => new Failure(429, 'FILE_OPERATION_LIMIT', 'Too many recent changes. Wait before trying again.'),
      contentChanged: () =>
        new Failure(409, 'FILE_OPERATION_CHANGED', 'A pending action cannot be changed. Check its result first.'),
      // A busy or failing server, or one that wants a new sign-in, refuses nothing for good.
      isFinal: ({ status, code }) => status < 500 && status !== 401 && status !== 429 && !PASSING.includes(code),
    }),
)

/** An action that is carried out now, and those who wait for it. */
interface Attempt {
  action: FileAction
  operation: Operation<PreparedFileWrite>
  settle: PromiseWithResolvers<FileActionResult>
}

/** Carries out what the page asks for: each action once, however often it is sent. */
export class FileActions {
  readonly #files: FilesJmap

  constructor(files: FilesJmap) {
    files.checkWritable()
    this.#files = files
  }

  async save(action: unknown): Promise<FileActionResult> {
    const [outcome] = await this.#carryOut([action])
    if (outcome?.status === 'fulfilled') return outcome.value
    throw outcome?.reason
  }

  /** Several actions of one review; each succeeds or fails by itself. */
  async saveAll(actions: unknown): Promise<FileActionOutcome[]> {
    if (!isFileActions(actions)) throw invalidAction(actions)
    const outcomes = await this.#carryOut(actions)
    return outcomes.map((outcome) => {
      if (outcome.status === 'fulfilled') return outcome.value
      const error: unknown = outcome.reason
      // A mail server that takes no more for now is asked again for all: what is done already is known by then.
      if (!(error instanceof Failure) || error.status === 401 || error.code === 'RATE_LIMITED') throw error
      const { status, code, message } = error
      return { status, code, message }
    })
  }

  async #carryOut(actions: unknown[]): Promise<PromiseSettledResult<FileActionResult>[]> {
    const journal = journalOf(this.#files.connection.session)
    const attempts: Attempt[] = []
    const results = actions.map(async (given) => {
      const action = this.#checked(given)
      return journal.run(action.operationId, [this.#files.account.id, action], (operation) => {
        const settle = Promise.withResolvers<FileActionResult>()
        attempts.push({ action, operation, settle })
        return settle.promise
      })
    })
    const settled = Promise.allSettled(results)
    await this.#attempt(attempts)
    return settled
  }

  #checked(action: unknown): FileAction {
    if (!isFileAction(action)) throw invalidAction(action)
    // Only what the kind uses tells one operation from another.
    const { kind, operationId } = action
    if (kind === 'delete') return { kind, operationId, id: action.id, revision: action.revision }
    // How a name is stored follows from that of the item itself.
    const isOfItem = kind === 'update' || kind === 'copy'
    const name = isOfItem ? plainName(action.name) : checkedName(this.#files, action.name)
    const place = { name, parentId: action.parentId }
    if (kind === 'folder') return { kind, operationId, ...place }
    if (kind === 'upload') return { kind, operationId, ...place, uploadId: action.uploadId }
    const { id, revision } = action
    return kind === 'replace'
      ? { kind, operationId, id, revision, ...place, uploadId: action.uploadId }
      : { kind, operationId, id, revision, ...place }
  }

  async #attempt(attempts: Attempt[]): Promise<void> {
    const open = await Promise.all(attempts.map((attempt) => this.#isOpen(attempt)))
    const pending = new Map<FileChange, Attempt>()
    for (const attempt of attempts.filter((_, index) => open[index]))
      try {
        pending.set(this.#change(attempt), attempt)
      } catch (error) {
        attempt.settle.reject(error)
      }
    if (pending.size === 0) return
    const writer = new FileWriter(this.#files, {
      prepared: (write) => {
        pending.get(write.change)!.operation.plan = write
      },
    })
    const changes = [...pending.keys()]
    const outcomes = await writer.saveAll(changes).catch((error: unknown) => changes.map(() => error))
    for (const [index, change] of changes.entries()) this.#settle(pending.get(change)!, change, outcomes[index])
  }

  /** Whether an action is still to be done: an earlier attempt may have reached the mail server. */
  async #isOpen(attempt: Attempt): Promise<boolean> {
    const { plan } = attempt.operation
    if (!plan) return true
    try {
      const result = await new FileWriter(this.#files).recover(plan)
      if (result) attempt.settle.resolve(result)
      return !result
    } catch (error) {
      const isKnown = error instanceof Failure && (error.status === 401 || error.code === 'FILES_CHANGED')
      attempt.settle.reject(isKnown ? error : uncertain())
      return false
    }
  }

  #change({ action, operation }: Attempt): FileChange {
    if (operation.plan) return operation.plan.change
    return 'uploadId' in action ? { ...action, content: takeUpload(this.#files, action) } : action
  }

  #settle({ action, operation, settle }: Attempt, change: FileChange, outcome: unknown): void {
    if (!(outcome instanceof Error)) return void settle.resolve(outcome as FileActionResult)
    const isKnown = !(outcome instanceof Failure) || (outcome.status !== 401 && outcome.code !== UNCERTAIN)
    // Only what may have happened has to be looked for.
    if (isKnown) delete operation.plan
    if (isKnown && 'uploadId' in action && 'content' in change) giveBackUpload(this.#files, action, change.content)
    settle.reject(outcome)
  }
}

/** Says what an action lacks. */
function invalidAction(given: unknown): Failure {
  const { kind, operationId, id, revision, parentId } = asObject(given)
  const isOnItem = kind !== 'folder' && kind !== 'upload'
  if (!isUuid(operationId) || !KINDS.includes(String(kind)))
    return new Failure(400, 'INVALID_FILE_ACTION', 'Choose a valid file action.')
  if (isOnItem && !(isId(id) && isRevision(revision)))
    return new Failure(400, 'INVALID_FILE_ACTION', 'Choose an item from the current folder.')
  if (kind !== 'delete' && !nullable(isId)(parentId)) return noDestination()
  return new Failure(400, 'INVALID_FILE_UPLOAD', 'Choose a file to upload first.')
}
