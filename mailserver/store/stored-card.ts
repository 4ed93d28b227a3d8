import { invalidProperties } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject, asObject } from '../../shared/lib/json.ts'
import { unescapePointer } from '../../shared/lib/json-pointer.ts'
import { regrouped } from '../vcard/regroup.ts'

const TEXTS = ['@type', 'version', 'created', 'kind', 'language', 'prodId', 'uid', 'updated']
const MAPS = [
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
/** The members that the server would have made itself elsewhere: here they stay as sent, null too. */
const KEPT_NULL = ['created', 'updated', 'prodId']

/** What a card has when nothing is named; `vCard` comes only when asked for. */
export const CARD_PROPERTIES = ['addressBookIds', ...TEXTS, ...MAPS]

const LARGEST = 524_288

/**
 * A card as the server gives it back. It keeps vCards, and a vCard has no place for some of what JSContact can say;
 * members that it does not know are refused at the top and kept inside of entries.
 */
export function storedCard(given: JsonObject): JsonObject {
  const unknown = Object.keys(given).find((name) => name !== 'vCard' && !CARD_PROPERTIES.includes(name))
  if (unknown !== undefined) throw invalidProperties('This property cannot be kept.', unknown)
  if (entriesOf(given.media).some(([, media]) => 'blobId' in media)) {
    throw invalidProperties('Pictures cannot be blobs.', 'media')
  }
  if (sizeOf(given) > LARGEST) throw invalidProperties('The card is too large.')
  const kept = Object.fromEntries(Object.entries(given).filter(([name, value]) => isKept(name, value)))
  const card = regrouped(withOtherName(kept))
  const isDerived = !isObject(card.name) || typeof card.name.full !== 'string'
  const name = storedName(asObject(card.name))
  const { addresses, vCard: split } = withSplitAddresses(card)
  const organizations = entriesOf(card.organizations)
  const titles = mapped(card.titles, ({ kind = 'title', ...title }) => ({
    ...(kind === 'role' && organizations.length === 1 ? { organizationId: organizations[0]![0] } : {}),
    ...title,
    kind,
  }))
  const services = entriesOf(card.onlineServices).filter(([, { uri }]) => typeof uri === 'string')
  const vCard = storedExtras(split, isDerived && name.components !== undefined)
  return withoutUndefined({
    ...wholeSeconds(card),
    name,
    addresses,
    titles,
    onlineServices: services.length > 0 ? Object.fromEntries(services) : undefined,
    vCard,
  })
}

/** Of two names the one that was kept beside the card comes first in its vCard, and counts when that is read again. */
function withOtherName(card: JsonObject): JsonObject {
  const { name, vCard } = card
  const rows = isObject(vCard) && Array.isArray(vCard.properties) ? vCard.properties : []
  const other = rows.findIndex((row) => Array.isArray(row) && row[0] === 'fn')
  if (!isObject(name) || !isObject(vCard) || other < 0) return card
  const properties = rows.with(other, ['fn', {}, 'unknown', name.full])
  return { ...card, name: { ...name, full: rows[other][3] }, vCard: { ...vCard, properties } }
}

/** How the parts of a card were written that it still has. */
function stillThere(converted: JsonObject, card: JsonObject): JsonObject {
  const valueAt = (path: string) => {
    const steps = path.split('/').map((step) => unescapePointer(step))
    return steps.reduce<unknown>((inner, step) => (isObject(inner) ? inner[step] : undefined), card)
  }
  return Object.fromEntries(Object.entries(converted).filter(([path]) => valueAt(path) !== undefined))
}

function isKept(name: string, value: unknown): boolean {
  if (value === null) return KEPT_NULL.includes(name)
  return TEXTS.includes(name) ? typeof value === 'string' : isObject(value) && Object.keys(value).length > 0
}

function storedName({ defaultSeparator, ...name }: JsonObject): JsonObject {
  const components = Array.isArray(name.components) ? name.components.filter(isObject) : []
  if (components.length === 0) return { ...name, full: name.full ?? '' }
  const separator = typeof defaultSeparator === 'string' && defaultSeparator !== '' ? defaultSeparator : undefined
  const full = components.map(({ value }) => value).join(separator ?? ' ')
  return {
    full,
    ...name,
    components,
    isOrdered: true,
    ...(separator === undefined ? {} : { defaultSeparator: separator }),
  }
}

/** Rows without a place in JSContact, and how the others were written in the vCard. */
function storedExtras(given: unknown, hasDerivedName: boolean): JsonObject | undefined {
  const { properties, convertedProperties } = asObject(given)
  const rows = (Array.isArray(properties) ? properties : [])
    .filter(Array.isArray)
    .map(([name, parameters, , value]) => [String(name).toLowerCase(), parameters, 'unknown', value])
    // Their order can change with any write.
    .reverse()
  const converted = {
    ...asObject(convertedProperties),
    ...(hasDerivedName ? { 'name/full': { parameters: { derived: 'true' } } } : {}),
  }
  const extras = {
    ...(Object.keys(converted).length > 0 ? { convertedProperties: converted } : {}),
    ...(rows.length > 0 ? { properties: rows } : {}),
  }
  return Object.keys(extras).length > 0 ? extras : undefined
}

/**
 * A zone or a place on earth that once stood in a line of its own does so again, as an address of its own, when a card
 * is written with what tells how it was read.
 */
function withSplitAddresses(card: JsonObject): { addresses: JsonObject | undefined; vCard: unknown } {
  const { addresses, vCard } = card
  const converted = { ...convertedOf(vCard) }
  const split: JsonObject = {}
  const add = (address: JsonObject, own?: string) => {
    const place = Object.keys(split).length + 1
    const id = own === undefined ? `k${place}` : Object.hasOwn(split, own) ? `${own}-${place}` : own
    split[id] = address
    return id
  }
  for (const [id, address] of entriesOf(addresses)) {
    const { components = [], ...rest }: JsonObject = address
    const lines = ['timeZone', 'coordinates'].flatMap((member) => {
      const { [`addresses/${id}/${member}`]: told } = converted
      delete converted[`addresses/${id}/${member}`]
      return told === undefined || rest[member] === undefined ? [] : [{ member, told }]
    })
    for (const { member, told } of lines) {
      const own = add({ [member]: rest[member] })
      converted[`addresses/${own}/${member}`] = told
      delete rest[member]
    }
    const isOrdered = Array.isArray(components) && components.length > 0
    if (lines.length > 0 && !isOrdered && Object.keys(rest).length === 0) continue
    add({ ...rest, components, ...(isOrdered ? { isOrdered } : {}) }, id)
  }
  return {
    addresses: Object.keys(split).length > 0 ? split : undefined,
    vCard: {
      ...asObject(vCard),
      convertedProperties: stillThere(converted, { ...card, addresses: split }),
    },
  }
}

function convertedOf(vCard: unknown): JsonObject {
  return asObject(asObject(vCard).convertedProperties)
}

function entriesOf(map: unknown): [string, JsonObject][] {
  return isObject(map) ? Object.entries(map).filter((entry): entry is [string, JsonObject] => isObject(entry[1])) : []
}

function mapped(map: unknown, change: (entry: JsonObject) => JsonObject): JsonObject | undefined {
  const entries = entriesOf(map).map(([id, entry]) => [id, change(entry)])
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

const TIME = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)\.\d+Z$/

function wholeSeconds(value: JsonObject): JsonObject {
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      if (isObject(member)) return [name, wholeSeconds(member)]
      return [name, typeof member === 'string' ? member.replace(TIME, '$1Z') : member]
    }),
  )
}

/** Pictures count as the bytes that they are, not as the text they are written in. */
function sizeOf(card: JsonObject): number {
  const pictures = entriesOf(card.media).map(([, { uri }]) => (typeof uri === 'string' ? uri.length : 0))
  return Buffer.byteLength(JSON.stringify(card)) - pictures.reduce((total, length) => total + length / 4, 0)
}

function withoutUndefined(value: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined))
}
