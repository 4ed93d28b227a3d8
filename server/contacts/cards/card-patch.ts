import { type JsonObject, isObject, asObject } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { ALL_COLLECTIONS } from './card-members.ts'
import { entriesOf, textOf } from './card-rows.ts'
import { entriesByGroup, originGroup, withOriginGroup } from './entry-groups.ts'
import { withLastingIds } from './entry-ids.ts'
import { isOther, withMarkedUses } from './entry-label.ts'
import { isSame } from './fingerprint.ts'
import { inReadableVersion } from './old-version.ts'
import { asPhoneGroup } from './phone-groups.ts'
import { linesAfter } from './repeated-lines.ts'
import { vcardRows } from './vcard-rows.ts'

/** The maps whose entries phones label, and the member that stands in the line beside the label's. */
const LABELLED = { phones: 'number', emails: 'address', links: 'uri', addresses: 'components' }

/**
 * What makes a stored card say what is wanted. The mail server keeps how a vCard wrote each entry, the labels of phones
 * among it. With any write it puts these labels on the entries anew, and takes some entries for their labels: labels
 * change places, and numbers and companies get lost. Maps of such entries stay right when each write brings them along
 * whole, with the labels as lines. Nothing goes by itself either: an entry that is taken out singly leaves an empty one
 * behind.
 */
export function cardPatch(card: JsonObject, { vCard: given, ...wanted }: JsonObject, isStalwart: boolean): JsonObject {
  const next = { ...card, ...wanted }
  const after = forOtherPrograms({ ...next, vCard: extrasAfter(card, next, given) }, isStalwart)
  const changed = [...Object.keys(wanted), 'phones', 'emails', 'addresses'].filter(
    (name) => !isSame(card[name], after[name]),
  )
  const extras = asObject(after.vCard)
  if (changed.length === 0 && isSame(asObject(card.vCard), extras)) return {}
  const paths = Object.keys(asObject(extras.convertedProperties))
  const told = ALL_COLLECTIONS.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))
  const members = [...new Set([...changed, ...told])].map((name) => [name, after[name] ?? null])
  const { vCard, ...written } = asPhoneGroup(withLabelLines({ ...Object.fromEntries(members), vCard: extras }))
  return { ...memberPatch(written), ...(card.vCard || Object.keys(extras).length > 0 ? { vCard } : {}) }
}

/** What the vCard of a card holds beside JSContact after a change, with what the change itself brings along. */
function extrasAfter(card: JsonObject, after: JsonObject, given: unknown): JsonObject {
  const { convertedProperties, properties: _, ...others } = asObject(card.vCard)
  const lines = linesAfter(card, after)
  const kept: JsonObject = lines.length > 0 ? { ...others, properties: lines } : others
  const { convertedProperties: added, ...rest } = given === undefined ? kept : asObject(given)
  const origins = { ...asObject(convertedProperties) }
  // A name that was made of its parts is not any more.
  if (!isSame(asObject(card.name).full, asObject(after.name).full)) delete origins['name/full']
  // Nor is another picture of the same kind.
  for (const [id, { uri }] of entriesOf(card.media))
    if (uri !== asObject(asObject(after.media)[id]).uri) delete origins[`media/${escapePointer(id)}/uri`]
  return { ...rest, convertedProperties: { ...origins, ...asObject(added) } }
}

/** A card whose numbers and addresses are called and marked so that no program loses them or their use. */
export function withPlainEntries<Card extends JsonObject>(card: Card): Card {
  return withLastingIds(withMarkedUses(withWrittenQuotes(card)))
}

/**
 * Stalwart writes the text of an address in quotation marks, and others take one within it for its end, and the rest for
 * parts of the address. They write "^'" for it.
 */
function withWrittenQuotes<Card extends JsonObject>(card: Card): Card {
  if (!isObject(card.addresses)) return card
  const addresses = entriesOf(card.addresses).map(([id, { full, ...address }]) => [
    id,
    full === undefined ? address : { ...address, full: textOf(full).replaceAll('"', "^'") },
  ])
  return { ...card, addresses: Object.fromEntries(addresses) }
}

/** A card as it has to be written so that phones and other programs read it. */
export function forOtherPrograms(given: JsonObject, isStalwart: boolean): JsonObject {
  const card = isStalwart ? inReadableVersion(withPlainEntries(given)) : given
  const { convertedProperties, ...vCard } = asObject(card.vCard)
  const origins = originsIn(card, convertedProperties)
  // Where a phone has labelled anything, all labels are written as phones read them.
  const isLabelled = isStalwart || Object.keys(origins).some((path) => path.endsWith('/label'))
  const told = isLabelled ? withNewLabels(card, origins) : origins
  return { ...card, vCard: { ...vCard, ...(Object.keys(told).length > 0 && { convertedProperties: told }) } }
}

function withNewLabels(card: JsonObject, origins: JsonObject): JsonObject {
  // Who deletes a number elsewhere may leave the line of its label behind, which the next one in its group would get.
  const left = vcardRows(card).map(([, parameters]) => ({ parameters }))
  const groups = new Set([...Object.values(origins), ...left].map((line) => originGroup(line).toLowerCase()))
  const entries = entriesByGroup(origins)
  const after = { ...origins }
  let number = 0
  for (const [map, member] of Object.entries(LABELLED))
    for (const [id, entry] of Object.entries(asObject(card[map]))) {
      const path = `${map}/${escapePointer(id)}`
      const { label, [member]: value } = asObject(entry)
      // KDE shows nothing that has a label of this kind, and would miss a number for a word that says nothing.
      if (label === undefined || value === undefined || isOther(label) || Object.hasOwn(after, `${path}/label`))
        continue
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
  const { convertedProperties, properties, ...others } = asObject(vCard)
  const origins = { ...asObject(convertedProperties) }
  const lines: unknown[] = []
  const withoutLabel = (path: string, entry: unknown) => {
    const { group } = asObject(asObject(origins[path]).parameters)
    const { label, ...rest } = asObject(entry)
    if (group === undefined || label === undefined) return entry
    lines.push(['x-ablabel', { group }, 'text', label])
    delete origins[path]
    return rest
  }
  const maps = ALL_COLLECTIONS.filter((map) => isObject(members[map])).map((map) => {
    const entries = Object.entries(asObject(members[map]))
    return [
      map,
      Object.fromEntries(entries.map(([id, entry]) => [id, withoutLabel(`${map}/${escapePointer(id)}/label`, entry)])),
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
  const kept = Object.entries(asObject(converted)).filter(([path]) => {
    const steps = path.split('/').map(unescapePointer)
    const valueAt = (to: string[]) => to.reduce<unknown>((whole, step) => asObject(whole)[step], card)
    const [map, id = '', member = ''] = steps
    // A place or a time zone that stood beside an address would leave it, and become an address of its own.
    const isBeside = map === 'addresses' && ['coordinates', 'timeZone'].includes(member)
    return valueAt(steps) !== undefined && !(isBeside && valueAt([map, id, 'components']) !== undefined)
  })
  return Object.fromEntries(kept)
}
