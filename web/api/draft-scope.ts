/**
 * The key under which the page stores everything that belongs to a mail account: not only drafts, but also its
 * settings, tags and so on. It stays the same when the user signs in again.
 */
export type DraftScope = string

export function draftScope(serverId: string, username: string, accountId: string): DraftScope {
  return JSON.stringify([serverId, username, accountId])
}

/** Identifies a mailbox, which can have several accounts, by its server and user name. */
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
