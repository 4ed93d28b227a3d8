import { isObject } from '../../../shared/lib/json.ts'

/** The entries of a JSCalendar file, each as JSON. Undefined if the file is not JSON. */
export type JsonTexts = string[] | undefined

/** Splits a file that has a group, a list or a single entry. Returns no entries if there are more than `maxEntries`. */
export function splitJsonCalendar(text: string, maxEntries: number): JsonTexts {
  try {
    const value: unknown = JSON.parse(text)
    const entries = Array.isArray(value)
      ? value
      : isObject(value) && value['@type'] === 'Group'
        ? value.entries
        : [value]
    return Array.isArray(entries) && entries.length <= maxEntries ? entries.map((entry) => JSON.stringify(entry)) : []
  } catch {
    return undefined
  }
}
