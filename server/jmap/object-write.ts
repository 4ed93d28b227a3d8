import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { deletedAccountIn, withoutAccess } from './deleted-accounts.ts'
import { type Basis, type GuardFailures, guardedWrite } from './guarded-write.ts'
import { isId } from './ids.ts'
import { outcomeOf } from './responses.ts'

const CREATION_ID = 'new'
/**
 * The types for which `overQuota` means that the account is full. For others it means that there are too many of them.
 */
const STORAGE_TYPES = ['Email', 'ContactCard', 'CalendarEvent']
const ACCOUNT_FULL =
  'This account is full, so the mail server did not save this. Delete what you no longer need, empty the trash with another mail program, then try again.'

/** The objects that a write is about. */
export interface WriteTarget {
  /** "Email" for `Email/set`. */
  type: string
  /** The capabilities in addition to the core. */
  using: string[]
  accountId: string
  /**
   * The earliest state at which anything was read that the write is based on. Not needed to create an object if the
   * mail server itself rejects a second one with the same name or uid.
   */
  state?: string
  basis?: Basis
  /** Other arguments of the `/set` call. */
  options?: JsonObject
  /** In milliseconds. For large messages, which the bridge uploads to the provider before it responds. */
  timeout?: number
}

/** The failures that users see if a write doesn't succeed, or if that is unknown. */
export interface WriteFailures extends GuardFailures {
  /** The server has rejected the change to the object with this `SetError`. */
  rejected: (error: JsonObject) => Failure
  /** The response doesn't mention the object. By default the same as `unconfirmed`. */
  notListed?: () => Failure
}

export interface WriteResult {
  id: string
  /** The state after the write. */
  state: unknown
  /** Properties that the server has set to other values than requested, if it reports them for an update. */
  serverSet?: JsonObject
}

/** Creates an object. Like the functions below, it either succeeds or throws one of the failures. */
export async function createObject(
  connection: JmapConnection,
  target: WriteTarget,
  properties: JsonObject,
  failures: WriteFailures,
): Promise<WriteResult> {
  const response = await write(connection, target, { create: { [CREATION_ID]: properties } }, failures)
  const created = outcomeOf(response, 'created', CREATION_ID)?.value
  if (isObject(created) && isId(created.id)) return { id: created.id, state: response.newState }
  const rejection = outcomeOf(response, 'notCreated', CREATION_ID)
  const deletedId = deletedAccountIn(rejection?.value)
  const corrected = deletedId && withoutAccess(properties, deletedId)
  if (corrected) return createObject(connection, target, corrected, failures)
  throw writeFailure(rejection, failures, target.type)
}

export async function updateObject(
  connection: JmapConnection,
  target: WriteTarget,
  id: string,
  patch: JsonObject,
  failures: WriteFailures,
): Promise<WriteResult> {
  const results = await updateObjects(connection, target, { [id]: patch }, failures)
  const result = results.get(id)!
  if (result instanceof Failure) throw result
  return result
}

/** Updates several objects with one call. Returns a result or a failure for each. */
export async function updateObjects(
  connection: JmapConnection,
  target: WriteTarget,
  patches: Record<string, JsonObject>,
  failures: WriteFailures,
): Promise<Map<string, WriteResult | Failure>> {
  const response = await write(connection, target, { update: patches }, failures)
  const results = new Map(
    Object.keys(patches).map((id): [string, WriteResult | Failure] => {
      const updated = outcomeOf(response, 'updated', id)
      if (!updated) return [id, writeFailure(outcomeOf(response, 'notUpdated', id), failures, target.type)]
      return [id, { id, state: response.newState, ...(isObject(updated.value) && { serverSet: updated.value }) }]
    }),
  )
  const correctedPatches = Object.entries(patches).flatMap(([id, patch]) => {
    const deletedId = deletedAccountIn(outcomeOf(response, 'notUpdated', id)?.value)
    const corrected = deletedId && withoutAccess(patch, deletedId)
    return corrected ? [[id, corrected] as const] : []
  })
  if (correctedPatches.length === 0) return results
  return new Map([
    ...results,
    ...(await updateObjects(connection, target, Object.fromEntries(correctedPatches), failures)),
  ])
}

export async function destroyObject(
  connection: JmapConnection,
  target: WriteTarget,
  id: string,
  failures: WriteFailures,
  options: JsonObject = {},
): Promise<WriteResult> {
  const response = await write(connection, target, { ...options, destroy: [id] }, failures)
  if (Array.isArray(response.destroyed) && response.destroyed.includes(id)) return { id, state: response.newState }
  throw writeFailure(outcomeOf(response, 'notDestroyed', id), failures)
}

/**
 * Sends only the options of a target, such as `onSuccessSetIsDefault`. The response doesn't confirm them, so read the
 * objects again to see whether it worked.
 */
export async function writeOptions(
  connection: JmapConnection,
  target: WriteTarget,
  failures: WriteFailures,
): Promise<void> {
  await write(connection, target, {}, failures)
}

function write(
  connection: JmapConnection,
  { type, using, accountId, state, basis, options, timeout }: WriteTarget,
  change: JsonObject,
  failures: WriteFailures,
): Promise<JsonObject> {
  const args = { ...(state !== undefined && { ifInState: state }), ...options, ...change }
  const call = { method: `${type}/set`, accountId, args, using, callId: 'write', timeout }
  // Some servers can't change every type of object. Cyrus, for example, doesn't store the names of senders.
  const methodError = (error: string) =>
    failures.methodError?.(error) ?? (error === 'unknownMethod' ? failures.rejected({ type: error }) : undefined)
  return guardedWrite(connection, call, { ...failures, methodError }, basis)
}

/** The failure for an object that the response doesn't confirm, or for which it contains a `SetError`. */
export function writeFailure(error: { value: unknown } | undefined, failures: WriteFailures, type?: string): Failure {
  if (!error) return (failures.notListed ?? failures.unconfirmed ?? failures.noResponse)()
  const setError = objectOf(error.value)
  if (isConflict(setError)) return failures.changed()
  const failure = failures.rejected(setError)
  if (setError.type === 'overQuota' && STORAGE_TYPES.includes(type ?? '')) failure.message = ACCOUNT_FULL
  return failure
}

/** Whether somebody else changed the object at the same moment. Stalwart reports that as a missing permission. */
function isConflict({ type, description }: JsonObject): boolean {
  return type === 'forbidden' && String(description).startsWith('Another process modified')
}
