import { hash, randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderSettings } from '../../shared/session.ts'
import type { SessionAuth, SignInSession } from '../accounts/session-types.ts'
import { customRecord } from '../bridge/other-provider.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { discoveryKeys, type JmapDiscovery } from '../jmap/discovery.ts'
import { UnreadableFile, VaultFile } from './vault-file.ts'

const KEY_BYTES = 32
const SESSION_ID = /^[\w-]{43}$/
/** Whatever of these exists cannot be read again without its key. */
const ENCRYPTED = [
  'sessions',
  'templates',
  'mail-imports',
  'contact-merges',
  'calendar-feeds',
  'file-staging',
  'file-folders',
  'office-staging',
  'office-relative',
  'bridge-profiles',
]

/** The server's encrypted storage. */
export interface SessionVault {
  /** The remembered sign-ins, by their ids. */
  load: () => Map<string, SignInSession>
  save: (sessions: ReadonlyMap<string, SignInSession>) => void
  /** Opens a feature's own store, on a path in the vault's directory and with the vault's key. */
  store: <Store>(name: string, opener: (path: string, key: Buffer) => Store) => Store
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

/** Opens the vault in a directory; without one nothing is remembered. */
export function sessionStore(
  directory: string | undefined,
  config: AppConfig,
  now: () => number,
  suppliedKey: Buffer | undefined,
  resolveCustom: ResolveCustom,
): SessionVault | undefined {
  if (directory === undefined) return undefined
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  chmodSync(directory, 0o700)
  const key = suppliedKey ? suppliedCopy(suppliedKey) : ownKey(directory)
  const file = sessionsFile(directory, key, config)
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
    store: (name, opener) => opener(join(directory, name), key),
  }
}

/** The file of remembered sign-ins, which opens only under the configuration that wrote it. */
export function sessionsFile(directory: string, key: Buffer, config: object): VaultFile {
  return new VaultFile(join(directory, 'sessions'), key, hash('sha256', JSON.stringify(config), 'buffer'))
}

export function suppliedCopy(key: Buffer): Buffer {
  if (key.length !== KEY_BYTES) throw new Error('Invalid supplied session vault key')
  return Buffer.from(key)
}

function ownKey(directory: string): Buffer {
  const path = join(directory, 'key')
  if (!existsSync(path)) {
    if (ENCRYPTED.some((name) => existsSync(join(directory, name)))) throw new Error('Session vault key is missing')
    writeFileSync(path, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx', flush: true })
  }
  const key = readFileSync(path)
  if (key.length !== KEY_BYTES) throw new Error('Invalid session vault key')
  return key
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
    jmap: Object.fromEntries(discoveryKeys.map((key) => [key, jmap[key]])) as unknown as JmapDiscovery,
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
