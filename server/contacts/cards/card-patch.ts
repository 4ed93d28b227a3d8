import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { isSameJson } from '../../lib/revision.ts'
import { toAppleGroup } from './apple-groups.ts'
import { asString, entriesOf } from './card-entries.ts'
import { ALL_COLLECTIONS } from './card-properties.ts'
import { withCompatibleVersion } from './compatible-version.ts'
import { currentProperties } from './current-properties.ts'
import { entriesByGroup, vcardGroup, withVcardGroup } from './entry-groups.ts'
import { withSafeIds } from './entry-ids.ts'
import { isOtherLabel, withStandardUses } from './entry-label.ts'
import { vcardProperties } from './vcard-properties.ts'

/** The maps whose entries phones label, and the member that stands in the line beside the label's. */
const VALUE_PROPERTIES = { phones: 'number', emails: 'address', links: 'uri', addresses: 'components' }

/**
 * What makes a stored card say what is wanted. The mail server keeps how a vCard wrote each entry, the labels of phones
 * among it. With any write it puts these labels on the entries anew, and takes some entries for their labels: labels
 * change places, and numbers and companies get lost. Maps of such entries stay right when each write brings them along
 * whole, with the labels as lines. Nothing goes by itself either: an entry that is taken out singly leaves an empty one
 * behind.
 */
export function cardPatch(
  card: JsonObject,
  { vCard: newVcard, ...changes }: JsonObject,
  isStalwart: boolean,
): JsonObject {
  const changedCard = { ...card, ...changes }
  const storedCard = toCompatibleCard({ ...changedCard, vCard: changedVcard(card, changedCard, newVcard) }, isStalwart)
  const changedProperties = [...Object.keys(changes), 'phones', 'emails', 'addresses'].filter(
    (name) => !isSameJson(card[name], storedCard[name]),
  )
  const vcardData = asObject(storedCard.vCard)
  if (changedProperties.length === 0 && isSameJson(asObject(card.vCard), vcardData)) return {}
  const paths = Object.keys(asObject(vcardData.convertedProperties))
  const convertedCollections = ALL_COLLECTIONS.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))
  const properties = [...new Set([...changedProperties, ...convertedCollections])].map((name) => [
    name,
    storedCard[name] ?? null,
  ])
  const { vCard, ...written } = toAppleGroup(
    withLabelProperties({ ...Object.fromEntries(properties), vCard: vcardData }),
  )
  return { ...memberPatch(written), ...(card.vCard || Object.keys(vcardData).length > 0 ? { vCard } : {}) }
}

/** What the vCard of a card holds beside JSContact after a change, with what the change itself brings along. */
function changedVcard(card: JsonObject, changedCard: JsonObject, newVcard: unknown): JsonObject {
  const { convertedProperties, properties: _, ...others } = asObject(card.vCard)
  const properties = currentProperties(card, changedCard)
  const unchanged: JsonObject = properties.length > 0 ? { ...others, properties } : others
  const { convertedProperties: newConversions, ...rest } = newVcard === undefined ? unchanged : asObject(newVcard)
  const conversions = { ...asObject(convertedProperties) }
  // A name that was made of its parts is not any more.
  if (!isSameJson(asObject(card.name).full, asObject(changedCard.name).full)) delete conversions['name/full']
  // Nor is another picture of the same kind.
  for (const [id, { uri }] of entriesOf(card.media))
    if (uri !== asObject(asObject(changedCard.media)[id]).uri) delete conversions[`media/${escapePointer(id)}/uri`]
  return { ...rest, convertedProperties: { ...conversions, ...asObject(newConversions) } }
}

/** A card whose numbers and addresses are called and marked so that no program loses them or their use. */
export function withCompatibleEntries<Card extends JsonObject>(card: Card): Card {
  return withSafeIds(withStandardUses(withEncodedQuotes(card)))
}

/**
 * Stalwart writes the text of an address in quotation marks, and others take one within it for its end, and the rest for
 * parts of the address. They write "^'" for it.
 */
function withEncodedQuotes<Card extends JsonObject>(card: Card): Card {
  if (!isObject(card.addresses)) return card
  const addresses = entriesOf(card.addresses).map(([id, { full, ...address }]) => [
    id,
    full === undefined ? address : { ...address, full: asString(full).replaceAll('"', "^'") },
  ])
  return { ...card, addresses: Object.fromEntries(addresses) }
}

