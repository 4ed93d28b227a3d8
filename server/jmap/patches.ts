import { type JsonObject, object } from '../../shared/json.ts'

/** A name as one step of a patch's path (RFC 6901). */
export function pointer(name: string): string {
  return name.replaceAll('~', '~0').replaceAll('/', '~1')
}

/** What the answer of a set call says of one object; nothing when it does not list it there. */
export function outcomeOf(
  answer: JsonObject,
  outcome: 'created' | 'updated' | 'notCreated' | 'notUpdated' | 'notDestroyed',
  id: string,
): { value: unknown } | undefined {
  const objects = answer[outcome]
  return object(objects) && Object.hasOwn(objects, id) ? { value: objects[id] } : undefined
}
