import { useMemo } from 'react'
import { objectOf } from '../../shared/lib/json.ts'
import { UNIFIED_INBOX_ID } from '../api/unified-accounts.ts'

/** The maximum number of scopes. Beyond it, the one that was opened longest ago is removed. */
export const NAVIGATION_MEMORY_LIMIT = 24
const MAX_VALUE_LENGTH = 16_384

/** A remembered value, such as the scroll position of a list or the open folder. */
export interface NavigationMemory<T> {
  /** The value when the memory was opened. */
  saved: T | undefined
  read(): T | undefined
  save(value: T): void
}

/** The values of each scope as JSON, by area. The scope that was opened last comes last. */
const scopes = new Map<string, Map<string, string>>()

/**
 * Remembers where the user was until the page is closed. Never written to disk. A scope is a mail account or another
 * identity, an area is one kind of value in it. Once a scope was removed, its existing memories no longer store
 * anything.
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

/** Removes everything about a mailbox, including scopes in which it was combined with others. */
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

/** Lets "All inboxes" open at the last position in their list, even if another section or folder was open there. */
export function forgetPlaceInAllInboxes(): void {
  for (const [scope, areas] of scopes) {
    if (partsOf(scope)[0] !== 'unified') continue
    areas.delete('navigation')
    const { folder } = objectOf(JSON.parse(areas.get('mail') ?? '{}'))
    if (folder !== UNIFIED_INBOX_ID) areas.delete('mail')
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
