import { type JsonObject, isObject, asObject } from '../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../shared/lib/json-pointer.ts'

const LABEL = 'x-ablabel'
/** A vCard of more lines is read in another order than it was written in. */
const MOST_IN_ORDER = 20
/** Their lines have no place for a label. */
const WITHOUT_LABELS = ['directories', 'nicknames', 'notes', 'organizations', 'titles']
/** The lines that entries become. */
const LINES: Record<string, string> = {
  ...{ emails: 'email', phones: 'tel', organizations: 'org', titles: 'title', notes: 'note', nicknames: 'nickname' },
  ...{ links: 'url', media: 'photo', onlineServices: 'impp' },
}

/** How a vCard wrote a member of an entry: its group, and its name where that says more. */
interface Origin {
  id: string
  member: string
  kept: JsonObject
}

/**
 * What the server makes of entries that a phone has labelled. With every write the card becomes a vCard and is read from
 * that again, where each such label is a line of its own, in one group with its entry. An entry finds its old group by
 * its id, but a label takes the next one in the order of the ids: so labels change places, and a number that its own
 * label has not claimed becomes a label itself. Only labels that come as lines find the entry of their group.
 */
export function regrouped(given: JsonObject): JsonObject {
  return withLabelLines(withOwnLabels(withoutMistaken(given)))
}

function withOwnLabels(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = asObject(card.vCard)
  const origins = originsOf(asObject(convertedProperties))
  const labelled = [...origins].filter(([, all]) => all.some(({ member }) => member === 'label'))
  if (labelled.length === 0) return withoutEmptied(card)
  const isLong = countOf(card) + labelled.flatMap(([, all]) => all).length / 2 > MOST_IN_ORDER
  const after = { ...card }
  const converted = { ...asObject(convertedProperties) }
  const rows = Array.isArray(properties) ? [...properties] : []
  for (const [map, all] of labelled) {
    for (const { id, member } of all) delete converted[pathOf(map, id, member)]
    const read = withNextLabels(map, asObject(card[map]), all)
    after[map] = Object.fromEntries(isLong ? read.entries.reverse() : read.entries)
    Object.assign(converted, read.converted)
    rows.push(...read.rows)
  }
  return withoutEmptied({ ...after, vCard: { ...others, convertedProperties: converted, properties: rows } })
}

/** Of an entry that was taken out singly an empty line stays. */
function withoutEmptied(card: JsonObject): JsonObject {
  const isEmptied = (entry: unknown) => isObject(entry) && Object.keys(entry).length === 0
  const rows: unknown[] = []
  const maps = Object.keys(LINES).flatMap((map) => {
    const entries = Object.entries(asObject(card[map]))
    const left = entries.filter(([, entry]) => !isEmptied(entry))
    for (const [id, entry] of entries) if (isEmptied(entry)) rows.push([LINES[map], { 'prop-id': id }, 'unknown', []])
    return left.length < entries.length ? [[map, Object.fromEntries(left)]] : []
  })
  if (rows.length === 0) return card
  const { properties, ...others } = asObject(card.vCard)
  const all = [...(Array.isArray(properties) ? properties : []), ...rows]
  return { ...card, ...Object.fromEntries(maps), vCard: { ...others, properties: all } }
}

/** Of an entry whose line has no place for its label, the text becomes the label of nothing. */
function withoutMistaken(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = asObject(card.vCard)
  const converted = { ...asObject(convertedProperties) }
  const rows = Array.isArray(properties) ? [...properties] : []
  const after = { ...card }
  for (const [map, all] of originsOf(converted))
    for (const { id, kept } of all.filter(({ member }) => member === 'label')) {
      if (WITHOUT_LABELS.includes(map)) {
        const { [id]: entry, ...left } = asObject(after[map])
        const { label, kind: _, ...content } = asObject(entry)
        if (label === undefined) continue
        if (Object.keys(left).length > 0) after[map] = left
        else delete after[map]
        for (const each of all) if (each.id === id) delete converted[pathOf(map, id, each.member)]
        const parameters = { ...asObject(kept.parameters), 'prop-id': id }
        rows.push([LABEL, parameters, 'unknown', Object.values(content).find((value) => typeof value === 'string')])
      } else if (['addresses', 'anniversaries'].includes(map)) delete converted[pathOf(map, id, 'label')]
    }
  return { ...after, vCard: { ...others, convertedProperties: converted, properties: rows } }
}

