import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainTextLine } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_ROWS = 50
const MAX_KEY_BYTES = 1024

/** A row of the editor. Its id is the key of the entry in the card. */
export type EditorRow = JsonObject & { id: string }

/** Whether a value is a text without line breaks and tabs. It may be empty. */
export function isSingleLine(value: unknown, maxBytes: number): value is string {
  return isPlainTextLine(value, maxBytes) && !value.includes('\t')
}

/** Whether a value is a list of rows with distinct ids. */
export function isRowList(value: unknown): value is EditorRow[] {
  if (!Array.isArray(value) || value.length > MAX_ROWS) return false
  const keys = value.map((row) => (isObject(row) ? row.id : undefined))
  return keys.every((key) => key !== '' && isSingleLine(key, MAX_KEY_BYTES)) && new Set(keys).size === keys.length
}

/** The entry with a key, or an empty object. */
export function entryOf(map: unknown, key: string): JsonObject {
  const entry = isObject(map) && Object.hasOwn(map, key) ? map[key] : undefined
  return objectOf(entry)
}

/** The entries of a map, sorted by key because mail servers return them in a different order each time. */
export function entriesOf(map: unknown): [string, JsonObject][] {
  const entries = Object.entries(objectOf(map)).filter((entry): entry is [string, JsonObject] => isObject(entry[1]))
  return entries.sort(([a], [b]) => (a < b ? -1 : 1))
}

/** The categories of a card. Some programs write an empty one, which is left out. */
export function categoriesOf({ keywords }: JsonObject): string[] {
  return trueKeys(keywords)
    .filter((name) => name.trim() !== '')
    .sort()
}

/** The value of a property in a patch. Null removes the property, since a card has no empty maps. */
export function mapOrNull<Value>(entries: [string, Value][]): Record<string, Value> | null {
  return entries.length > 0 ? Object.fromEntries(entries) : null
}

export function asString(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function invalidDetails(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_DETAILS', message)
}
