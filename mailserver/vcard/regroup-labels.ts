import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../shared/lib/json-pointer.ts'

const LABEL = 'x-ablabel'
/** Stalwart reads a vCard with more values in a different order than it was written. */
const MAX_ORDERED_VALUES = 20
/** Their properties can't have a label. */
const MAPS_WITHOUT_LABELS = ['directories', 'nicknames', 'notes', 'organizations', 'titles']
/** The vCard properties that entries become. */
const PROPERTY_NAMES: Record<string, string> = {
  ...{ emails: 'email', phones: 'tel', organizations: 'org', titles: 'title', notes: 'note', nicknames: 'nickname' },
  ...{ links: 'url', media: 'photo', onlineServices: 'impp' },
}

/** The vCard property from which a member of an entry was converted. */
interface Conversion {
  id: string
  member: string
  property: JsonObject
}

/**
 * Mixes up the labels that a phone has set, like Stalwart. With every write it converts the card to a vCard and reads
 * that again. There such a label is a separate property in the group of its entry. An entry gets the next unused group
 * with its id, but a label gets the next unused group of any label, in the order of the ids. So labels move to other
 * entries, and a phone number can become a label. Only labels that are sent among the `vCard` properties find the entry
 * of their group.
 */
export function regroupLabels(card: JsonObject): JsonObject {
  return withMergedLabels(withReassignedLabels(withoutUnsupportedLabels(card)))
}

function withReassignedLabels(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = objectOf(card.vCard)
  const conversions = conversionsByMap(objectOf(convertedProperties))
  const labeled = [...conversions].filter(([, all]) => all.some(({ member }) => member === 'label'))
  if (labeled.length === 0) return withoutEmptyEntries(card)
  const isLong = countValues(card) + labeled.flatMap(([, all]) => all).length / 2 > MAX_ORDERED_VALUES
  const result = { ...card }
  const converted = { ...objectOf(convertedProperties) }
  const rows = Array.isArray(properties) ? [...properties] : []
  for (const [map, all] of labeled) {
    for (const { id, member } of all) delete converted[pathOf(map, id, member)]
    const reassigned = assignNextLabels(map, objectOf(card[map]), all)
    result[map] = Object.fromEntries(isLong ? reassigned.entries.reverse() : reassigned.entries)
    Object.assign(converted, reassigned.converted)
    rows.push(...reassigned.rows)
  }
  return withoutEmptyEntries({ ...result, vCard: { ...others, convertedProperties: converted, properties: rows } })
}

/** An entry that was removed by itself remains as an empty property. */
function withoutEmptyEntries(card: JsonObject): JsonObject {
  const isEmpty = (entry: unknown) => isObject(entry) && Object.keys(entry).length === 0
  const rows: unknown[] = []
  const maps = Object.keys(PROPERTY_NAMES).flatMap((map) => {
    const entries = Object.entries(objectOf(card[map]))
    const remaining = entries.filter(([, entry]) => !isEmpty(entry))
    for (const [id, entry] of entries)
      if (isEmpty(entry)) rows.push([PROPERTY_NAMES[map], { 'prop-id': id }, 'unknown', []])
    return remaining.length < entries.length ? [[map, Object.fromEntries(remaining)]] : []
  })
  if (rows.length === 0) return card
  const { properties, ...others } = objectOf(card.vCard)
  const all = [...(Array.isArray(properties) ? properties : []), ...rows]
  return { ...card, ...Object.fromEntries(maps), vCard: { ...others, properties: all } }
}

/**
 * If an entry's property can't have a label, Stalwart replaces the entry with a label that has its text and belongs to
 * nothing.
 */
function withoutUnsupportedLabels(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = objectOf(card.vCard)
  const converted = { ...objectOf(convertedProperties) }
  const rows = Array.isArray(properties) ? [...properties] : []
  const result = { ...card }
  for (const [map, all] of conversionsByMap(converted))
    for (const { id, property } of all.filter(({ member }) => member === 'label')) {
      if (MAPS_WITHOUT_LABELS.includes(map)) {
        const { [id]: entry, ...remaining } = objectOf(result[map])
        const { label, kind: _, ...content } = objectOf(entry)
        if (label === undefined) continue
        if (Object.keys(remaining).length > 0) result[map] = remaining
        else delete result[map]
        for (const each of all) if (each.id === id) delete converted[pathOf(map, id, each.member)]
        const parameters = { ...objectOf(property.parameters), 'prop-id': id }
        rows.push([LABEL, parameters, 'unknown', Object.values(content).find((value) => typeof value === 'string')])
      } else if (['addresses', 'anniversaries'].includes(map)) delete converted[pathOf(map, id, 'label')]
    }
  return { ...result, vCard: { ...others, convertedProperties: converted, properties: rows } }
}

