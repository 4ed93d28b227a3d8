import { hash } from 'node:crypto'
import type { ProviderSettings } from '../../shared/accounts/session.ts'
import { isObject } from '../../shared/lib/json.ts'
import { customRecord } from '../bridge/providers/other-provider.ts'
import { isHalfAddress } from '../bridge/senders/mail-address.ts'
import type { AppConfig } from '../config.ts'
import type { MailEndpoint, ServerEntry } from '../config-types.ts'
import { type JmapDiscovery, toStoredDiscovery } from '../jmap/discovery.ts'
import type { SessionAuth, SignInSession } from '../session-types.ts'
import { EncryptedRecords, type RecordName } from '../vault/encrypted-records.ts'
import type { Vault } from '../vault/vault.ts'
import { readOldSignIns } from './old-sign-ins.ts'

/** Stores the sign-ins of users who want to stay signed in. */
export interface SessionStore {
  /** Returns the sign-ins by id. */
  load: () => Map<string, SignInSession>
  save: (id: string, session: SignInSession) => void
  remove: (id: string) => void
}

/** Returns the server entry of a stored "Other mail provider", or undefined if the policy no longer allows it. */
type ResolveCustom = (record: ProviderSettings, username: string) => ServerEntry | undefined

export interface SavedSignIn {
  /** The secret in the browser's cookie. It is only stored encrypted. */
  id: string
  serverId: string
  custom?: ProviderSettings
  connectionId: string
  jmap: JmapDiscovery
  auth: SessionAuth
  csrf: string
  expires: number
  remember: true
  usedAt?: number
  hasHostCookie?: true
  /** The `destinationOf` the server when the sign-in was stored. */
  way: string
}

export function sessionStore(
  vault: Vault,
  config: AppConfig,
  now: () => number,
  resolveCustom: ResolveCustom,
): SessionStore {
  const records = vault.store(
    'sign-ins',
    (directory, key) =>
      new EncryptedRecords<SavedSignIn>(directory, key, {
        label: 'sign-in-2',
        // Many sign-ins in a row would otherwise delay everybody else. After a power failure, people can sign in again.
        flush: false,
        parse: (saved) => (isObject(saved) ? (saved as unknown as SavedSignIn) : undefined),
        failed: (cause) => new Error('Remembered sign-ins cannot be read or saved', { cause }),
      }),
  )
  const serverOf = ({ serverId, custom, jmap }: Omit<SavedSignIn, 'way'>) => {
    const configured = () => config.servers.find(({ id }) => id === serverId)
    const server = custom ? resolveCustom(custom, jmap.username) : configured()
    // Without a full address, the user could never send messages. At the next sign-in, the page asks for it.
    return server?.id === serverId && !isHalfAddress(jmap.username, server) ? server : undefined
  }
  return {
    load() {
      for (const { saved, remove } of readOldSignIns(vault, config)) {
        const server = serverOf(saved)
        if (!server) continue
        records.write(recordName(saved.id), { ...saved, way: destinationOf(server, saved.auth) })
        remove()
      }
      records.prune(({ expires }) => expires <= now())
      const sessions = new Map<string, SignInSession>()
      const saved = records.list().records.map(({ content }) => content)
      // The least recently used come first.
      for (const content of saved.toSorted((a, b) => (a.usedAt ?? 0) - (b.usedAt ?? 0) || a.expires - b.expires)) {
        const server = serverOf(content)
        // Others are kept until they expire, in case the previous settings of the server are restored.
        if (server && destinationOf(server, content.auth) === content.way)
          sessions.set(content.id, toSession(content, server))
      }
      return sessions
    },
    save: (id, session) => void records.write(recordName(id), toSavedSignIn(id, session)),
    remove: (id) => records.delete(recordName(id)),
  }
}

/** There are no owners, since the cookie only contains the id. */
function recordName(id: string): RecordName {
  return { owner: [], id }
}

/**
 * A hash of where a password or token is sent, and how. A stored sign-in is only used while this is the same. If you
 * add something here, all users are signed out.
 */
function destinationOf(server: ServerEntry, { kind }: SessionAuth): string {
  const { sessionUrl, allowedOrigins, allowLoopbackHttp, emailDomain, imap, smtp, password, oauth } = server
  const method =
    kind === 'password' ? password === true : oauth && [oauth.issuer, oauth.metadataUrl, oauth.clientId, oauth.scope]
  const parts = [
    sessionUrl,
    allowedOrigins.toSorted(),
    allowLoopbackHttp,
    emailDomain,
    endpointParts(imap),
    endpointParts(smtp),
    method,
  ]
  return hash('sha256', JSON.stringify(parts))
}

function endpointParts(endpoint: MailEndpoint | undefined) {
  if (!endpoint) return null
  const { host, port, security, tls = {} } = endpoint
  const certificate = 'certificate' in tls ? [tls.certificate] : [tls.caFile, tls.serverName]
  return [host, port, security, ...certificate]
}

function toSavedSignIn(id: string, session: SignInSession): SavedSignIn {
  const { server, jmap, auth, csrf, expires, usedAt, connectionId, hasHostCookie } = session
  return {
    id,
    serverId: server.id,
    ...(server.custom && { custom: customRecord(server) }),
    connectionId,
    jmap: toStoredDiscovery(jmap),
    auth,
    csrf,
    expires,
    remember: true,
    usedAt,
    hasHostCookie,
    way: destinationOf(server, auth),
  }
}

function toSession(
  { connectionId, jmap, auth, csrf, expires, remember, usedAt, hasHostCookie }: SavedSignIn,
  server: ServerEntry,
): SignInSession {
  return { server, jmap, auth, csrf, expires, remember, usedAt, connectionId, hasHostCookie }
}
