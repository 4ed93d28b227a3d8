/*
 * Computes what a contact card looks like after a round trip through a vCard. `toStoredCard` first
 * rejects what can't be stored, then drops empty or mistyped members, and rewrites names,
 * addresses, titles and services from what is left. The order matters: the name swap has to
 * precede the derivation of the full name, and `splitAddresses` has to precede `toStoredVcard`,
 * because it moves conversion paths to the new address ids.
 */
import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { regroupLabels } from '../vcard/regroup-labels.ts'

/**
 * The list that a name is in decides how `isStorable` checks its value: these must be strings,
 * while the ones in the next list must be objects with at least one member.
 */
const TEXT_PROPERTIES = ['@type', 'version', 'created', 'kind', 'language', 'prodId', 'uid', 'updated']
const MAP_PROPERTIES = [
  'members',
  'relatedTo',
  'name',
  'nicknames',
  'organizations',
  'speakToAs',
  'titles',
  'emails',
  'onlineServices',
  'phones',
  'preferredLanguages',
  'calendars',
  'schedulingAddresses',
  'addresses',
  'cryptoKeys',
  'directories',
  'links',
  'media',
  'localizations',
  'anniversaries',
  'keywords',
  'notes',
  'personalInfo',
]
/** Stalwart doesn't update these properties itself. It stores them as sent, even null. */
const NULLABLE_PROPERTIES = ['created', 'updated', 'prodId']

/** The properties that are returned by default. `vCard` must be requested by name. */
export const CARD_PROPERTIES = ['addressBookIds', ...TEXT_PROPERTIES, ...MAP_PROPERTIES]

const MAX_CARD_SIZE = 524_288

/**
 * Returns a card as Stalwart returns it after it was stored. Stalwart stores vCards, which can't represent all of
 * JSContact. Unknown properties are rejected at the top level, but kept within entries.
 */
export function toStoredCard(input: JsonObject): JsonObject {
  const unknown = Object.keys(input).find((name) => name !== 'vCard' && !CARD_PROPERTIES.includes(name))
  if (unknown !== undefined) throw invalidProperties("This property can't be stored.", unknown)
  if (entriesOf(input.media).some(([, media]) => 'blobId' in media)) {
    throw invalidProperties("Photos can't be blobs.", 'media')
  }
  // The size is that of the card as sent, before unstorable members are dropped. Exactly the
  // maximum is still accepted.
  if (sizeOf(input) > MAX_CARD_SIZE) throw invalidProperties('The card is too large.')
  const storable = Object.fromEntries(Object.entries(input).filter(([name, value]) => isStorable(name, value)))
  const card = regroupLabels(withSwappedNames(storable))
  // This must be read before `toStoredName`, which fills in `full`, so that afterwards a derived
  // name looks like one that was sent.
  const hasDerivedName = !isObject(card.name) || typeof card.name.full !== 'string'
  const name = toStoredName(objectOf(card.name))
  const { addresses, vCard: splitVcard } = splitAddresses(card)
  const organizations = entriesOf(card.organizations)
  // A role is linked to the organization only if there is exactly one, as the choice would be
  // ambiguous otherwise. An `organizationId` in the entry itself wins, because it is spread later.
  const titles = mapEntries(card.titles, ({ kind = 'title', ...title }) => ({
    ...(kind === 'role' && organizations.length === 1 ? { organizationId: organizations[0]![0] } : {}),
    ...title,
    kind,
  }))
  const services = entriesOf(card.onlineServices).filter(([, { uri }]) => typeof uri === 'string')
  const vCard = toStoredVcard(splitVcard, hasDerivedName && name.components !== undefined)
  // The rewritten members come after the card's own and replace them. An undefined one thus
  // removes the member, for example `onlineServices` if no entry has a text `uri`.
  return withoutUndefined({
    ...withoutFractions(card),
    name,
    addresses,
    titles,
    onlineServices: services.length > 0 ? Object.fromEntries(services) : undefined,
    vCard,
  })
}

