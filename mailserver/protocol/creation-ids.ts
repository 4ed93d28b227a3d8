import { MethodError } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'

type Replace = (key: string) => string

/** Replaces creation ids ("#key") in a value. They are in members whose names end in "Id" or "Ids". */
export function replaceCreationIds<Value>(value: Value, replace: Replace): Value {
  return replaceIn(value, replace, '') as Value
}

function replaceIn(value: unknown, replace: Replace, name: string): unknown {
  if (typeof value === 'string') return name.endsWith('Id') && value.startsWith('#') ? replace(value.slice(1)) : value
  if (Array.isArray(value)) return value.map((member) => replaceIn(member, replace, ''))
  if (!isObject(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [replaceInKey(key, replace, name), replaceIn(member, replace, key)]),
  )
}

/** Replaces creation ids in keys, as in `mailboxIds: {"#key": true}` and in the pointer "mailboxIds/#key". */
function replaceInKey(key: string, replace: Replace, name: string): string {
  if (name.endsWith('Ids') && key.startsWith('#')) return replace(key.slice(1))
  const [, path, reference] = /^(\w+Ids\/)#(.+)$/.exec(key) ?? []
  return path && reference ? path + replace(reference) : key
}

/** Returns the keys of a `create` argument. Objects come after those that they refer to. */
export function creationOrder(create: JsonObject, createdIds: ReadonlyMap<string, string>): string[] {
  const order: string[] = []
  const visit = (key: string, ancestors: readonly string[]) => {
    if (order.includes(key)) return
    if (ancestors.includes(key)) throw new MethodError('invalidArguments', `#${key} is created from itself.`)
    for (const dependency of findCreationIds(create[key])) {
      if (Object.hasOwn(create, dependency)) visit(dependency, [...ancestors, key])
      else if (!createdIds.has(dependency)) throw unknownCreationId(dependency)
    }
    order.push(key)
  }
  for (const key of Object.keys(create)) visit(key, [])
  return order
}

/** Replaces creation ids with the ids of the created objects. Throws for unknown ones. */
export function resolveCreationIds<Value>(value: Value, createdIds: ReadonlyMap<string, string>): Value {
  return replaceCreationIds(value, (key) => requireCreatedId(key, createdIds))
}

/** Returns an id. "#key" is the id of the object that was created with this key. */
export function resolveId(id: string, createdIds: ReadonlyMap<string, string>): string {
  return id.startsWith('#') ? requireCreatedId(id.slice(1), createdIds) : id
}

function requireCreatedId(key: string, createdIds: ReadonlyMap<string, string>): string {
  const id = createdIds.get(key)
  if (id === undefined) throw unknownCreationId(key)
  return id
}

export const unknownCreationId = (key: string) =>
  new MethodError('invalidResultReference', `Nothing was created under the key ${key}.`)

export function findCreationIds(value: unknown): string[] {
  const creationIds: string[] = []
  replaceCreationIds(value, (key) => {
    creationIds.push(key)
    return key
  })
  return creationIds
}
