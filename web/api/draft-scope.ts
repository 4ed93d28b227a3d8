/** Names one mail account across its connections; keys everything that the page keeps for an account. */
export type DraftScope = string

export function draftScope(serverId: string, username: string, accountId: string): DraftScope {
  return JSON.stringify([serverId, username, accountId])
}
