import { useSyncExternalStore } from 'react'
import { readStored, writeStored } from '../lib/browser-storage.ts'

/** A choice kept in this browser. Its own tab follows through a window event, other tabs through the storage notice. */
interface StoredPreference<T> {
  read(): T
  /** False when the browser refused to store it; the choice then holds for this page only. */
  write(value: T): boolean
  subscribe(listener: () => void): () => void
}

/** `parse` judges the stored text (null when there is none) and gives the default for what it does not know. */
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

/** One of several values; anything else reads as the default. */
export function oneOf<T extends string>(values: readonly T[], fallback: T): (stored: string | null) => T {
  return (stored) => values.find((value) => value === stored) ?? fallback
}

/** On unless it was switched off. */
export function onByDefault(stored: string | null): boolean {
  return stored !== 'off'
}

/** Calls the listener on the window event, and when another tab changes a key or clears the storage. */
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