function withMergedLabels(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = objectOf(card.vCard)
  const converted = { ...objectOf(convertedProperties) }
  const conversions = [...conversionsByMap(converted)].flatMap(([map, all]) =>
    all.map((conversion) => ({ map, ...conversion })),
  )
  const result = { ...card }
  const remaining = (Array.isArray(properties) ? properties : []).filter((row) => {
    const [name, parameters, , text] = Array.isArray(row) ? row : []
    const { group } = objectOf(parameters)
    const match =
      name === LABEL && group !== undefined && conversions.find((conversion) => groupOf(conversion) === group)
    if (!match) return true
    const { map, id } = match
    const entries = objectOf(result[map])
    const entry = objectOf(entries[id])
    if (entry.label !== undefined) return true
    result[map] = { ...entries, [id]: { ...entry, label: text } }
    converted[pathOf(map, id, 'label')] = { name: LABEL, parameters: { group } }
    return false
  })
  return { ...result, vCard: { ...others, convertedProperties: converted, properties: remaining } }
}

function assignNextLabels(map: string, entriesBefore: JsonObject, conversions: Conversion[]) {
  const remaining = conversions.toSorted((a, b) =>
    a.id === b.id ? (a.member < b.member ? -1 : 1) : a.id < b.id ? -1 : 1,
  )
  const take = (isMatch: (origin: Conversion) => boolean) => {
    const conversion = remaining.find(isMatch)
    if (conversion) remaining.splice(remaining.indexOf(conversion), 1)
    return conversion
  }
  const entries: [string, JsonObject][] = []
  const labels: { group: unknown; text: unknown }[] = []
  const groups = new Map<unknown, string>()
  const converted: JsonObject = {}
  const rows: unknown[] = []
  for (const [id, entry] of Object.entries(entriesBefore)) {
    const { label, ...others } = objectOf(entry)
    const hasSeparateLabel =
      label !== undefined && conversions.some((conversion) => conversion.id === id && conversion.member === 'label')
    if (hasSeparateLabel) labels.push({ group: groupOf(take(({ member }) => member === 'label')), text: label })
    const conversion = take((each) => each.id === id)
    const value = Object.values(others).find((member) => typeof member === 'string')
    const group = groupOf(conversion)
    if (conversion?.property.name === LABEL) labels.push({ group, text: value ?? [] })
    else if (value === undefined) rows.push([PROPERTY_NAMES[map] ?? map, { 'prop-id': id, group }, 'unknown', []])
    else {
      entries.push([id, hasSeparateLabel || label === undefined ? others : { ...others, label }])
      if (group !== undefined && !groups.has(group)) groups.set(group, id)
      if (conversion) converted[pathOf(map, id, conversion.member)] = conversion.property
    }
  }
  for (const { group, text } of labels) {
    const id = groups.get(group)
    const entry = entries.find(([each]) => each === id)?.[1]
    if (id !== undefined && entry && entry.label === undefined) {
      entry.label = text
      converted[pathOf(map, id, 'label')] = { name: LABEL, parameters: { group } }
    } else rows.push([LABEL, { group }, 'unknown', text])
  }
  return { entries, converted, rows }
}

/** By the map that contains the entry. */
function conversionsByMap(converted: JsonObject): Map<string, Conversion[]> {
  const all = Object.entries(converted).flatMap(([path, property]) => {
    const [map = '', id, member, ...deeper] = path.split('/').map(unescapePointer)
    return id === undefined || member === undefined || deeper.length > 0
      ? []
      : { map, id, member, property: objectOf(property) }
  })
  return Map.groupBy(all, ({ map }) => map)
}

function pathOf(...steps: string[]): string {
  return steps.map(escapePointer).join('/')
}

function groupOf(conversion: Conversion | undefined): unknown {
  return objectOf(conversion?.property.parameters).group
}

function countValues(card: JsonObject): number {
  return Object.values(card).reduce<number>(
    (count, value) => count + (isObject(value) ? Object.keys(value).length : 1),
    0,
  )
}