/** A card as it has to be written so that phones and other programs read it. */
export function toCompatibleCard(original: JsonObject, isStalwart: boolean): JsonObject {
  const card = isStalwart ? withCompatibleVersion(withCompatibleEntries(original)) : original
  const { convertedProperties, ...vCard } = asObject(card.vCard)
  const conversions = validConversions(card, convertedProperties)
  // Where a phone has labelled anything, all labels are written as phones read them.
  const hasLabels = isStalwart || Object.keys(conversions).some((path) => path.endsWith('/label'))
  const allConversions = hasLabels ? withLabelConversions(card, conversions) : conversions
  return {
    ...card,
    vCard: { ...vCard, ...(Object.keys(allConversions).length > 0 && { convertedProperties: allConversions }) },
  }
}

function withLabelConversions(card: JsonObject, conversions: JsonObject): JsonObject {
  // Who deletes a number elsewhere may leave the line of its label behind, which the next one in its group would get.
  const otherProperties = vcardProperties(card).map(([, parameters]) => ({ parameters }))
  const usedGroups = new Set(
    [...Object.values(conversions), ...otherProperties].map((line) => vcardGroup(line).toLowerCase()),
  )
  const groupEntries = entriesByGroup(conversions)
  const newConversions = { ...conversions }
  let number = 0
  for (const [map, member] of Object.entries(VALUE_PROPERTIES))
    for (const [id, entry] of Object.entries(asObject(card[map]))) {
      const path = `${map}/${escapePointer(id)}`
      const { label, [member]: value } = asObject(entry)
      // KDE shows nothing that has a label of this kind, and would miss a number for a word that says nothing.
      if (
        label === undefined ||
        value === undefined ||
        isOtherLabel(label) ||
        Object.hasOwn(newConversions, `${path}/label`)
      )
        continue
      const conversion = newConversions[`${path}/${member}`]
      // Of several in one group each would get the label.
      let group = groupEntries.get(vcardGroup(conversion))?.size === 1 ? vcardGroup(conversion) : ''
      while (!group) if (!usedGroups.has(`label${++number}`)) group = `label${number}`
      usedGroups.add(group)
      newConversions[`${path}/${member}`] = withVcardGroup(conversion, group)
      newConversions[`${path}/label`] = { name: 'x-ablabel', parameters: { group } }
    }
  return newConversions
}

/** Members of a card with the labels of phones as the lines that they were. */
export function withLabelProperties({ vCard, ...cardProperties }: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = asObject(vCard)
  const conversions = { ...asObject(convertedProperties) }
  const labels: unknown[] = []
  const extractLabel = (path: string, entry: unknown) => {
    const { group } = asObject(asObject(conversions[path]).parameters)
    const { label, ...rest } = asObject(entry)
    if (group === undefined || label === undefined) return entry
    labels.push(['x-ablabel', { group }, 'text', label])
    delete conversions[path]
    return rest
  }
  const collections = ALL_COLLECTIONS.filter((map) => isObject(cardProperties[map])).map((map) => {
    const entries = Object.entries(asObject(cardProperties[map]))
    return [
      map,
      Object.fromEntries(entries.map(([id, entry]) => [id, extractLabel(`${map}/${escapePointer(id)}/label`, entry)])),
    ]
  })
  if (labels.length === 0) return { ...cardProperties, vCard }
  const allProperties = [...(Array.isArray(properties) ? properties : []), ...labels]
  return {
    ...cardProperties,
    ...Object.fromEntries(collections),
    vCard: { ...others, convertedProperties: conversions, properties: allProperties },
  }
}

/** How a vCard wrote the entries that a card has, without what would spoil it. */
export function validConversions(card: JsonObject, converted: unknown): JsonObject {
  const valid = Object.entries(asObject(converted)).filter(([path]) => {
    const steps = path.split('/').map(unescapePointer)
    const valueAt = (to: string[]) => to.reduce<unknown>((whole, step) => asObject(whole)[step], card)
    const [map, id = '', member = ''] = steps
    // A place or a time zone that stood beside an address would leave it, and become an address of its own.
    const isSeparateProperty = map === 'addresses' && ['coordinates', 'timeZone'].includes(member)
    return valueAt(steps) !== undefined && !(isSeparateProperty && valueAt([map, id, 'components']) !== undefined)
  })
  return Object.fromEntries(valid)
}
