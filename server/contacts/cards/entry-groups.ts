import { type JsonObject, isObject, asObject } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { ALL_COLLECTIONS } from './card-members.ts'

/** The group in which the vCard of a card wrote a member of an entry, beside its label for example. */
export function originGroup(origin: unknown): string {
  const { group } = asObject(asObject(origin).parameters)
  return typeof group === 'string' ? group : ''
}

export function withOriginGroup(origin: unknown, group: string | undefined): unknown {
  if (group === undefined) return origin
  const { parameters, ...rest } = asObject(origin)
  return { ...rest, parameters: { ...asObject(parameters), group } }
}

/** The entries that stand in each group, as the paths of their origins begin. */
export function entriesByGroup(origins: JsonObject): Map<string, Set<string>> {
  const groups = new Map<string, Set<string>>()
  for (const path of Object.keys(origins).sort()) {
    const group = originGroup(origins[path])
    if (group && ALL_COLLECTIONS.includes(path.split('/', 1)[0]!))
      groups.getOrInsertComputed(group, () => new Set()).add(entryOf(path))
  }
  return groups
}

const entryOf = (path: string) => path.split('/', 2).join('/')

/**
 * Some programs write several entries in one group, with one label for all. The mail server gives it to one of them, and
 * to another one after the next write: here each has it, in a group of its own.
 */
export function withSharedLabels<Card extends JsonObject>(card: Card): Card {
  const { convertedProperties, ...others } = asObject(card.vCard)
  const origins = asObject(convertedProperties)
  const labelled = new Map<string, { label: unknown; group: string }>()
  for (const [group, entries] of entriesByGroup(origins)) {
    const isShared = entries.size > 1 && [...entries].some((entry) => Object.hasOwn(origins, `${entry}/label`))
    const label = isShared && [...entries].map((entry) => labelAt(card, entry)).find(Boolean)
    if (!label) continue
    // An address comes first, and stays in the group: phones write its country there, too.
    for (const [index, entry] of [...entries].entries())
      labelled.set(entry, { label, group: index === 0 ? group : `${group}-${index}` })
  }
  if (labelled.size === 0) return card

  const maps = ALL_COLLECTIONS.filter((map) => isObject(card[map])).map((map) => {
    const entries = Object.entries(asObject(card[map])).map(([id, entry]) => {
      const { label } = labelled.get(`${map}/${escapePointer(id)}`) ?? {}
      return [id, label ? { label, ...asObject(entry) } : entry]
    })
    return [map, Object.fromEntries(entries)]
  })
  const labels = Array.from(labelled.keys(), (entry) => [`${entry}/label`, { name: 'x-ablabel' }])
  const written = Object.entries({ ...origins, ...Object.fromEntries(labels) }).map(([path, origin]) => [
    path,
    withOriginGroup(origin, labelled.get(entryOf(path))?.group),
  ])
  return {
    ...card,
    ...Object.fromEntries(maps),
    vCard: { ...others, convertedProperties: Object.fromEntries(written) },
  }
}

function labelAt(card: JsonObject, entry: string): unknown {
  const [map = '', id = ''] = entry.split('/').map(unescapePointer)
  return asObject(asObject(card[map])[id]).label
}
