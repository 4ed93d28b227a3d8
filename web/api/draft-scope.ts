/**
 * Identifies a mail account, whichever connection it is used through. Everything that the page stores for an account
 * uses this key.
 */
export type DraftScope = string

export function draftScope(serverId: string, username: string, accountId: string): DraftScope {
  return JSON.stringify([serverId, username, accountId])
}

/** Identifies a mailbox by server and username, whichever of its accounts is shown. */
export function connectionKey({ serverId, username }: { serverId: string; username: string }): string {
  return JSON.stringify([serverId, username])
}

/** Returns the `connectionKey` that a `DraftScope` belongs to, or an empty text if it isn't one. */
export function connectionKeyOf(scope: DraftScope): string {
  try {
    const parts: unknown = JSON.parse(scope)
    return Array.isArray(parts) && parts.length === 3 ? JSON.stringify(parts.slice(0, 2)) : ''
  } catch {
    return ''
  }
}
