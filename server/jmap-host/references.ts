import { type JsonObject, object } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { MethodError } from './errors.ts'

/** A method call, or the answer to one. */
export type Invocation = [name: string, args: JsonObject, callId: string]

/** The arguments, with those taken from earlier answers that "#ids" and the like point to (RFC 8620, section 3.7). */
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
    resolved[name] = lookUp(reference, earlier)
  }
  return resolved
}

function lookUp(reference: unknown, earlier: readonly Invocation[]): unknown {
  const { resultOf, name, path } = object(reference) ? reference : {}
  const found = earlier.find(([, , callId]) => callId === resultOf)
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
    return found.includes(undefined) ? undefined : found.flat()
  }
  const key = unescapePointer(step)
  if (Array.isArray(value)) return /^\d+$/.test(key) ? evaluate(value[Number(key)], rest) : undefined
  return object(value) && Object.hasOwn(value, key) ? evaluate(value[key], rest) : undefined
}
