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
import { olderSignIns } from './older-sign-ins.ts'

/** Keeps the remembered sign-ins. */
export interface SessionStore {
  /** By their ids. */
  load: () => Map<string, SignInSession>
  save: (id: string, session: SignInSession) => void
  remove: (id: string) => void
}

/** Gives the entry of a saved "Other mail provider", or nothing when the policy no longer allows it. */
type ResolveCustom = (record: ProviderSettings, username: string) => ServerEntry | undefined

export interface SavedSignIn {
  /** The secret that the browser's cookie holds: it stands in the encrypted text alone. */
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
  /** The `wayTo` its server when it was saved. */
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
        // Whoever signs in again and again would hold up all others, and after a power cut people can sign in again.
        flush: false,
        parse: (saved) => (isObject(saved) ? (saved as unknown as SavedSignIn) : undefined),
        failed: (cause) => new Error('Remembered sign-ins cannot be read or saved', { cause }),
      }),
  )
  const serverOf = ({ serverId, custom, jmap }: Omit<SavedSignIn, 'way'>) => {
    const configured = () => config.servers.find(({ id }) => id === serverId)
    const server = custom ? resolveCustom(custom, jmap.username) : configured()
    // Whoever could never write there signs in again, and is told what is missing.
    return server?.id === serverId && !isHalfAddress(jmap.username, server) ? server : undefined
  }
  return {
    load() {
      for (const { saved, taken } of olderSignIns(vault, config)) {
        const server = serverOf(saved)
        if (!server) continue
        records.write(name(saved.id), { ...saved, way: wayTo(server, saved.auth) })
        taken()
      }
      records.prune(({ expires }) => expires <= now())
      const sessions = new Map<string, SignInSession>()
      const saved = records.list().records.map(({ content }) => content)
      // First those that nobody has used for longest.
      for (const content of saved.toSorted((a, b) => (a.usedAt ?? 0) - (b.usedAt ?? 0) || a.expires - b.expires)) {
        const server = serverOf(content)
        // Any other waits until its server is as it was, or its time is over.
        if (server && wayTo(server, content.auth) === content.way) sessions.set(content.id, restored(content, server))
      }
      return sessions
    },
    save: (id, session) => void records.write(name(id), savedForm(id, session)),
    remove: (id) => records.delete(name(id)),
  }
}

/** They all lie together: a browser names nothing but the id. */
function name(id: string): RecordName {
  return { owner: [], id }
}

/**
 * Names where a password or token goes and how it is proven there. A sign-in is used only while this is the same, so
 * anything more in here signs people out.
 */
function wayTo(server: ServerEntry, { kind }: SessionAuth): string {
  const { sessionUrl, allowedOrigins, allowLoopbackHttp, emailDomain, imap, smtp, password, oauth } = server
  const means =
    kind === 'password' ? password === true : oauth && [oauth.issuer, oauth.metadataUrl, oauth.clientId, oauth.scope]
  const way = [sessionUrl, allowedOrigins.toSorted(), allowLoopbackHttp, emailDomain, side(imap), side(smtp), means]
  return hash('sha256', JSON.stringify(way))
}

function side(endpoint: MailEndpoint | undefined) {
  if (!endpoint) return null
  const { host, port, security, tls = {} } = endpoint
  const trusted = 'certificate' in tls ? [tls.certificate] : [tls.caFile, tls.serverName]
  return [host, port, security, ...trusted]
}

function savedForm(id: string, session: SignInSession): SavedSignIn {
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
    way: wayTo(server, auth),
  }
}

function restored(
  { connectionId, jmap, auth, csrf, expires, remember, usedAt, hasHostCookie }: SavedSignIn,
  server: ServerEntry,
): SignInSession {
  return { server, jmap, auth, csrf, expires, remember, usedAt, connectionId, hasHostCookie }
}
