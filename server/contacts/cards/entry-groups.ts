import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { ALL_COLLECTIONS } from './card-properties.ts'

/** The group in which the vCard of a card wrote a member of an entry, beside its label for example. */
export function vcardGroup(conversion: unknown): string {
  const { group } = asObject(asObject(conversion).parameters)
  return typeof group === 'string' ? group : ''
}

export function withVcardGroup(conversion: unknown, group: string | undefined): unknown {
  if (group === undefined) return conversion
  const { parameters, ...rest } = asObject(conversion)
  return { ...rest, parameters: { ...asObject(parameters), group } }
}

/** The entries that stand in each group, as the paths of their origins begin. */
export function entriesByGroup(conversions: JsonObject): Map<string, Set<string>> {
  const groups = new Map<string, Set<string>>()
  for (const path of Object.keys(conversions).sort()) {
    const group = vcardGroup(conversions[path])
    if (group && ALL_COLLECTIONS.includes(path.split('/', 1)[0]!))
      groups.getOrInsertComputed(group, () => new Set()).add(entryPath(path))
  }
  return groups
}

const entryPath = (path: string) => path.split('/', 2).join('/')

/**
 * Some programs write several entries in one group, with one label for all. The mail server gives it to one of them, and
 * to another one after the next write: here each has it, in a group of its own.
 */
export function withSharedLabels<Card extends JsonObject>(card: Card): Card {
  const { convertedProperties, ...others } = asObject(card.vCard)
  const conversions = asObject(convertedProperties)
  const newLabels = new Map<string, { label: unknown; group: string }>()
  for (const [group, entries] of entriesByGroup(conversions)) {
    const isShared = entries.size > 1 && [...entries].some((entry) => Object.hasOwn(conversions, `${entry}/label`))
    const label = isShared && [...entries].map((entry) => labelAt(card, entry)).find(Boolean)
    if (!label) continue
    // An address comes first, and stays in the group: phones write its country there, too.
    for (const [index, entry] of [...entries].entries())
      newLabels.set(entry, { label, group: index === 0 ? group : `${group}-${index}` })
  }
  if (newLabels.size === 0) return card

  const collections = ALL_COLLECTIONS.filter((map) => isObject(card[map])).map((map) => {
    const entries = Object.entries(asObject(card[map])).map(([id, entry]) => {
      const { label } = newLabels.get(`${map}/${escapePointer(id)}`) ?? {}
      return [id, label ? { label, ...asObject(entry) } : entry]
    })
    return [map, Object.fromEntries(entries)]
  })
  const labelConversions = Array.from(newLabels.keys(), (entry) => [`${entry}/label`, { name: 'x-ablabel' }])
  const newConversions = Object.entries({ ...conversions, ...Object.fromEntries(labelConversions) }).map(
    ([path, conversion]) => [path, withVcardGroup(conversion, newLabels.get(entryPath(path))?.group)],
  )
  return {
    ...card,
    ...Object.fromEntries(collections),
    vCard: { ...others, convertedProperties: Object.fromEntries(newConversions) },
  }
}

function labelAt(card: JsonObject, entry: string): unknown {
  const [map = '', id = ''] = entry.split('/').map(unescapePointer)
  return asObject(asObject(card[map])[id]).label
}
