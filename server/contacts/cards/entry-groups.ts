import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { ALL_COLLECTIONS } from './card-properties.ts'

/**
 * The vCard group of the property from which a value was converted (RFC 6350, section 3.3). Properties in the same
 * group belong together, such as a phone number and its label.
 */
export function vcardGroup(conversion: unknown): string {
  const { group } = objectOf(objectOf(conversion).parameters)
  return typeof group === 'string' ? group : ''
}

export function withVcardGroup(conversion: unknown, group: string | undefined): unknown {
  if (group === undefined) return conversion
  const { parameters, ...rest } = objectOf(conversion)
  return { ...rest, parameters: { ...objectOf(parameters), group } }
}

/** The paths of the entries in each group, such as "phones/k1". */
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
 * Some programs write several entries into one group, with one label for all of them. Mail servers assign that label to
 * one of the entries, and after the next write to another one. This function assigns it to each entry, and gives each
 * its own group.
 */
export function withSharedLabels<Card extends JsonObject>(card: Card): Card {
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const conversions = objectOf(convertedProperties)
  const newLabels = new Map<string, { label: unknown; group: string }>()
  for (const [group, entries] of entriesByGroup(conversions)) {
    const isShared = entries.size > 1 && [...entries].some((entry) => Object.hasOwn(conversions, `${entry}/label`))
    const label = isShared && [...entries].map((entry) => labelAt(card, entry)).find(Boolean)
    if (!label) continue
    // Addresses come first and keep their group, which also contains the country code that phones add.
    for (const [index, entry] of [...entries].entries())
      newLabels.set(entry, { label, group: index === 0 ? group : `${group}-${index}` })
  }
  if (newLabels.size === 0) return card

  const collections = ALL_COLLECTIONS.filter((map) => isObject(card[map])).map((map) => {
    const entries = Object.entries(objectOf(card[map])).map(([id, entry]) => {
      const { label } = newLabels.get(`${map}/${escapePointer(id)}`) ?? {}
      return [id, label ? { label, ...objectOf(entry) } : entry]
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
  return objectOf(objectOf(card[map])[id]).label
}
