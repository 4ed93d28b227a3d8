import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context } from './context.ts'
import { resolveId } from './creation-ids.ts'
import { LIMITS } from './limits.ts'

interface ObjectSource<Item extends { id: string }> {
  find: (id: string) => Item | undefined
  all: () => readonly Item[]
  /** The properties that are returned if the request lists none. */
  defaults: readonly string[]
  /** Returns the value of a property, or undefined to leave it out. `id` is the requested id. */
  value: (item: Item, property: string, id: string) => unknown
  /** Whether an id that is requested twice is in `notFound` the second time. */
  findsIdOnce?: boolean
}

/** Returns the `list` and `notFound` of a get method. */
export function getObjects<Item extends { id: string }>(
  args: JsonObject,
  { createdIds }: Context,
  source: ObjectSource<Item>,
) {
  const ids = args.ids as string[] | null | undefined
  const items = ids ? [] : source.all()
  if ((ids ?? items).length > LIMITS.maxObjectsInGet) throw new MethodError('requestTooLarge', 'Too many ids.')
  const list: JsonObject[] = []
  const notFound: string[] = []
  const properties = new Set(['id', ...((args.properties as string[] | null | undefined) ?? source.defaults)])
  const addToList = (item: Item, id = item.id) => {
    const object: JsonObject = {}
    for (const property of properties) {
      const value = source.value(item, property, id)
      if (value !== undefined) object[property] = value
    }
    list.push(object)
  }
  for (const item of items) addToList(item)
  const seen = new Set<string>()
  for (const requestedId of ids ?? []) {
    const id = resolveId(requestedId, createdIds)
    const item = source.findsIdOnce && seen.has(id) ? undefined : source.find(id)
    seen.add(id)
    if (item) addToList(item, id)
    else notFound.push(id)
  }
  return { list, notFound }
}
