import { hash } from 'node:crypto'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'

/**
 * A hash of what a user is shown. The page sends it back with a change, which is rejected if the content has changed
 * since.
 */
export function revisionOf(content: unknown): string {
  return hash('sha256', JSON.stringify(content))
}

export function isRevision(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

/** Compact JSON with sorted members, so that equal content gives equal text. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(withSortedMembers(value)) ?? 'null'
}

/** Whether two values are equal as JSON. Undefined equals null. */
export function same(a: unknown, b: unknown): boolean {
  return a === b || canonicalJson(a ?? null) === canonicalJson(b ?? null)
}

/** Sorts by UTF-16 code units, except that JavaScript always puts integer names first. */
function withSortedMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSortedMembers)
  if (!isObject(value)) return value
  // Without a prototype, "__proto__" is an ordinary name.
  const sorted: JsonObject = Object.create(null)
  for (const name of Object.keys(value).sort()) sorted[name] = withSortedMembers(value[name])
  return sorted
}