/**
 * If a card has another FN among its `vCard` properties, Stalwart writes that one first. So it is the name when the
 * vCard is read again.
 */
function withSwappedNames(card: JsonObject): JsonObject {
  const { name, vCard } = card
  const rows = isObject(vCard) && Array.isArray(vCard.properties) ? vCard.properties : []
  // A row is name, parameters, type and value, so the text is at index 3. With the full name "Ann"
  // and an `fn` row "Annie", the card gets the name "Annie" and the row gets "Ann". Only the first
  // such row is swapped.
  const otherIndex = rows.findIndex((row) => Array.isArray(row) && row[0] === 'fn')
  if (!isObject(name) || !isObject(vCard) || otherIndex < 0) return card
  const properties = rows.with(otherIndex, ['fn', {}, 'unknown', name.full])
  return { ...card, name: { ...name, full: rows[otherIndex][3] }, vCard: { ...vCard, properties } }
}

/** Removes the converted properties of members that the card doesn't have. */
function withoutMissingPaths(converted: JsonObject, card: JsonObject): JsonObject {
  const valueAt = (path: string) => {
    // The path is split before its steps are unescaped, so that an escaped slash within a key
    // doesn't count as a separator.
    const steps = path.split('/').map((step) => unescapePointer(step))
    return steps.reduce<unknown>((inner, step) => (isObject(inner) ? inner[step] : undefined), card)
  }
  return Object.fromEntries(Object.entries(converted).filter(([path]) => valueAt(path) !== undefined))
}

function isStorable(name: string, value: unknown): boolean {
  // `created: null` is kept, for example, but `uid: null` is dropped.
  if (value === null) return NULLABLE_PROPERTIES.includes(name)
  return TEXT_PROPERTIES.includes(name) ? typeof value === 'string' : isObject(value) && Object.keys(value).length > 0
}

function toStoredName({ defaultSeparator, ...name }: JsonObject): JsonObject {
  const components = Array.isArray(name.components) ? name.components.filter(isObject) : []
  // Even a card without a name gets one here, with an empty `full`. The separator is dropped, as
  // there is nothing to join.
  if (components.length === 0) return { ...name, full: name.full ?? '' }
  const separator = typeof defaultSeparator === 'string' && defaultSeparator !== '' ? defaultSeparator : undefined
  // The components "Ann" and "Lee" give "Ann Lee", or "Ann-Lee" with the separator "-". A `full`
  // that was sent replaces this result, because `name` is spread after it.
  const full = components.map(({ value }) => value).join(separator ?? ' ')
  return {
    full,
    ...name,
    components,
    isOrdered: true,
    ...(separator === undefined ? {} : { defaultSeparator: separator }),
  }
}

/** Returns the `vCard` member: the properties without an equivalent in JSContact, and how the others were written. */
function toStoredVcard(vCard: unknown, hasDerivedName: boolean): JsonObject | undefined {
  const { properties, convertedProperties } = objectOf(vCard)
  const rows = (Array.isArray(properties) ? properties : [])
    .filter(Array.isArray)
    .map(([name, parameters, , value]) => [String(name).toLowerCase(), parameters, 'unknown', value])
    // Their order can change with every write.
    .reverse()
  // The mark for a derived name is spread last, so it replaces a `name/full` conversion that was
  // sent.
  const converted = {
    ...objectOf(convertedProperties),
    ...(hasDerivedName ? { 'name/full': { parameters: { derived: 'true' } } } : {}),
  }
  const stored = {
    ...(Object.keys(converted).length > 0 ? { convertedProperties: converted } : {}),
    ...(rows.length > 0 ? { properties: rows } : {}),
  }
  // Undefined lets `toStoredCard` leave out the member. That matters because `splitAddresses`
  // returns a `vCard` object even for a card without one.
  return Object.keys(stored).length > 0 ? stored : undefined
}

