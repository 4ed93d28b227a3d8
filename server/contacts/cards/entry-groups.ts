import { type JsonObject, object, objectOf } from '../../../shared/lib/json.ts'
import { unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { COLLECTIONS, FURTHER_COLLECTIONS } from './card-members.ts'

const ENTRIES = [...COLLECTIONS, ...FURTHER_COLLECTIONS]

/** The group in which the vCard of a card wrote a member of an entry, beside its label for example. */
export function originGroup(origin: unknown): string {
  const { group } = objectOf(objectOf(origin).parameters)
  return typeof group === 'string' ? group : ''
}

export function withOriginGroup(origin: unknown, group: string | undefined): unknown {
  if (group === undefined) return origin
  const { parameters, ...rest } = objectOf(origin)
  return { ...rest, parameters: { ...objectOf(parameters), group } }
}

/** The entries that stand in each group, as the paths of their origins begin. */
export function entriesByGroup(origins: JsonObject): Map<string, string[]> {
  const groups = new Map<string, string[]>()
  for (const path of Object.keys(origins).sort()) {
    const [map = '', id = ''] = path.split('/')
    const group = originGroup(origins[path])
    const entries = groups.get(group) ?? []
    if (group && ENTRIES.includes(map) && !entries.includes(`${map}/${id}`))
      groups.set(group, [...entries, `${map}/${id}`])
  }
  return groups
}

/**
 * Some programs write several entries in one group, with one label for all. The mail server gives it to one of them, and
 * to another one after the next write: here each has it, in a group of its own.
 */
export function withSharedLabels<Card extends JsonObject>(card: Card): Card {
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const origins = { ...objectOf(convertedProperties) }
  const shared = [...entriesByGroup(origins)].filter(
    ([, entries]) => entries.length > 1 && entries.some((entry) => Object.hasOwn(origins, `${entry}/label`)),
  )
  if (shared.length === 0) return card
  const maps: JsonObject = Object.fromEntries(ENTRIES.filter((map) => object(card[map])).map((map) => [map, card[map]]))
  for (const [group, entries] of shared) {
    const places = entries.map((entry) => entry.split('/').map(unescapePointer) as [string, string])
    const { label } = places.map(([map, id]) => objectOf(objectOf(maps[map])[id])).find(({ label }) => label)!
    // An address comes first, and stays in the group: phones write its country there, too.
    for (const [index, entry] of entries.entries()) {
      const [map, id] = places[index]!
      maps[map] = { ...objectOf(maps[map]), [id]: { label, ...objectOf(objectOf(maps[map])[id]) } }
      origins[`${entry}/label`] = { name: 'x-ablabel' }
      for (const path of Object.keys(origins))
        if (path.startsWith(`${entry}/`))
          origins[path] = withOriginGroup(origins[path], index === 0 ? group : `${group}-${index}`)
    }
  }
  return { ...card, ...maps, vCard: { ...others, convertedProperties: origins } }
}
