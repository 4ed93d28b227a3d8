import { type JsonObject, object, objectOf } from '../../../shared/lib/json.ts'
import { pointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { ALL_COLLECTIONS } from './card-members.ts'
import { entriesByGroup, originGroup, withOriginGroup } from './entry-groups.ts'
import { canonicalJson } from './fingerprint.ts'
import { asPhoneGroup } from './phone-groups.ts'

/** The maps whose entries phones label, and the member that stands in the line beside the label's. */
const LABELLED = { phones: 'number', emails: 'address', links: 'uri', addresses: 'components' }

/**
 * What makes a stored card say what is wanted. The mail server keeps how a vCard wrote each entry, the labels of phones
 * among it. With any write it puts these labels on the entries anew, and takes some entries for their labels: labels
 * change places, and numbers and companies get lost. Maps of such entries stay right when each write brings them along
 * whole, with the labels as lines. Nothing goes by itself either: an entry that is taken out singly leaves an empty one
 * behind.
 */
export function cardPatch(card: JsonObject, { vCard: given, ...wanted }: JsonObject): JsonObject {
  const after = { ...card, ...wanted }
  const changed = Object.keys(wanted).filter((name) => !isSame(card[name], wanted[name]))
  const extras = extrasAfter(card, after, given)
  if (changed.length === 0 && isSame(objectOf(card.vCard), extras)) return {}
  const paths = Object.keys(objectOf(extras.convertedProperties))
  const told = ALL_COLLECTIONS.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))
  const members = [...new Set([...changed, ...told])].map((name) => [name, after[name] ?? null])
  const { vCard, ...written } = asPhoneGroup(withLabelLines({ ...Object.fromEntries(members), vCard: extras }))
  return { ...memberPatch(written), ...(card.vCard || Object.keys(extras).length > 0 ? { vCard } : {}) }
}

/** What the vCard of a card holds beside JSContact after a change, with what the change itself brings along. */
function extrasAfter(card: JsonObject, after: JsonObject, given: unknown): JsonObject {
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const { convertedProperties: added, ...rest } = given === undefined ? others : objectOf(given)
  const origins = { ...objectOf(convertedProperties) }
  // A name that was made of its parts is not any more.
  if (!isSame(objectOf(card.name).full, objectOf(after.name).full)) delete origins['name/full']
  const left = withNewLabels(after, originsIn(after, { ...origins, ...objectOf(added) }))
  return Object.keys(left).length > 0 ? { ...rest, convertedProperties: left } : rest
}

/** Where a phone has labelled anything, all labels are written as phones read them. */
function withNewLabels(card: JsonObject, origins: JsonObject): JsonObject {
  if (!Object.keys(origins).some((path) => path.endsWith('/label'))) return origins
  const groups = new Set(Object.values(origins).map(originGroup))
  const entries = entriesByGroup(origins)
  const after = { ...origins }
  let number = 0
  for (const [map, member] of Object.entries(LABELLED))
    for (const [id, entry] of Object.entries(objectOf(card[map]))) {
      const path = `${map}/${pointer(id)}`
      const { label, [member]: value } = objectOf(entry)
      if (label === undefined || value === undefined || Object.hasOwn(after, `${path}/label`)) continue
      const origin = after[`${path}/${member}`]
      // Of several in one group each would get the label.
      let group = entries.get(originGroup(origin))?.size === 1 ? originGroup(origin) : ''
      while (!group) if (!groups.has(`label${++number}`)) group = `label${number}`
      groups.add(group)
      after[`${path}/${member}`] = withOriginGroup(origin, group)
      after[`${path}/label`] = { name: 'x-ablabel', parameters: { group } }
    }
  return after
}

/** Members of a card with the labels of phones as the lines that they were. */
export function withLabelLines({ vCard, ...members }: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = objectOf(vCard)
  const origins = { ...objectOf(convertedProperties) }
  const lines: unknown[] = []
  const withoutLabel = (path: string, entry: unknown) => {
    const { group } = objectOf(objectOf(origins[path]).parameters)
    const { label, ...rest } = objectOf(entry)
    if (group === undefined || label === undefined) return entry
    lines.push(['x-ablabel', { group }, 'text', label])
    delete origins[path]
    return rest
  }
  const maps = ALL_COLLECTIONS.filter((map) => object(members[map])).map((map) => {
    const entries = Object.entries(objectOf(members[map]))
    return [
      map,
      Object.fromEntries(entries.map(([id, entry]) => [id, withoutLabel(`${map}/${pointer(id)}/label`, entry)])),
    ]
  })
  if (lines.length === 0) return { ...members, vCard }
  const rows = [...(Array.isArray(properties) ? properties : []), ...lines]
  return {
    ...members,
    ...Object.fromEntries(maps),
    vCard: { ...others, convertedProperties: origins, properties: rows },
  }
}

/** How a vCard wrote the entries that a card has, without what would spoil it. */
export function originsIn(card: JsonObject, converted: unknown): JsonObject {
  const kept = Object.entries(objectOf(converted)).filter(([path]) => {
    const steps = path.split('/').map(unescapePointer)
    const valueAt = (to: string[]) => to.reduce<unknown>((whole, step) => objectOf(whole)[step], card)
    const [map, id = '', member = ''] = steps
    // A place or a time zone that stood beside an address would leave it, and become an address of its own.
    const isBeside = map === 'addresses' && ['coordinates', 'timeZone'].includes(member)
    return valueAt(steps) !== undefined && !(isBeside && valueAt([map, id, 'components']) !== undefined)
  })
  return Object.fromEntries(kept)
}

function isSame(before: unknown, after: unknown): boolean {
  return canonicalJson(before ?? null) === canonicalJson(after ?? null)
}
