import type { JsonObject } from '../../shared/lib/json.ts'
import { pointer } from '../../shared/lib/json-pointer.ts'

/** A patch that sets whole members, whatever they are called: mail servers read each name in it as a path. */
export function memberPatch(members: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(members).map(([name, value]) => [pointer(name), value]))
}
