/*
 * Fills in arguments of a method call that point into the responses of earlier calls. Each
 * reference is matched to a response by call id and method name, then its path is followed through
 * the arguments of that response. Whatever can't be found ends in a `MethodError`, so a call
 * doesn't run with a missing value.
 */
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { MethodError } from './errors.ts'

/** A method call or response (RFC 8620, section 3.2). */
export type Invocation = [name: string, args: JsonObject, callId: string]

/** Replaces result references such as "#ids" with values from earlier responses (RFC 8620, section 3.7). */
export function resolveReferences(
  args: JsonObject,
  earlier: readonly Invocation[],
  isReferable = (_name: string) => true,
): JsonObject {
  const resolved = { ...args }
  for (const [key, reference] of Object.entries(args)) {
    const name = key.slice(1)
    if (!key.startsWith('#') || !isReferable(name)) continue
    if (args[name] !== undefined) throw new MethodError('invalidArguments', `${name} is given twice.`)
    delete resolved[key]
    resolved[name] = resolveReference(reference, earlier)
  }
  return resolved
}

function resolveReference(reference: unknown, earlier: readonly Invocation[]): unknown {
  const { resultOf, name, path } = objectOf(reference)
  const response = earlier.find(([, , callId]) => callId === resultOf)
  // The name must match too: a failed call answers with the name "error", so references to it are
  // rejected.
  if (response?.[0] !== name || typeof path !== 'string') throw unresolved(reference)
  const value = evaluatePointer(response![1], path.split('/').slice(1))
  if (value === undefined) throw unresolved(reference)
  return value
}

const unresolved = (reference: unknown) =>
  new MethodError('invalidResultReference', `There is no value at ${JSON.stringify(reference)}.`)

/** Evaluates a JSON pointer in which "*" means all items of an array. */
function evaluatePointer(value: unknown, [token, ...rest]: string[]): unknown {
  if (token === undefined) return value
  if (Array.isArray(value) && token === '*') {
    const values = value.map((item) => evaluatePointer(item, rest))
    // One item without the value makes the whole reference fail. Lists are joined by one level:
    // [["a", "b"], ["c"]] becomes ["a", "b", "c"].
    return values.includes(undefined) ? undefined : values.flat()
  }
  const key = unescapePointer(token)
  if (Array.isArray(value)) return /^\d+$/.test(key) ? evaluatePointer(value[Number(key)], rest) : undefined
  // Only own members count, so a path such as "/constructor" doesn't reach inherited ones.
  return isObject(value) && Object.hasOwn(value, key) ? evaluatePointer(value[key], rest) : undefined
}
