import { useSyncExternalStore } from 'react'
import { readStored, writeStored } from '../lib/browser-storage.ts'

/**
 * A preference in the browser's storage. This tab is notified of changes by a window event, other tabs by the storage
 * event.
 */
interface StoredPreference<T> {
  read(): T
  /** Returns false if the browser doesn't allow storage. The value then only applies to this page. */
  write(value: T): boolean
  subscribe(listener: () => void): () => void
}

/** `parse` converts the stored text (null if there is none), and returns the default for invalid values. */
export function storedPreference<T extends string | number | boolean>(
  key: string,
  parse: (stored: string | null) => T,
  event = `${key}:changed`,
): StoredPreference<T> {
  let unstoredValue: T | undefined
  return {
    read() {
      return unstoredValue ?? parse(readStored(key))
    },
    write(value) {
      unstoredValue = writeStored(key, textOf(value)) ? undefined : value
      window.dispatchEvent(new CustomEvent(event, { detail: value }))
      return unstoredValue === undefined
    },
    subscribe: (listener) => onPreferenceChange(event, key, listener),
  }
}

function textOf(value: string | number | boolean): string {
  return typeof value === 'boolean' ? (value ? 'on' : 'off') : String(value)
}

export function useStoredPreference<T>(preference: StoredPreference<T>): T {
  return useSyncExternalStore(preference.subscribe, preference.read)
}

/** Returns a parser for one of several values. Anything else becomes the default. */
export function oneOf<T extends string>(values: readonly T[], fallback: T): (stored: string | null) => T {
  return (stored) => values.find((value) => value === stored) ?? fallback
}

/** Parses a switch that is on by default. */
export function onByDefault(stored: string | null): boolean {
  return stored !== 'off'
}

/** Calls the listener for the window event, and when another tab changes one of the keys or clears the storage. */
export function onPreferenceChange(event: string, keys: string | string[], listener: () => void): () => void {
  const onStorage = (notice: StorageEvent) => {
    if (notice.key === null || [keys].flat().includes(notice.key)) listener()
  }
  window.addEventListener(event, listener)
  window.addEventListener('storage', onStorage)
  return () => {
    window.removeEventListener(event, listener)
    window.removeEventListener('storage', onStorage)
  }
}