function withLabelLines(card: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = asObject(card.vCard)
  const converted = { ...asObject(convertedProperties) }
  const origins = [...originsOf(converted)].flatMap(([map, all]) => all.map((origin) => ({ map, ...origin })))
  const after = { ...card }
  const left = (Array.isArray(properties) ? properties : []).filter((row) => {
    const [name, parameters, , text] = Array.isArray(row) ? row : []
    const { group } = asObject(parameters)
    const own = name === LABEL && group !== undefined && origins.find((origin) => groupOf(origin) === group)
    if (!own) return true
    const { map, id } = own
    const entries = asObject(after[map])
    const entry = asObject(entries[id])
    if (entry.label !== undefined) return true
    after[map] = { ...entries, [id]: { ...entry, label: text } }
    converted[pathOf(map, id, 'label')] = { name: LABEL, parameters: { group } }
    return false
  })
  return { ...after, vCard: { ...others, convertedProperties: converted, properties: left } }
}

function withNextLabels(map: string, before: JsonObject, origins: Origin[]) {
  const left = origins.toSorted((a, b) => (a.id === b.id ? (a.member < b.member ? -1 : 1) : a.id < b.id ? -1 : 1))
  const take = (isMeant: (origin: Origin) => boolean) => {
    const origin = left.find(isMeant)
    if (origin) left.splice(left.indexOf(origin), 1)
    return origin
  }
  const entries: [string, JsonObject][] = []
  const labels: { group: unknown; text: unknown }[] = []
  const groups = new Map<unknown, string>()
  const converted: JsonObject = {}
  const rows: unknown[] = []
  for (const [id, entry] of Object.entries(before)) {
    const { label, ...others } = asObject(entry)
    const isApart = label !== undefined && origins.some((origin) => origin.id === id && origin.member === 'label')
    if (isApart) labels.push({ group: groupOf(take(({ member }) => member === 'label')), text: label })
    const origin = take((each) => each.id === id)
    const value = Object.values(others).find((member) => typeof member === 'string')
    const group = groupOf(origin)
    if (origin?.kept.name === LABEL) labels.push({ group, text: value ?? [] })
    else if (value === undefined) rows.push([LINES[map] ?? map, { 'prop-id': id, group }, 'unknown', []])
    else {
      entries.push([id, isApart || label === undefined ? others : { ...others, label }])
      if (group !== undefined && !groups.has(group)) groups.set(group, id)
      if (origin) converted[pathOf(map, id, origin.member)] = origin.kept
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

/** By the maps of a card. */
function originsOf(converted: JsonObject): Map<string, Origin[]> {
  const all = Object.entries(converted).flatMap(([path, kept]) => {
    const [map = '', id, member, ...deeper] = path.split('/').map(unescapePointer)
    return id === undefined || member === undefined || deeper.length > 0
      ? []
      : { map, id, member, kept: asObject(kept) }
  })
  return Map.groupBy(all, ({ map }) => map)
}

function pathOf(...steps: string[]): string {
  return steps.map(escapePointer).join('/')
}

function groupOf(origin: Origin | undefined): unknown {
  return asObject(origin?.kept.parameters).group
}

function countOf(card: JsonObject): number {
  return Object.values(card).reduce<number>(
    (count, value) => count + (isObject(value) ? Object.keys(value).length : 1),
    0,
  )
}
