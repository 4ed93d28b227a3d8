import type { JsonObject } from '../../shared/lib/json.ts'
import { escapePointer } from '../../shared/lib/json-pointer.ts'

/**
 * A patch that replaces whole members. Names are escaped, since the keys of a `PatchObject` are paths (RFC 8620,
 * section 5.3).
 */
export function memberPatch(members: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(members).map(([name, value]) => [escapePointer(name), value]))
}
