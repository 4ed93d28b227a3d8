import { invalidProperties, MethodError, SetError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Context } from './context.ts'
import { creationOrder, findCreationIds, replaceCreationIds, resolveId, unknownCreationId } from './creation-ids.ts'
import { LIMITS } from './limits.ts'

interface ObjectWriter {
  type: string
  /** Some types accept an outdated `ifInState`. They return no old state, and a new one only if something changed. */
  ignoresState?: boolean
  /** Some types don't resolve creation ids of earlier calls, neither in properties nor for the objects to update. */
  ignoresCreationIds?: boolean
  /** Creates an object and returns the properties that the client doesn't know yet: the id at least. */
  create: (properties: JsonObject) => JsonObject & { id: string }
  /** Changes an object and returns the properties that the server has changed in addition, if any. */
  update: (id: string, patch: JsonObject) => JsonObject | undefined
  destroy: (id: string) => void
}

/** Runs a set method: first all creates, then updates, then destroys. If one fails, the others still run. */
export function setObjects(args: JsonObject, context: Context, account: Account, writer: ObjectWriter): JsonObject {
  const { createdIds } = context
  const create = (args.create ?? {}) as JsonObject
  const update = (args.update ?? {}) as JsonObject
  const destroy = ((args.destroy ?? []) as string[]).map((id) => resolveId(id, createdIds))
  const oldState = account.journal.state(writer.type)
  if (!writer.ignoresState) checkState(args.ifInState, oldState)
  if (Object.keys(create).length + Object.keys(update).length + destroy.length > LIMITS.maxObjectsInSet) {
    throw new MethodError('requestTooLarge', 'Too many objects.')
  }
  const order = writer.ignoresCreationIds ? Object.keys(create) : creationOrder(create, createdIds)
  const unknownId = writer.ignoresCreationIds
    ? undefined
    : findCreationIds(update).find((key) => !createdIds.has(key) && !Object.hasOwn(create, key))
  if (unknownId !== undefined) throw unknownCreationId(unknownId)

  const resolve = (value: unknown) => {
    if (!isObject(value)) throw invalidProperties('Not an object.')
    if (writer.ignoresCreationIds) return value
    return replaceCreationIds(value, (key) => {
      const id = createdIds.get(key)
      if (id === undefined) throw invalidProperties(`#${key} was not created.`)
      return id
    })
  }
  const creates = runEach(order, (key) => {
    const created = writer.create(resolve(create[key]))
    createdIds.set(key, created.id)
    return created
  })
  const updates = runEach(Object.keys(update), (key) => {
    const id = writer.ignoresCreationIds ? key : resolveId(key, createdIds)
    if (destroy.includes(id)) throw new SetError('willDestroy', 'The object is destroyed in the same call.')
    const { id: newId = id, ...patch } = resolve(update[key])
    if (newId !== id) throw invalidProperties('An id cannot change.', 'id')
    return writer.update(id, patch) ?? null
  })
  const destroys = runEach(destroy, writer.destroy)
  const newState = account.journal.state(writer.type)
  return {
    accountId: account.id,
    ...(writer.ignoresState ? {} : { oldState }),
    ...(writer.ignoresState && newState === oldState ? {} : { newState }),
    ...unlessEmpty('created', creates.done),
    ...unlessEmpty('notCreated', creates.failed),
    ...unlessEmpty('updated', updates.done),
    ...unlessEmpty('notUpdated', updates.failed),
    ...(destroys.done.size > 0 ? { destroyed: [...destroys.done.keys()] } : {}),
    ...unlessEmpty('notDestroyed', destroys.failed),
  }
}

export function checkState(expected: unknown, state: string): void {
  if (typeof expected === 'string' && expected !== state) {
    throw new MethodError('stateMismatch', `The state is now ${state}.`)
  }
}

/** Calls a function for each key. If one call fails, the others still run. */
export function runEach<Result>(keys: readonly string[], work: (key: string) => Result) {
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

/** Returns an object with one member, or an empty object if that member would be empty. */
export function unlessEmpty(name: string, members: ReadonlyMap<string, unknown>): JsonObject {
  return members.size > 0 ? { [name]: Object.fromEntries(members) } : {}
}
