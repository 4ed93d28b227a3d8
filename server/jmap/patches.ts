import type { JsonObject } from '../../shared/json.ts'

/** A patch that sets whole members, whatever they are called: mail servers read each name in it as a path. */
export function memberPatch(members: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(members).map(([name, value]) => [pointer(name), value]))
}

/** A name as one step of a patch's path (RFC 6901). */
export function pointer(name: string): string {
  return name.replaceAll('~', '~0').replaceAll('/', '~1')
}