/**
 * If a time zone or coordinates came from a TZ or GEO property, Stalwart writes them as such a property again. When it
 * reads that, they become separate addresses.
 */
function splitAddresses(card: JsonObject): { addresses: JsonObject | undefined; vCard: unknown } {
  const { addresses, vCard } = card
  // A copy, because entries are deleted and added below and the caller's card must not change.
  const converted = { ...convertedPropertiesOf(vCard) }
  const split: JsonObject = {}
  const addAddress = (address: JsonObject, ownId?: string) => {
    const position = Object.keys(split).length + 1
    // Separated members get ids by position, and an address keeps its own id unless that is taken.
    // If address `k1` has a street and a converted time zone, the time zone is added first as
    // `k1`, and the rest becomes `k1-2`.
    const id = ownId === undefined ? `k${position}` : Object.hasOwn(split, ownId) ? `${ownId}-${position}` : ownId
    split[id] = address
    return id
  }
  for (const [id, address] of entriesOf(addresses)) {
    const { components = [], ...rest }: JsonObject = address
    // Conversions are taken out under the old id before they are added under the new one. Both ids
    // can be the same, so deleting later could remove the new entry.
    const separateMembers = ['timeZone', 'coordinates'].flatMap((member) => {
      const { [`addresses/${id}/${member}`]: conversion } = converted
      delete converted[`addresses/${id}/${member}`]
      return conversion === undefined || rest[member] === undefined ? [] : [{ member, conversion }]
    })
    for (const { member, conversion } of separateMembers) {
      const newId = addAddress({ [member]: rest[member] })
      converted[`addresses/${newId}/${member}`] = conversion
      delete rest[member]
    }
    const isOrdered = Array.isArray(components) && components.length > 0
    // An address that had nothing but its separated members leaves no empty address behind.
    if (separateMembers.length > 0 && !isOrdered && Object.keys(rest).length === 0) continue
    addAddress({ ...rest, components, ...(isOrdered ? { isOrdered } : {}) }, id)
  }
  // Paths are checked against the split addresses, so a conversion whose member is no longer at
  // that id is dropped.
  return {
    addresses: Object.keys(split).length > 0 ? split : undefined,
    vCard: {
      ...objectOf(vCard),
      convertedProperties: withoutMissingPaths(converted, { ...card, addresses: split }),
    },
  }
}

function convertedPropertiesOf(vCard: unknown): JsonObject {
  return objectOf(objectOf(vCard).convertedProperties)
}

/**
 * Anything but an object counts as an empty map, and entries that aren't objects are skipped, so
 * callers can destructure entries without checks.
 */
function entriesOf(map: unknown): [string, JsonObject][] {
  return isObject(map) ? Object.entries(map).filter((entry): entry is [string, JsonObject] => isObject(entry[1])) : []
}

function mapEntries(map: unknown, change: (entry: JsonObject) => JsonObject): JsonObject | undefined {
  const entries = entriesOf(map).map(([id, entry]) => [id, change(entry)])
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/**
 * Matches only a complete UTC time with a fraction: "2024-05-01T10:00:00.123Z" becomes
 * "2024-05-01T10:00:00Z", and other strings stay as they are.
 */
const TIME = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)\.\d+Z$/

function withoutFractions(value: JsonObject): JsonObject {
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      if (isObject(member)) return [name, withoutFractions(member)]
      return [name, typeof member === 'string' ? member.replace(TIME, '$1Z') : member]
    }),
  )
}

/** Returns the size of a card. Photos count as their decoded bytes. */
function sizeOf(card: JsonObject): number {
  const pictures = entriesOf(card.media).map(([, { uri }]) => (typeof uri === 'string' ? uri.length : 0))
  // Base64 takes four characters for three bytes, so a quarter of each `uri` is subtracted:
  // 400,000 characters count as 300,000 bytes.
  return Buffer.byteLength(JSON.stringify(card)) - pictures.reduce((total, length) => total + length / 4, 0)
}

function withoutUndefined(value: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined))
}
