import { MethodError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject } from '../../shared/lib/json.ts'

type Replace = (key: string) => string

/** A value with every "#key" that stands for an id replaced; what holds ids is told by the members' names. */
export function replaceCreationIds<Value>(value: Value, replace: Replace): Value {
  return replaced(value, replace, '') as Value
}

function replaced(value: unknown, replace: Replace, name: string): unknown {
  if (typeof value === 'string') return name.endsWith('Id') && value.startsWith('#') ? replace(value.slice(1)) : value
  if (Array.isArray(value)) return value.map((member) => replaced(member, replace, ''))
  if (!isObject(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [replacedKey(key, replace, name), replaced(member, replace, key)]),
  )
}

/** Ids are keys too: in `mailboxIds: {"#key": true}` and in the pointer "mailboxIds/#key". */
function replacedKey(key: string, replace: Replace, name: string): string {
  if (name.endsWith('Ids') && key.startsWith('#')) return replace(key.slice(1))
  const [, path, reference] = /^(\w+Ids\/)#(.+)$/.exec(key) ?? []
  return path && reference ? path + replace(reference) : key
}

/** The keys of a create, so ordered that what others name comes before them. */
export function creationOrder(create: JsonObject, createdIds: ReadonlyMap<string, string>): string[] {
  const order: string[] = []
  const visit = (key: string, above: readonly string[]) => {
    if (order.includes(key)) return
    if (above.includes(key)) throw new MethodError('invalidArguments', `#${key} is created from itself.`)
    for (const needed of keysIn(create[key])) {
      if (Object.hasOwn(create, needed)) visit(needed, [...above, key])
      else if (!createdIds.has(needed)) throw unknownKey(needed)
    }
    order.push(key)
  }
  for (const key of Object.keys(create)) visit(key, [])
  return order
}

/** The same, where every key must be known by now. */
export function withKnownIds<Value>(value: Value, createdIds: ReadonlyMap<string, string>): Value {
  return replaceCreationIds(value, (key) => createdId(key, createdIds))
}

/** An id, where "#key" stands for what the client created under that key. */
export function knownId(id: string, createdIds: ReadonlyMap<string, string>): string {
  return id.startsWith('#') ? createdId(id.slice(1), createdIds) : id
}

function createdId(key: string, createdIds: ReadonlyMap<string, string>): string {
  const id = createdIds.get(key)
  if (id === undefined) throw unknownKey(key)
  return id
}

export const unknownKey = (key: string) =>
  new MethodError('invalidResultReference', `Nothing was created under the key ${key}.`)

export function keysIn(value: unknown): string[] {
  const keys: string[] = []
  replaceCreationIds(value, (key) => {
    keys.push(key)
    return key
  })
  return keys
}
