import type { JsonObject } from '../../../shared/lib/json.ts'
import { canonicalJson } from '../../lib/revision.ts'
import { vcardGroup, withVcardGroup } from '../cards/entry-groups.ts'
import { isPreservedProperty, propertyContent } from '../transfer/preserved-properties.ts'

/** The `vCard` of one of the merged contacts: everything that JSContact has no property for. */
interface VcardExtras {
  properties: unknown[]
  /** The entries of the card with their `convertedProperties`. */
  entries: ConvertedEntry[]
}

interface ConvertedEntry {
  /** The path of the entry in the combined card, such as "phones/k1". */
  path: string
  conversions: [path: string, conversion: unknown][]
}

/**
 * Combines the `vCard`s of merged contacts, starting with the one that is kept. Properties in the same group stay
 * together, such as a date and its label. If another contact has a group with the same name, its group is renamed.
 */
export function combinedVcard(vCards: VcardExtras[]): JsonObject {
  const combinedProperties = new Map<string, unknown>()
  const convertedEntries = new Map<string, ConvertedEntry['conversions']>()
  const usedGroups = new Set<string>()
  for (const { properties, entries } of vCards) {
    const groupsOf = ({ conversions }: ConvertedEntry) => conversions.map(([, conversion]) => vcardGroup(conversion))
    const groups = new Set([...properties.map(groupOf), ...entries.flatMap(groupsOf)])
    groups.delete('')
    const newGroups = new Map([...groups].sort().map((group) => [group, unusedGroup(group, usedGroups)]))
    for (const property of properties) {
      const group = groupOf(property)
      const hasGroup = group !== ''
      const groupContent = hasGroup ? properties.filter((other) => groupOf(other) === group).map(comparableContent) : []
      const entryPaths = hasGroup
        ? entries.filter((entry) => groupsOf(entry).includes(group)).map(({ path }) => path)
        : []
      // Sorted because mail servers return the properties in a different order each time.
      const key = canonicalJson([comparableContent(property), groupContent.sort(), entryPaths.sort()])
      if (!combinedProperties.has(key)) combinedProperties.set(key, withGroup(property, newGroups.get(group)))
    }
    for (const { path, conversions } of entries)
      if (!convertedEntries.has(path))
        convertedEntries.set(
          path,
          conversions.map(([each, conversion]) => [
            each,
            withVcardGroup(conversion, newGroups.get(vcardGroup(conversion))),
          ]),
        )
  }
  return {
    ...(convertedEntries.size > 0 && {
      convertedProperties: Object.fromEntries([...convertedEntries.values()].flat()),
    }),
    ...(combinedProperties.size > 0 && { properties: [...combinedProperties.values()] }),
  }
}

function unusedGroup(group: string, usedGroups: Set<string>): string {
  let name = group
  for (let number = 1; usedGroups.has(name.toLowerCase()); number++) name = `joined${number}`
  usedGroups.add(name.toLowerCase())
  return name
}

const comparableContent = (property: unknown) =>
  canonicalJson(Array.isArray(property) ? propertyContent(property) : property)
const groupOf = (property: unknown) => (isPreservedProperty(property) ? String(property[1].group ?? '') : '')

function withGroup(property: unknown, group: string | undefined): unknown {
  if (group === undefined || !isPreservedProperty(property)) return property
  const [name, parameters, ...rest] = property
  return [name, { ...parameters, group }, ...rest]
}
