import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Context } from './context.ts'
import { creationOrder, keysIn, knownId, replaceCreationIds, unknownKey } from './creation-ids.ts'
import { LIMITS } from './limits.ts'

interface Writer {
  type: string
  /** Some types let a stale `ifInState` pass, and tell no old state, nor a new one when nothing changed. */
  ignoresState?: boolean
  /** Some types know no "#key" of earlier creates, neither in what is written nor for what is updated. */
  ignoresKeys?: boolean
  /** Makes an object and answers what the client does not know of it: the id at least. */
  create: (given: JsonObject) => JsonObject & { id: string }
  /** Changes an object and answers what else changed, or nothing. */
  update: (id: string, patch: JsonObject) => JsonObject | undefined
  destroy: (id: string) => void
}

/** The frame of every set method: first all creates, then updates, then destroys, each on its own. */
export function setObjects(args: JsonObject, context: Context, account: Account, writer: Writer): JsonObject {
  const { createdIds } = context
  const create = (args.create ?? {}) as JsonObject
  const update = (args.update ?? {}) as JsonObject
  const destroy = ((args.destroy ?? []) as string[]).map((id) => knownId(id, createdIds))
  const oldState = account.journal.state(writer.type)
  if (!writer.ignoresState) checkState(args.ifInState, oldState)
  if (Object.keys(create).length + Object.keys(update).length + destroy.length > LIMITS.maxObjectsInSet) {
    throw new MethodError('requestTooLarge', 'Too many objects.')
  }
  const order = writer.ignoresKeys ? Object.keys(create) : creationOrder(create, createdIds)
  const unknown = writer.ignoresKeys
    ? undefined
    : keysIn(update).find((key) => !createdIds.has(key) && !Object.hasOwn(create, key))
  if (unknown !== undefined) throw unknownKey(unknown)

  const resolved = (given: unknown) => {
    if (!isObject(given)) throw invalidProperties('Not an object.')
    if (writer.ignoresKeys) return given
    return replaceCreationIds(given, (key) => {
      const id = createdIds.get(key)
      if (id === undefined) throw invalidProperties(`#${key} was not created.`)
      return id
    })
  }
  const creates = outcomes(order, (key) => {
    const made = writer.create(resolved(create[key]))
    createdIds.set(key, made.id)
    return made
  })
  const updates = outcomes(Object.keys(update), (key) => {
    const id = writer.ignoresKeys ? key : knownId(key, createdIds)
    if (destroy.includes(id)) throw new SetError('willDestroy', 'The object is destroyed in the same call.')
    const { id: givenId = id, ...patch } = resolved(update[key])
    if (givenId !== id) throw invalidProperties('An id cannot change.', 'id')
    return writer.update(id, patch) ?? null
  })
  const destroys = outcomes(destroy, writer.destroy)
  const newState = account.journal.state(writer.type)
  return {
    accountId: account.id,
    ...(writer.ignoresState ? {} : { oldState }),
    ...(writer.ignoresState && newState === oldState ? {} : { newState }),
    ...filled('created', creates.done),
    ...filled('notCreated', creates.failed),
    ...filled('updated', updates.done),
    ...filled('notUpdated', updates.failed),
    ...(destroys.done.size > 0 ? { destroyed: [...destroys.done.keys()] } : {}),
    ...filled('notDestroyed', destroys.failed),
  }
}

export function checkState(wanted: unknown, state: string): void {
  if (typeof wanted === 'string' && wanted !== state) {
    throw new MethodError('stateMismatch', `The state is ${state} by now.`)
  }
}

/** Does something for each key; one that fails does not stop the others. */
export function outcomes<Result>(keys: readonly string[], work: (key: string) => Result) {
  const done = new Map<string, Result>()
  const failed = new Map<string, JsonObject>()
  for (const key of keys) {
    try {
      done.set(key, work(key))
    } catch (error) {
      if (!(error instanceof SetError)) throw error
      failed.set(key, error.details)
    }
  }
  return { done, failed }
}

/** An answer leaves out what would be empty. */
export function filled(name: string, members: ReadonlyMap<string, unknown>): JsonObject {
  return members.size > 0 ? { [name]: Object.fromEntries(members) } : {}
}
