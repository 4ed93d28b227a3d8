import { hash } from 'node:crypto'
import type { ProviderSettings } from '../../shared/session.ts'
import { customRecord } from '../bridge/other-provider.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { type JmapDiscovery, savedDiscovery } from '../jmap/discovery.ts'
import type { SessionAuth, SignInSession } from '../session-types.ts'
import type { Vault } from '../vault/vault.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'

const SESSION_ID = /^[\w-]{43}$/

/** Keeps the remembered sign-ins. */
export interface SessionStore {
  /** By their ids. */
  load: () => Map<string, SignInSession>
  save: (sessions: ReadonlyMap<string, SignInSession>) => void
}

/** Gives the entry of a saved "Other mail provider", or nothing when the policy no longer allows it. */
type ResolveCustom = (record: ProviderSettings, username: string) => ServerEntry | undefined

interface SavedSignIn {
  serverId: string
  custom?: ProviderSettings
  connectionId: string
  jmap: JmapDiscovery
  auth: SessionAuth
  csrf: string
  expires: number
  remember: true
}

export function sessionStore(
  vault: Vault,
  config: AppConfig,
  now: () => number,
  resolveCustom: ResolveCustom,
): SessionStore {
  const file = sessionsFile(vault, config)
  const serverOf = ({ serverId, custom, jmap }: SavedSignIn) => {
    const configured = () => config.servers.find(({ id }) => id === serverId)
    const server = custom ? resolveCustom(custom, jmap.username) : configured()
    return server?.id === serverId ? server : undefined
  }
  return {
    load() {
      const sessions = new Map<string, SignInSession>()
      // Sign-ins of another configuration do not open: everybody signs in again.
      for (const [id, saved] of savedRows(file) ?? []) {
        const server = SESSION_ID.test(id) && saved.expires > now() ? serverOf(saved) : undefined
        if (server) sessions.set(id, restored(saved, server))
      }
      return sessions
    },
    save(sessions) {
      const remembered = [...sessions].filter(([, { remember, expires }]) => remember && expires > now())
      file.write(remembered.map(([id, session]) => [id, savedForm(session)]))
    },
  }
}

/** The file of remembered sign-ins, which opens only under the configuration that wrote it. */
export function sessionsFile(vault: Vault, config: AppConfig): VaultFile {
  const binding = hash('sha256', JSON.stringify(config), 'buffer')
  return vault.store('sessions', (path, key) => new VaultFile(path, key, binding))
}

/** The rows of a sessions file; nothing when it does not open. One that cannot be read at all must not be overwritten. */
export function savedRows(file: VaultFile): [string, SavedSignIn][] | undefined {
  try {
    const rows = file.read() ?? []
    return Array.isArray(rows) ? rows : undefined
  } catch (error) {
    if (error instanceof UnreadableFile) return undefined
    throw error
  }
}

function savedForm({ server, jmap, auth, csrf, expires, connectionId }: SignInSession): SavedSignIn {
  return {
    serverId: server.id,
    ...(server.custom && { custom: customRecord(server) }),
    connectionId,
    jmap: savedDiscovery(jmap),
    auth,
    csrf,
    expires,
    remember: true,
  }
}

function restored(
  { connectionId, jmap, auth, csrf, expires, remember }: SavedSignIn,
  server: ServerEntry,
): SignInSession {
  return { server, jmap, auth, csrf, expires, remember, connectionId }
}
