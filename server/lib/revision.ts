import { hash } from 'node:crypto'
import { type JsonObject, object } from '../../shared/lib/json.ts'

/** Names exactly what a user was shown: a later write quotes it, and a changed object has another. */
export function revisionOf(shown: unknown): string {
  return hash('sha256', JSON.stringify(shown))
}

export function isRevision(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

/** Compact JSON that is the same for the same content, in whatever order its members came. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(inFixedOrder(value)) ?? 'null'
}

/** Whether two values say the same; what is missing counts as null. */
export function same(a: unknown, b: unknown): boolean {
  return a === b || canonicalJson(a ?? null) === canonicalJson(b ?? null)
}

/** Numbers as names come first, as in every object; the others follow by their UTF-16 units. */
function inFixedOrder(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inFixedOrder)
  if (!object(value)) return value
  // Without a prototype "__proto__" is a name like any other.
  const sorted: JsonObject = Object.create(null)
  for (const name of Object.keys(value).sort()) sorted[name] = inFixedOrder(value[name])
  return sorted
}
