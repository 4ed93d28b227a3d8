import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_ROWS = 50
const MAX_KEY_BYTES = 1024

/** An editor's row of a map in a card, under its key there. */
export type EditorRow = JsonObject & { id: string }

/** Text of one line and at most so many bytes; it may be empty. */
export function isSingleLine(value: unknown, maxBytes: number): value is string {
  return isPlainTextLine(value, maxBytes) && !value.includes('\t')
}

/** The rows of a map, each under a key of its own. */
export function isRowList(value: unknown): value is EditorRow[] {
  if (!Array.isArray(value) || value.length > MAX_ROWS) return false
  const keys = value.map((row) => (isObject(row) ? row.id : undefined))
  return keys.every((key) => key !== '' && isSingleLine(key, MAX_KEY_BYTES)) && new Set(keys).size === keys.length
}

/** The object under a key of a stored map, or an empty one. */
export function entryOf(map: unknown, key: string): JsonObject {
  const entry = isObject(map) && Object.hasOwn(map, key) ? map[key] : undefined
  return asObject(entry)
}

/** The objects of a stored map by their keys, which mail servers tell in another order each time. */
export function entriesOf(map: unknown): [string, JsonObject][] {
  const entries = Object.entries(asObject(map)).filter((entry): entry is [string, JsonObject] => isObject(entry[1]))
  return entries.sort(([a], [b]) => (a < b ? -1 : 1))
}

/** The categories that a card is in. Some programs write an empty one. */
export function categoriesOf({ keywords }: JsonObject): string[] {
  return trueKeys(keywords)
    .filter((name) => name.trim() !== '')
    .sort()
}

/** A map as a patch sets it: null takes an empty one out of the card. */
export function mapOrNull<Value>(entries: [string, Value][]): Record<string, Value> | null {
  return entries.length > 0 ? Object.fromEntries(entries) : null
}

export function asString(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function invalidDetails(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_DETAILS', message)
}
