import { type JsonObject, object } from '../../../shared/json.ts'
import { unescapePointer } from '../../../shared/json-pointer.ts'
import { memberPatch } from '../../jmap/patches.ts'
import { COLLECTIONS, FURTHER_COLLECTIONS } from './card-members.ts'
import { canonicalJson } from './fingerprint.ts'

const ENTRIES = [...COLLECTIONS, ...FURTHER_COLLECTIONS]

/**
 * What makes a stored card say what is wanted. The mail server keeps how a vCard wrote each entry, the labels of phones
 * among it. With any write it puts these labels on the entries anew, by an order that it does not keep: labels change
 * places, and numbers get lost. Maps of such entries stay right when each write brings them along, whole and in the
 * order of their ids. Nothing goes by itself either: an entry that is taken out singly leaves an empty one behind.
 */
export function cardPatch(card: JsonObject, { vCard: given, ...wanted }: JsonObject): JsonObject {
  const after = { ...card, ...wanted }
  const vCard = extrasAfter(card, after, given)
  const changed = Object.keys(wanted).filter((name) => !isSame(card[name], wanted[name]))
  const extras = isSame(objectOf(card.vCard), vCard) ? {} : { vCard }
  if (changed.length === 0 && !('vCard' in extras)) return {}
  const paths = Object.keys(objectOf(vCard.convertedProperties))
  const written = new Set([...changed, ...ENTRIES.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))])
  const members = Object.fromEntries([...written].map((name) => [name, after[name] ?? null]))
  return { ...memberPatch(withSortedEntries(members)), ...extras }
}

/** What the vCard of a card holds beside JSContact after a change, with what the change itself brings along. */
function extrasAfter(card: JsonObject, after: JsonObject, given: unknown): JsonObject {
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const { convertedProperties: added, ...rest } = given === undefined ? others : objectOf(given)
  const origins = { ...objectOf(convertedProperties) }
  // A name that was made of its parts is not any more.
  if (!isSame(objectOf(card.name).full, objectOf(after.name).full)) delete origins['name/full']
  const left = originsIn(after, { ...origins, ...objectOf(added) })
  return Object.keys(left).length > 0 ? { ...rest, convertedProperties: left } : rest
}

/** The members of a card with their entries in the order of the ids, in which the mail server finds their labels. */
export function withSortedEntries(members: JsonObject): JsonObject {
  return Object.fromEntries(
    Object.entries(members).map(([name, value]) => {
      if (!object(value)) return [name, value]
      return [name, Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))]
    }),
  )
}

/** How a vCard wrote the entries that a card has, without what would spoil it. */
export function originsIn(card: JsonObject, converted: unknown): JsonObject {
  const all = Object.entries(objectOf(converted))
  // A place or a time zone that stood beside an address would become an address of its own.
  const isApart = all.some(([path]) => /^addresses\/[^/]+\/(coordinates|timeZone)$/.test(path))
  const kept = all.filter(([path]) => {
    const value = path.split('/').reduce<unknown>((whole, step) => objectOf(whole)[unescapePointer(step)], card)
    return value !== undefined && !(isApart && path.startsWith('addresses/'))
  })
  return Object.fromEntries(kept)
}

function isSame(before: unknown, after: unknown): boolean {
  return canonicalJson(before ?? null) === canonicalJson(after ?? null)
}

function objectOf(value: unknown): JsonObject {
  return object(value) ? value : {}
}
