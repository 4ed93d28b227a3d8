/** Names one mail account across its connections; keys everything that the page keeps for an account. */
export type DraftScope = string

export function draftScope(serverId: string, username: string, accountId: string): DraftScope {
  return JSON.stringify([serverId, username, accountId])
}

/** Names a mailbox identity, whatever account of it is shown. */
export function connectionKey({ serverId, username }: { serverId: string; username: string }): string {
  return JSON.stringify([serverId, username])
}

/** The mailbox identity that an account belongs to, as `connectionKey` gives it; empty for other texts. */
export function connectionKeyOf(scope: DraftScope): string {
  try {
    const parts: unknown = JSON.parse(scope)
    return Array.isArray(parts) && parts.length === 3 ? JSON.stringify(parts.slice(0, 2)) : ''
  } catch {
    return ''
  }
}
