import { type JsonObject, object } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { invalidProperties } from './errors.ts'

/** An object after a patch whose keys are JSON pointers of any depth; null removes what a pointer names. */
export function pointerPatched(before: JsonObject, patch: JsonObject): JsonObject {
  const after = structuredClone(before)
  for (const [pointer, value] of Object.entries(patch)) {
    const steps = pointer.split('/').map(unescapePointer)
    const last = steps.pop()!
    const parent = steps.reduce<unknown>((inner, step) => (object(inner) ? inner[step] : undefined), after)
    // Lists are only replaced whole, and no parent is made on the way.
    if (!object(parent)) throw invalidProperties('The pointer leads nowhere.', pointer)
    if (value === null) delete parent[last]
    else parent[last] = structuredClone(value)
  }
  return after
}
