import { useMemo } from 'react'

/** More scopes than this, and the one opened longest ago is forgotten. */
export const NAVIGATION_MEMORY_LIMIT = 24
const MAX_VALUE_LENGTH = 16_384

/** What is remembered of one place: a list's scroll position, the open folder. */
export interface NavigationMemory<T> {
  /** The value at the time of opening. */
  saved: T | undefined
  read(): T | undefined
  save(value: T): void
}

/** Area names and their values as JSON, for each scope; the scope opened last stands last. */
const scopes = new Map<string, Map<string, string>>()

/**
 * Where the user was, for as long as the page stays open; never written to disk. A scope is a mail account or another
 * identity, an area names one kind of state in it. Once its scope has been forgotten, a memory keeps nothing any more.
 */
export function openNavigationMemory<T>(scope: string, area: string): NavigationMemory<T> {
  if (!scope) return { saved: undefined, read: () => undefined, save: () => {} }
  const areas = scopes.get(scope) ?? new Map<string, string>()
  scopes.delete(scope)
  scopes.set(scope, areas)
  for (const oldest of scopes.keys()) {
    if (scopes.size <= NAVIGATION_MEMORY_LIMIT) break
    scopes.delete(oldest)
  }
  const read = () => {
    const value = scopes.get(scope) === areas ? areas.get(area) : undefined
    return value === undefined ? undefined : (JSON.parse(value) as T)
  }
  const save = (value: T) => {
    const text = JSON.stringify(value)
    if (scopes.get(scope) === areas && text.length <= MAX_VALUE_LENGTH) areas.set(area, text)
  }
  return { saved: read(), read, save }
}

export function useNavigationMemory<T>(scope: string, area: string): NavigationMemory<T> {
  return useMemo(() => openNavigationMemory<T>(scope, area), [scope, area])
}

/** Drops what was remembered of a mailbox, also where it was shown together with others. */
export function forgetNavigationMemory(serverId: string, username: string): void {
  const isOfMailbox = (scope: unknown): boolean => {
    const parts = partsOf(scope)
    if (parts[0] === 'unified') return parts.slice(1).some(isOfMailbox)
    return parts[0] === serverId && parts[1] === username
  }
  for (const scope of [...scopes.keys()]) {
    if (isOfMailbox(scope)) scopes.delete(scope)
  }
}

function partsOf(scope: unknown): unknown[] {
  if (typeof scope !== 'string') return []
  try {
    const parts: unknown = JSON.parse(scope)
    return Array.isArray(parts) ? parts : []
  } catch {
    return []
  }
}
