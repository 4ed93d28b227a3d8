import { hash } from 'node:crypto'
import { mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { ProviderSettings } from '../../shared/session.ts'
import { customRecord } from '../bridge/providers/other-provider.ts'
import type { AppConfig } from '../config.ts'
import type { ServerEntry } from '../config-types.ts'
import { type JmapDiscovery, savedDiscovery } from '../jmap/discovery.ts'
import type { SessionAuth, SignInSession } from '../session-types.ts'
import type { Vault } from '../vault/vault.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'

const SESSION_ID = /^[\w-]{43}$/
/** Milliseconds. */
const LONGEST_LIFE = 2_592_000_000

/** Keeps the remembered sign-ins. */
export interface SessionStore {
  /** By their ids. */
  load: () => Map<string, SignInSession>
  save: (id: string, session: SignInSession) => void
  remove: (id: string) => void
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
  const files = new SignInFiles(vault, config)
  const serverOf = ({ serverId, custom, jmap }: SavedSignIn) => {
    const configured = () => config.servers.find(({ id }) => id === serverId)
    const server = custom ? resolveCustom(custom, jmap.username) : configured()
    return server?.id === serverId ? server : undefined
  }
  return {
    load() {
      const sessions = new Map<string, SignInSession>()
      files.takeOverList()
      for (const { id, ...saved } of files.all()) {
        const server = SESSION_ID.test(id) && saved.expires > now() ? serverOf(saved) : undefined
        if (server) sessions.set(id, restored(saved, server))
        else files.of(id).delete()
      }
      return sessions
    },
    save: (id, session) => files.of(id).write({ id, ...savedForm(session) }),
    remove: (id) => files.of(id).delete(),
  }
}

interface SavedRow extends SavedSignIn {
  /** The secret that the browser's cookie holds: it stands in the encrypted text alone. */
  id: string
}

/** One file for each remembered sign-in, which opens only under the configuration that wrote it. */
export class SignInFiles {
  readonly #directory: string
  readonly #file: (path: string) => VaultFile
  /** Where they all stood once. */
  readonly #list: VaultFile

  constructor(vault: Vault, config: AppConfig) {
    const binding = hash('sha256', JSON.stringify(config), 'buffer')
    const { directory, file } = vault.store('sign-ins', (directory, key) => {
      mkdirSync(directory, { recursive: true, mode: 0o700 })
      return { directory, file: (path: string) => new VaultFile(path, key, binding) }
    })
    this.#directory = directory
    this.#file = file
    this.#list = vault.store('sessions', file)
  }

  of(id: string): VaultFile {
    return this.#file(join(this.#directory, hash('sha256', id)))
  }

  /** Those that open. Others wait for their configuration to come back, for as long as they could have lasted. */
  all(): SavedRow[] {
    return readdirSync(this.#directory).flatMap((name) => {
      const path = join(this.#directory, name)
      const row = readable<SavedRow>(this.#file(path))
      if (!row && Date.now() - statSync(path).mtimeMs > LONGEST_LIFE) this.#file(path).delete()
      return row ?? []
    })
  }

  isEmpty(): boolean {
    return readdirSync(this.#directory).length === 0
  }

  takeOverList(): void {
    const rows = readable<[string, SavedSignIn][]>(this.#list)
    if (!Array.isArray(rows)) return
    for (const [id, saved] of rows) this.of(id).write({ id, ...saved })
    this.#list.delete()
  }
}

/** The content of a file; nothing when there is none or it does not open. One that cannot be read at all stops the start. */
function readable<Content>(file: VaultFile): Content | undefined {
  try {
    return file.read() as Content | undefined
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
