import {
  type FileAction,
  type FileActionOutcome,
  type FileActionResult,
  MAX_FILE_ACTIONS,
} from '../../../shared/files/files.ts'
import { objectOf } from '../../../shared/lib/json.ts'
import { listOf, nullable, variants } from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import { isId } from '../../jmap/ids.ts'
import { type Operation, OperationJournal } from '../../jmap/operation-journal.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { LOCK_MISMATCH } from '../coordination/document-locks.ts'
import { type FileChange, outcomeUnknown, type PreparedFileWrite } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { noDestination, parseAllowedName, parseName } from './destinations.ts'
import { FileWriter } from './file-writer.ts'
import { returnUpload, takeUpload } from './uploads.ts'

/** Users may move tens of thousands of files together, or upload them with their folder. */
const MAX_OPERATIONS = 20_000
const UNCERTAIN_CODE = outcomeUnknown().code
/**
 * Failures after which the same request can still succeed: the outcome is unknown, or an editor has the document open.
 */
const TEMPORARY_CODES = [UNCERTAIN_CODE, LOCK_MISMATCH]

/** Names are checked later, with a more specific error message. */
const isName = (_: unknown): _ is string => true
const destinationChecks = { operationId: isUuid, name: isName, parentId: nullable(isId) }
const itemChecks = { operationId: isUuid, id: isId, revision: isRevision }
const actionChecks = {
  folder: destinationChecks,
  upload: { ...destinationChecks, uploadId: isUuid },
  replace: { ...destinationChecks, ...itemChecks, uploadId: isUuid },
  update: { ...destinationChecks, ...itemChecks },
  delete: itemChecks,
  copy: { ...destinationChecks, ...itemChecks },
}
const KINDS = Object.keys(actionChecks)
const isFileAction = variants<FileAction>(actionChecks)
const isFileActions = listOf(isFileAction, MAX_FILE_ACTIONS)

/** Kept with the sign-in, since each request creates its own `FileActions`. */
const journalOf = perSignIn(
  () =>
    new OperationJournal<PreparedFileWrite, FileActionResult>({
      maxOperations: MAX_OPERATIONS,
      full: () => new Failure(429, 'FILE_OPERATION_LIMIT', 'Too many recent changes. Wait before trying again.'),
      contentChanged: () =>
        new Failure(409, 'FILE_OPERATION_CHANGED', 'A pending action cannot be changed. Check its result first.'),
      // A server that is busy, fails or requires a new sign-in hasn't rejected the change.
      isFinal: ({ status, code }) =>
        status < 500 && status !== 401 && status !== 429 && !TEMPORARY_CODES.includes(code),
    }),
)

/** An action that is being carried out, and the promise for its result. */
interface Attempt {
  action: FileAction
  operation: Operation<PreparedFileWrite>
  deferred: PromiseWithResolvers<FileActionResult>
}

/** Carries out the changes that the page requests. Each is made once, even if the request is repeated. */
export class FileActions {
  readonly #files: FilesJmap

  constructor(files: FilesJmap) {
    files.checkWritable()
    this.#files = files
  }

  async save(action: unknown): Promise<FileActionResult> {
    const [outcome] = await this.#run([action])
    if (outcome?.status === 'fulfilled') return outcome.value
    throw outcome?.reason
  }

  /** Carries out several actions. Each succeeds or fails separately. */
  async saveAll(actions: unknown): Promise<FileActionOutcome[]> {
    if (!isFileActions(actions)) throw invalidAction(actions)
    const outcomes = await this.#run(actions)
    return outcomes.map((outcome) => {
      if (outcome.status === 'fulfilled') return outcome.value
      const error: unknown = outcome.reason
      // If the rate limit is reached, the page repeats the whole request. Completed actions then return their result.
      if (!(error instanceof Failure) || error.status === 401 || error.code === 'RATE_LIMITED') throw error
      const { status, code, message } = error
      return { status, code, message }
    })
  }

