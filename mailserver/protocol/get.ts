import { MethodError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Context } from './context.ts'
import { resolveId } from './creation-ids.ts'
import { LIMITS } from './limits.ts'

interface ObjectSource<Item extends { id: string }> {
  find: (id: string) => Item | undefined
  all: () => readonly Item[]
  /** The properties that come when none are named. */
  defaults: readonly string[]
  /** One property's value; undefined leaves it out. `id` is the one that was asked for. */
  value: (item: Item, property: string, id: string) => unknown
  /** An id that is asked again is "not found" the second time. */
  findsIdOnce?: boolean
}

/** The list and notFound of every get method. */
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
