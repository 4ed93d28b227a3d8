/*
 * Sends a batch of prepared writes as one FileNode/set call and turns the reply into one result
 * per write, in the order of the input. Whether a write creates, updates or deletes follows from
 * which of its properties are set, and sending and parsing must decide this alike. When the call
 * depends on the state, that of the first write stands for the whole batch, so the writes must
 * have been prepared from the same read.
 */
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { deletedAccountIn } from '../../jmap/deleted-accounts.ts'
import { type GuardFailures, guardedWrite } from '../../jmap/guarded-write.ts'
import { isId } from '../../jmap/ids.ts'
import { outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { itemChanged, outcomeUnknown, type PreparedFileWrite, WriteConflict } from '../file-change.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { RENAME_DUPLICATES } from '../nested-access.ts'
import { DeletedAccountFailure } from './deleted-account.ts'

const REJECTIONS: Record<string, [code: string, message: string]> = {
  alreadyExists: ['FILE_EXISTS', 'An item with this name already exists here.'],
  nodeHasChildren: ['FILE_NOT_EMPTY', 'This folder is not empty. Move or remove its contents before deleting it.'],
  forbidden: ['FILE_PERMISSION', 'The server no longer allows this change.'],
  overQuota: ['FILE_QUOTA', 'This account does not have enough storage space.'],
  invalidProperties: ['INVALID_FILE_ACTION', 'The server rejected this name or destination.'],
}

/** Makes all writes with one request. Returns the id of each changed item, or why it was not confirmed. */
export async function sendWrites(
  { connection, account }: FilesJmap,
  writes: PreparedFileWrite[],
): Promise<(string | Failure)[]> {
  // If only the contents change, the file keeps its name, unless another program has created a second file with that
  // name.
  const nameOptions = writes.every(({ change }) => change.kind === 'replace') ? RENAME_DUPLICATES : { onExists: null }
  // A folder that still has contents is refused as nodeHasChildren instead of being deleted along
  // with them.
  const args: JsonObject = { onDestroyRemoveChildren: false, ...nameOptions }
  // Not needed to create items, since the mail server itself rejects a second one with the same name.
  if (writes.some(({ create, between }) => !create || between)) args.ifInState = writes[0]!.state
  // The index counts all writes, not just creations: for a deletion followed by an upload, the
  // upload is item1. parseOutcome rebuilds the same key from the same index.
  const create = writes.flatMap((write, index) => (write.create ? [[creationId(index), write.create]] : []))
  const update = writes.flatMap((write) => (write.update ? [[itemId(write), write.update]] : []))
  // A deletion is prepared as an empty object, so having neither create nor update marks it.
  const destroy = writes.flatMap((write) => (write.create || write.update ? [] : itemId(write)))
  if (create.length > 0) args.create = Object.fromEntries(create)
  if (update.length > 0) args.update = Object.fromEntries(update)
  if (destroy.length > 0) args.destroy = destroy
  const call = { method: 'FileNode/set', accountId: account.id, args, using: [FILES], callId: 'file-write' }
  const failures: GuardFailures = {
    changed: () => new WriteConflict(),
    noResponse: outcomeUnknown,
    // These errors refuse the call as a whole, while REJECTIONS covers single items.
    methodError: (type) =>
      ['forbidden', 'accountReadOnly'].includes(type)
        ? new Failure(403, 'FILE_PERMISSION', 'The server no longer allows this change.')
        : undefined,
  }
  const affected = { ids: writes.flatMap(({ between }) => between ?? []) }
  const response = await guardedWrite(connection, call, failures, affected)
  return writes.map((write, index) => parseOutcome(write, response, index))
}

const creationId = (index: number) => `item${index}`

/**
 * Check for create before calling this: new folders and uploads make it throw, and a copy would
 * give the id of its original.
 */
function itemId({ change }: PreparedFileWrite): string {
  if ('id' in change) return change.id
  throw new Error('A new item has no id yet.')
}

/** Returns the id of the changed item, or a failure if the mail server hasn't confirmed the change. */
function parseOutcome(write: PreparedFileWrite, response: JsonObject, index: number): string | Failure {
  const key = write.create ? creationId(index) : itemId(write)
  const rejection = outcomeOf(response, write.create ? 'notCreated' : write.update ? 'notUpdated' : 'notDestroyed', key)
  if (rejection) {
    const deletedId = deletedAccountIn(rejection.value)
    if (deletedId) return new DeletedAccountFailure(deletedId)
    const type = isObject(rejection.value) ? String(rejection.value.type) : ''
    // Another program has just deleted it.
    if (type === 'notFound') return itemChanged()
    const [code, message] = REJECTIONS[type] ?? [
      'FILE_REJECTED',
      'The server rejected this change. Refresh and check the item.',
    ]
    return new Failure(409, code, message)
  }
  // The key was made up for this call, so the real id must come from the reply. Without a valid
  // one, the item may still exist.
  if (write.create) {
    const created = outcomeOf(response, 'created', key)?.value
    return isObject(created) && isId(created.id) ? created.id : outcomeUnknown()
  }
  // Only the presence of an entry counts, because JMAP allows null as the value of a successful
  // update.
  const isDone = write.update
    ? outcomeOf(response, 'updated', key) !== undefined
    : Array.isArray(response.destroyed) && response.destroyed.includes(key)
  // Neither rejected nor confirmed means that the write may or may not have happened.
  return isDone ? key : outcomeUnknown()
}
