import type { PublicConfig, PublicServer } from '../../shared/accounts/session.ts'
import { emailDomain, findSavedProvider } from './providers/provider-settings.ts'
import { savedBridge } from './providers/use-mail-bridge.ts'

/** Choices that are available in addition to the configured servers. */
export const OTHER_PROVIDER: PublicServer = {
  id: 'other',
  label: 'Other mail provider',
  password: true,
  oauth: false,
  needsAddress: true,
  appPassword: true,
  mailActions: true,
  drafts: true,
}
export const MAIL_BRIDGE: PublicServer = { ...OTHER_PROVIDER, id: 'bridge', label: 'Proton Mail (Bridge)' }

/** Whether the mail servers aren't configured, but set by the user. */
export function isCustom(server: PublicServer | undefined): boolean {
  return server === OTHER_PROVIDER || server === MAIL_BRIDGE
}

/** Whether people can still sign in to a server. The administrator may have removed it. */
export function hasServer({ servers, otherProvider }: PublicConfig, serverId: string): boolean {
  return serverId.startsWith('custom-') ? otherProvider : servers.some(({ id }) => id === serverId)
}

/**
 * Returns the chosen server. Without a choice, it is the provider that was saved for the domain of the user name, or the
 * first server.
 */
export function findServer(servers: PublicServer[], selectedId: string, username: string): PublicServer | undefined {
  // Otherwise, people who sign in again would send their password to the first provider in the list.
  const isSaved = !selectedId && findSavedProvider(emailDomain(username)) !== undefined
  // The server id of a mailbox with custom provider settings isn't in the list.
  const serverId = isSaved || selectedId.startsWith('custom-') ? OTHER_PROVIDER.id : selectedId
  const server = servers.find(({ id }) => id === serverId) ?? servers[0]
  const hasBridge =
    server === OTHER_PROVIDER && servers.includes(MAIL_BRIDGE) && savedBridge(emailDomain(username)) !== undefined
  return hasBridge ? MAIL_BRIDGE : server
}
