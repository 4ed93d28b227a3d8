import { type JsonObject, object } from '../../../shared/json.ts'

/** An event without members that its server writes itself, and without nulls, which say no more than their absence. */
export function withoutMembers<T>(value: T, names: readonly string[]): T
export function withoutMembers(value: unknown, names: readonly string[]): unknown {
  if (Array.isArray(value)) return value.map((each) => withoutMembers(each, names))
  if (!object(value)) return value
  const kept = Object.entries(value).filter(([name, member]) => member !== null && !names.includes(name))
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutMembers(member, names)])) as JsonObject
}
