import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer, unescapePointer } from '../../../shared/lib/json-pointer.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { same } from '../../lib/revision.ts'
import { toAppleGroup } from './apple-groups.ts'
import { asString, entriesOf } from './card-entries.ts'
import { ALL_COLLECTIONS } from './card-properties.ts'
import { withCompatibleVersion } from './compatible-version.ts'
import { currentProperties } from './current-properties.ts'
import { entriesByGroup, vcardGroup, withVcardGroup } from './entry-groups.ts'
import { withSafeIds } from './entry-ids.ts'
import { isOtherLabel, withStandardUses } from './entry-label.ts'
import { vcardProperties } from './vcard-properties.ts'
import { withStreets } from './whole-addresses.ts'

/** The collections whose entries phones can label, each with the property that holds the value of an entry. */
const VALUE_PROPERTIES = { phones: 'number', emails: 'address', links: 'uri', addresses: 'components' }

/**
 * Returns the patch that makes the changes to a stored card.
 *
 * Stalwart remembers in `convertedProperties` how the vCard of a card described each entry, including labels that a
 * phone has added (X-ABLabel). With each write it assigns these labels again, and confuses labels and entries: labels
 * end up on other entries, and phone numbers and companies are lost. This doesn't happen if each write contains the
 * complete collections, with the labels as separate properties. Entries can't be removed one by one either, since that
 * leaves empty ones behind.
 */
export function cardPatch(
  card: JsonObject,
  { vCard: newVcard, ...changes }: JsonObject,
  isStalwart: boolean,
): JsonObject {
  const changedCard = { ...card, ...changes }
  const storedCard = toCompatibleCard({ ...changedCard, vCard: changedVcard(card, changedCard, newVcard) }, isStalwart)
  const changedProperties = [...Object.keys(changes), 'phones', 'emails', 'addresses'].filter(
    (name) => !same(card[name], storedCard[name]),
  )
  const vcardData = objectOf(storedCard.vCard)
  if (changedProperties.length === 0 && same(objectOf(card.vCard), vcardData)) return {}
  const paths = Object.keys(objectOf(vcardData.convertedProperties))
  const convertedCollections = ALL_COLLECTIONS.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))
  const properties = [...new Set([...changedProperties, ...convertedCollections])].map((name) => [
    name,
    storedCard[name] ?? null,
  ])
  const { vCard, ...patch } = toAppleGroup(withLabelProperties({ ...Object.fromEntries(properties), vCard: vcardData }))
  return { ...memberPatch(patch), ...(card.vCard || Object.keys(vcardData).length > 0 ? { vCard } : {}) }
}

/** The `vCard` of a card after a change. It holds everything that JSContact has no property for. */
function changedVcard(card: JsonObject, changedCard: JsonObject, newVcard: unknown): JsonObject {
  const { convertedProperties, properties: _, ...others } = objectOf(card.vCard)
  const properties = currentProperties(card, changedCard)
  const unchanged: JsonObject = properties.length > 0 ? { ...others, properties } : others
  const { convertedProperties: newConversions, ...rest } = newVcard === undefined ? unchanged : objectOf(newVcard)
  const conversions = { ...objectOf(convertedProperties) }
  // A changed name is no longer derived from the components.
  if (!same(objectOf(card.name).full, objectOf(changedCard.name).full)) delete conversions['name/full']
  // A new photo may have another file type.
  for (const [id, { uri }] of entriesOf(card.media))
    if (uri !== objectOf(objectOf(changedCard.media)[id]).uri) delete conversions[`media/${escapePointer(id)}/uri`]
  return { ...rest, convertedProperties: { ...conversions, ...objectOf(newConversions) } }
}

/** Changes the entries of a card so that other programs understand and keep them. */
export function withCompatibleEntries<Card extends JsonObject>(card: Card): Card {
  return withSafeIds(withStandardUses(withEncodedQuotes(withStreets(card))))
}

/**
 * Stalwart writes the text of an address as a quoted parameter without encoding quotation marks. Other programs take
 * such a quotation mark for the end of the text, and the rest for components of the address. So they are encoded here,
 * as RFC 6868 says.
 */
