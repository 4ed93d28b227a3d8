import { type JsonObject, objectOf } from '../../shared/lib/json.ts'

/**
 * A preference per account. All accounts share one key in the browser's storage. `event` is sent when a preference
 * changes.
 */
export function accountPreference<T>(key: string, parse: (stored: unknown) => T, event?: string) {
  return {
    read(scope: string): T {
      try {
        const preferences = readAll(key)
        return parse(Object.hasOwn(preferences, scope) ? preferences[scope] : undefined)
      } catch {
        return parse(undefined)
      }
    },
    write(scope: string, value: T): boolean {
      try {
        const preferences = new Map(Object.entries(readAll(key))).set(scope, value)
        localStorage.setItem(key, JSON.stringify(Object.fromEntries(preferences)))
      } catch {
        return false
      }
      if (event) window.dispatchEvent(new Event(event))
      return true
    },
  }
}

function readAll(key: string): JsonObject {
  const preferences: unknown = JSON.parse(localStorage.getItem(key) ?? '{}')
  return objectOf(preferences)
}

/** Returns the value if it is one of the allowed numbers, otherwise undefined. */
export function oneOfNumbers<T extends number>(choices: readonly T[], value: unknown): T | undefined {
  return choices.find((choice) => choice === value)
}
