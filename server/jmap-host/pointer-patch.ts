import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { invalidProperties } from './errors.ts'

/** Applies a `PatchObject` (RFC 8620, section 5.3) to a copy of an object. A value of null removes the member. */
export function applyPointerPatch(original: JsonObject, patch: JsonObject): JsonObject {
  const patched = structuredClone(original)
  for (const [pointer, value] of Object.entries(patch)) {
    const names = pointer.split('/').map(unescapePointer)
    const last = names.pop()!
    const parent = names.reduce<unknown>((value, name) => (isObject(value) ? value[name] : undefined), patched)
    // A pointer must not lead into an array, and all its parents must exist.
    if (!isObject(parent)) throw invalidProperties('The pointer refers to something that does not exist.', pointer)
    if (value === null) delete parent[last]
    else parent[last] = structuredClone(value)
  }
  return patched
}
