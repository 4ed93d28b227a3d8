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
export function cardPatch(card: JsonObject, { vCard, ...wanted }: JsonObject): JsonObject {
  const changed = Object.keys(wanted).filter((name) => !isSame(card[name], wanted[name]))
  const before = objectOf(card.vCard)
  const extras = vCard === undefined ? before : objectOf(vCard)
  if (changed.length === 0 && isSame(before, extras)) return {}

  const after = { ...card, ...wanted }
  const { convertedProperties: added, ...rest } = extras
  const convertedProperties = {
    ...stillTrue(objectOf(before.convertedProperties), card, after),
    ...(extras === before ? {} : objectOf(added)),
  }
  const paths = Object.keys(convertedProperties)
  const written = new Set([...changed, ...ENTRIES.filter((name) => paths.some((path) => path.startsWith(`${name}/`)))])
  const members = [...written].map((name) => [name, byId(after[name]) ?? null])
  const extrasAfter = paths.length > 0 ? { ...rest, convertedProperties } : rest
  return {
    ...memberPatch(Object.fromEntries(members)),
    ...(isSame(before, extrasAfter) ? {} : { vCard: extrasAfter }),
  }
}

/** The entries of a map in the order in which the mail server goes through them. */
export function byId(entries: unknown): unknown {
  if (!object(entries)) return entries
  return Object.fromEntries(Object.entries(entries).sort(([a], [b]) => (a < b ? -1 : 1)))
}

/** How the entries were written that are still there, without what would spoil the card now. */
function stillTrue(converted: JsonObject, card: JsonObject, after: JsonObject): JsonObject {
  const all = Object.entries(converted)
  // A place or a time zone that stood beside an address would become an address of its own.
  const isApart = all.some(([path]) => /^addresses\/[^/]+\/(coordinates|timeZone)$/.test(path))
  const kept = all.filter(([path]) => {
    const steps = path.split('/').map(unescapePointer)
    const valueIn = (whole: JsonObject) => steps.reduce<unknown>((value, step) => objectOf(value)[step], whole)
    // A name that was made of its parts is not any more.
    const isStale = path === 'name/full' && !isSame(valueIn(card), valueIn(after))
    return !isStale && valueIn(after) !== undefined && !(isApart && path.startsWith('addresses/'))
  })
  return Object.fromEntries(kept)
}

function isSame(before: unknown, after: unknown): boolean {
  return canonicalJson(before ?? null) === canonicalJson(after ?? null)
}

function objectOf(value: unknown): JsonObject {
  return object(value) ? value : {}
}
