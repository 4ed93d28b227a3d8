import { isObject } from '../../../shared/lib/json.ts'

/** The entries of a JSCalendar file, each as a text of its own: a group, a list or one entry. Nothing for other texts. */
export type JsonEntries = string[] | undefined

export function jsonEntries(text: string, most: number): JsonEntries {
  try {
    const value: unknown = JSON.parse(text)
    const entries = Array.isArray(value)
      ? value
      : isObject(value) && value['@type'] === 'Group'
        ? value.entries
        : [value]
    return Array.isArray(entries) && entries.length <= most ? entries.map((entry) => JSON.stringify(entry)) : []
  } catch {
    return undefined
  }
}
