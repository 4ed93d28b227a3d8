import { asObject, type JsonObject } from '../../shared/lib/json.ts'

/** What this browser keeps under a key; null when there is nothing, or when it keeps nothing at all. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** An object that was stored as JSON; empty when there is none that can be read. */
export function readStoredObject(key: string): JsonObject {
  const stored = readJson(key)
  return asObject(stored)
}

/** A list that was stored as JSON; empty when there is none that can be read. */
export function readStoredList(key: string): unknown[] {
  const stored = readJson(key)
  return Array.isArray(stored) ? stored : []
}

/** False when the browser refuses. Null takes away what it kept. */
export function writeStored(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

function readJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? 'null')
  } catch {
    return null
  }
}