function withEncodedQuotes<Card extends JsonObject>(card: Card): Card {
  if (!isObject(card.addresses)) return card
  const addresses = entriesOf(card.addresses).map(([id, { full, ...address }]) => [
    id,
    full === undefined ? address : { ...address, full: asString(full).replaceAll('"', "^'") },
  ])
  return { ...card, addresses: Object.fromEntries(addresses) }
}

/** Changes a card so that phones and other programs can read it. */
export function toCompatibleCard(original: JsonObject, isStalwart: boolean): JsonObject {
  const card = isStalwart ? withCompatibleVersion(withCompatibleEntries(original)) : original
  const { convertedProperties, ...vCard } = objectOf(card.vCard)
  const conversions = validConversions(card, convertedProperties)
  // If a phone has labeled any entry, all labels are written as phones read them.
  const hasLabels = isStalwart || Object.keys(conversions).some((path) => path.endsWith('/label'))
  const allConversions = hasLabels ? withLabelConversions(card, conversions) : conversions
  return {
    ...card,
    vCard: { ...vCard, ...(Object.keys(allConversions).length > 0 && { convertedProperties: allConversions }) },
  }
}

function withLabelConversions(card: JsonObject, conversions: JsonObject): JsonObject {
  // A program that deletes a phone number may leave the property with its label behind. A new number in the same group
  // would get that label.
  const otherProperties = vcardProperties(card).map(([, parameters]) => ({ parameters }))
  const usedGroups = new Set(
    [...Object.values(conversions), ...otherProperties].map((line) => vcardGroup(line).toLowerCase()),
  )
  const groupEntries = entriesByGroup(conversions)
  const newConversions = { ...conversions }
  let number = 0
  for (const [map, member] of Object.entries(VALUE_PROPERTIES))
    for (const [id, entry] of Object.entries(objectOf(card[map]))) {
      const path = `${map}/${escapePointer(id)}`
      const { label, [member]: value } = objectOf(entry)
      // KDE hides entries with such a label, so "Other" is not worth one.
      if (
        label === undefined ||
        value === undefined ||
        isOtherLabel(label) ||
        Object.hasOwn(newConversions, `${path}/label`)
      )
        continue
      const conversion = newConversions[`${path}/${member}`]
      // A label applies to all entries in its group, so the entry needs a group for itself.
      let group = groupEntries.get(vcardGroup(conversion))?.size === 1 ? vcardGroup(conversion) : ''
      while (!group) if (!usedGroups.has(`label${++number}`)) group = `label${number}`
      usedGroups.add(group)
      newConversions[`${path}/${member}`] = withVcardGroup(conversion, group)
      newConversions[`${path}/label`] = { name: 'x-ablabel', parameters: { group } }
    }
  return newConversions
}

/** Moves the labels that phones read from the entries to separate vCard properties, as phones write them. */
export function withLabelProperties({ vCard, ...cardProperties }: JsonObject): JsonObject {
  const { convertedProperties, properties, ...others } = objectOf(vCard)
  const conversions = { ...objectOf(convertedProperties) }
  const labels: unknown[] = []
  const extractLabel = (path: string, entry: unknown) => {
    const { group } = objectOf(objectOf(conversions[path]).parameters)
    const { label, ...rest } = objectOf(entry)
    if (group === undefined || label === undefined) return entry
    labels.push(['x-ablabel', { group }, 'text', label])
    delete conversions[path]
    return rest
  }
  const collections = ALL_COLLECTIONS.filter((map) => isObject(cardProperties[map])).map((map) => {
    const entries = Object.entries(objectOf(cardProperties[map]))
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

/** The `convertedProperties` of all values that the card still has. */
export function validConversions(card: JsonObject, converted: unknown): JsonObject {
  const valid = Object.entries(objectOf(converted)).filter(([path]) => {
    const steps = path.split('/').map(unescapePointer)
    const valueAt = (to: string[]) => to.reduce<unknown>((whole, step) => objectOf(whole)[step], card)
    const [map, id = '', member = ''] = steps
    // If the vCard had the coordinates or the time zone in a separate property, Stalwart would remove them from the
    // address and make another address of them.
    const isSeparateProperty = map === 'addresses' && ['coordinates', 'timeZone'].includes(member)
    return valueAt(steps) !== undefined && !(isSeparateProperty && valueAt([map, id, 'components']) !== undefined)
  })
  return Object.fromEntries(valid)
}
