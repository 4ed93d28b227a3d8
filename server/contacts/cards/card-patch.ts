import { type JsonObject, object } from '../../../shared/json.ts'
import { pointer } from '../../../shared/json-pointer.ts'
import { COLLECTIONS } from './card-members.ts'
import { canonicalJson } from './fingerprint.ts'

/** How far down a change is written singly: to the members of an entry, or to those of the name. Else a member is whole. */
const DEPTHS = new Map([
  ['name', 1],
  ...[...COLLECTIONS, 'cryptoKeys', 'directories'].map((name): [string, number] => [name, 2]),
])

/**
 * What makes a stored card say what is wanted, and touches nothing else: the mail server keeps how a vCard wrote each
 * entry, the labels of phones among it, and ties that to their order. Where a map is written whole, labels go astray.
 */
export function cardPatch(card: JsonObject, { vCard, ...wanted }: JsonObject): JsonObject {
  const patch = Object.fromEntries(
    Object.entries(wanted).flatMap(([name, value]) =>
      differences(pointer(name), card[name], value, DEPTHS.get(name) ?? 0),
    ),
  )
  const before = object(card.vCard) ? card.vCard : {}
  const extras = vCard === undefined ? before : object(vCard) ? vCard : {}
  const convertedProperties = {
    ...stillTrue(before.convertedProperties, patch),
    ...(extras === before ? {} : objectOf(extras.convertedProperties)),
  }
  const { convertedProperties: _, ...rest } = extras
  const after = Object.keys(convertedProperties).length > 0 ? { ...rest, convertedProperties } : rest
  return canonicalJson(before) === canonicalJson(after) ? patch : { ...patch, vCard: after }
}

function differences(path: string, before: unknown, after: unknown, depth: number): [string, unknown][] {
  if (canonicalJson(before ?? null) === canonicalJson(after ?? null)) return []
  const isWhole = depth === 0 || !isFilled(before) || !isFilled(after)
  if (isWhole) return [[path, after ?? null]]
  const names = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...names].flatMap((name) => differences(`${path}/${pointer(name)}`, before[name], after[name], depth - 1))
}

/** How the entries were written, without what would spoil the card now. */
function stillTrue(converted: unknown, patch: JsonObject): JsonObject {
  const all = Object.entries(objectOf(converted))
  // A place or a time zone that stood beside an address would become an address of its own.
  const isApart = all.some(([path]) => /^addresses\/[^/]+\/(coordinates|timeZone)$/.test(path))
  const kept = all.filter(([path]) => {
    const [member = ''] = path.split('/')
    // A name that was made of its parts is not any more.
    const isStale = Object.hasOwn(patch, member) || (path === 'name/full' && Object.hasOwn(patch, path))
    return !isStale && !(isApart && member === 'addresses')
  })
  return Object.fromEntries(kept)
}

function isFilled(value: unknown): value is JsonObject {
  return object(value) && Object.keys(value).length > 0
}

function objectOf(value: unknown): JsonObject {
  return object(value) ? value : {}
}
