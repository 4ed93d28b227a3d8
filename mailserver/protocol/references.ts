/*
 * Replaces arguments such as #ids with values from the responses to earlier calls. A reference
 * gives a call id, a method name and a path, and the path is followed step by step through the
 * arguments of that response. A reference that leads nowhere throws, so a method never runs with a
 * gap in its arguments.
 */
import { type JsonObject, object } from '../../shared/json.ts'
import { MethodError } from './errors.ts'
import type { Invocation } from './request.ts'

/** Only these arguments can point into an earlier answer. */
const referable = ['ids', 'properties', 'destroy', 'emailIds']

export function resolveReferences(args: JsonObject, earlier: readonly Invocation[]): JsonObject {
  const resolved = { ...args }
  for (const name of referable) {
    const reference = args[`#${name}`]
    if (reference === undefined) continue
    if (args[name] !== undefined) throw new MethodError('invalidArguments', `${name} is given twice.`)
    delete resolved[`#${name}`]
    resolved[name] = lookUp(reference, earlier)
  }
  return resolved
}

function lookUp(reference: unknown, earlier: readonly Invocation[]): unknown {
  const { resultOf, name, path } = object(reference) ? reference : {}
  const found = earlier.find(([, , callId]) => callId === resultOf)
  // The name must match as well as the call id, so an error response in place of the expected one
  // doesn't resolve.
  if (found?.[0] !== name || typeof path !== 'string') throw unresolved(reference)
  const value = evaluate(found![1], path.split('/').slice(1))
  if (value === undefined) throw unresolved(reference)
  return value
}

const unresolved = (reference: unknown) =>
  new MethodError('invalidResultReference', `Nothing is at ${JSON.stringify(reference)}.`)

/** A JSON pointer in which "*" stands for each member of a list, joined to one list. */
function evaluate(value: unknown, [step, ...rest]: string[]): unknown {
  if (step === undefined) return value
  if (Array.isArray(value) && step === '*') {
    const found = value.map((member) => evaluate(member, rest))
    // If two members yield [a, b] and [c], the result is [a, b, c]. One member without a value
    // makes the whole reference fail.
    return found.includes(undefined) ? undefined : found.flat()
  }
  const key = unescapePointer(step)
  if (Array.isArray(value)) return /^\d+$/.test(key) ? evaluate(value[Number(key)], rest) : undefined
  return object(value) && Object.hasOwn(value, key) ? evaluate(value[key], rest) : undefined
}

export function unescapePointer(step: string): string {
  // The order matters: ~01 must become ~1, but replacing ~0 first would turn it into a slash.
  return step.replaceAll('~1', '/').replaceAll('~0', '~')
}