  async #run(actions: unknown[]): Promise<PromiseSettledResult<FileActionResult>[]> {
    const journal = journalOf(this.#files.connection.session)
    const attempts: Attempt[] = []
    const results = actions.map(async (input) => {
      const action = this.#parse(input)
      return journal.run(action.operationId, [this.#files.account.id, action], (operation) => {
        const deferred = Promise.withResolvers<FileActionResult>()
        attempts.push({ action, operation, deferred })
        return deferred.promise
      })
    })
    const settled = Promise.allSettled(results)
    await this.#attempt(attempts)
    return settled
  }

  #parse(action: unknown): FileAction {
    if (!isFileAction(action)) throw invalidAction(action)
    // Two operations are the same if all properties that their kind uses are equal.
    const { kind, operationId } = action
    if (kind === 'delete') return { kind, operationId, id: action.id, revision: action.revision }
    // Whether the name is valid also depends on the current name of the item.
    const hasStoredName = kind === 'update' || kind === 'copy'
    const name = hasStoredName ? parseName(action.name) : parseAllowedName(this.#files, action.name)
    const place = { name, parentId: action.parentId }
    if (kind === 'folder') return { kind, operationId, ...place }
    if (kind === 'upload') return { kind, operationId, ...place, uploadId: action.uploadId }
    const { id, revision } = action
    return kind === 'replace'
      ? { kind, operationId, id, revision, ...place, uploadId: action.uploadId }
      : { kind, operationId, id, revision, ...place }
  }

  async #attempt(attempts: Attempt[]): Promise<void> {
    const isPending = await Promise.all(attempts.map((attempt) => this.#isStillNeeded(attempt)))
    const pending = new Map<FileChange, Attempt>()
    for (const attempt of attempts.filter((_, index) => isPending[index]))
      try {
        pending.set(this.#toFileChange(attempt), attempt)
      } catch (error) {
        attempt.deferred.reject(error)
      }
    if (pending.size === 0) return
    const writer = new FileWriter(this.#files, {
      onPrepared: (write) => {
        pending.get(write.change)!.operation.plan = write
      },
    })
    const changes = [...pending.keys()]
    const outcomes = await writer.saveAll(changes).catch((error: unknown) => changes.map(() => error))
    for (const [index, change] of changes.entries()) this.#settle(pending.get(change)!, change, outcomes[index])
  }

  /** Whether an action still has to be carried out. An earlier attempt may have succeeded. */
  async #isStillNeeded(attempt: Attempt): Promise<boolean> {
    const { plan } = attempt.operation
    if (!plan) return true
    try {
      const result = await new FileWriter(this.#files).recover(plan)
      if (result) attempt.deferred.resolve(result)
      return !result
    } catch (error) {
      const isCertain = error instanceof Failure && (error.status === 401 || error.code === 'FILES_CHANGED')
      attempt.deferred.reject(isCertain ? error : outcomeUnknown())
      return false
    }
  }

  #toFileChange({ action, operation }: Attempt): FileChange {
    if (operation.plan) return operation.plan.change
    return 'uploadId' in action ? { ...action, content: takeUpload(this.#files, action) } : action
  }

  #settle({ action, operation, deferred }: Attempt, change: FileChange, outcome: unknown): void {
    if (!(outcome instanceof Error)) return void deferred.resolve(outcome as FileActionResult)
    const isCertain = !(outcome instanceof Failure) || (outcome.status !== 401 && outcome.code !== UNCERTAIN_CODE)
    // The plan is only needed to find out whether the change was made.
    if (isCertain) delete operation.plan
    if (isCertain && 'uploadId' in action && 'content' in change) returnUpload(this.#files, action, change.content)
    deferred.reject(outcome)
  }
}

/** Returns the failure for an invalid action. */
function invalidAction(input: unknown): Failure {
  const { kind, operationId, id, revision, parentId } = objectOf(input)
  const needsItem = kind !== 'folder' && kind !== 'upload'
  if (!isUuid(operationId) || !KINDS.includes(String(kind)))
    return new Failure(400, 'INVALID_FILE_ACTION', 'Choose a valid file action.')
  if (needsItem && !(isId(id) && isRevision(revision)))
    return new Failure(400, 'INVALID_FILE_ACTION', 'Choose an item from the current folder.')
  if (kind !== 'delete' && !nullable(isId)(parentId)) return noDestination()
  return new Failure(400, 'INVALID_FILE_UPLOAD', 'Choose a file to upload first.')
}
