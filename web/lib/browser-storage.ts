import { type JsonObject, objectOf } from '../../shared/lib/json.ts'

/** Returns the stored text, or null if there is none or the browser doesn't allow storage. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Returns an object that was stored as JSON, or an empty object if there is no readable one. */
export function readStoredObject(key: string): JsonObject {
  const stored = readJson(key)
  return objectOf(stored)
}

/** Returns a list that was stored as JSON, or an empty list if there is no readable one. */
export function readStoredList(key: string): unknown[] {
  const stored = readJson(key)
  return Array.isArray(stored) ? stored : []
}

/** Stores a text, or removes it if `value` is null. Returns false if the browser doesn't allow storage. */
export function writeStored(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

/** Returns the text that was last stored with `writeInTab`: in this tab, or in another one if this tab is new. */
export function readInTab(key: string): string | null {
  try {
    const value = sessionStorage.getItem(key) ?? readStored(key) ?? ''
    // Other tabs may store another text before this one is reloaded.
    sessionStorage.setItem(key, value)
    return value || null
  } catch {
    return null
  }
}

/** Stores a text for reloads of this tab, and for new tabs. */
export function writeInTab(key: string, value: string): void {
  try {
    sessionStorage.setItem(key, value)
  } catch {
    // Without storage, a reload opens the first mailbox.
  }
  writeStored(key, value)
}

function readJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? 'null')
  } catch {
    return null
  }
}
