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

/**
 * Copies all records whose key contains `from`, and the entries of other records that have such a key. The copies have
 * `to` instead. Existing records and entries stay as they are.
 */
export function copyStored(from: string, to: string): void {
  const rename = (text: string) => replaceInJson(text, from, to)
  try {
    for (const [key, text] of Object.entries(localStorage)) {
      const newKey = rename(key)
      const newText = rename(text)
      if (newKey !== key) localStorage.setItem(newKey, localStorage.getItem(newKey) ?? text)
      else if (newText !== text) localStorage.setItem(key, JSON.stringify(merge(JSON.parse(text), JSON.parse(newText))))
    }
  } catch {
    // Without storage, there is nothing to copy.
  }
}

/** Also replaces what is inside JSON texts that other JSON texts contain, where it has more backslashes. */
function replaceInJson(text: string, from: string, to: string, maxDepth = 3): string {
  const quote = (part: string) => JSON.stringify(part).slice(1, -1)
  const replaced = text.replaceAll(from, to)
  return maxDepth ? replaceInJson(replaced, quote(from), quote(to), maxDepth - 1) : replaced
}

function merge(original: unknown, renamed: unknown): unknown {
  if (Array.isArray(original) && Array.isArray(renamed)) return [...new Set([...original, ...renamed])]
  return { ...objectOf(renamed), ...objectOf(original) }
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
