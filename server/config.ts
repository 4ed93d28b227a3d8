import type { BlockList } from 'node:net'
import { object, text } from '../shared/json.ts'
import { bridgedServer, isBridged } from './bridge/providers/bridged-server.ts'
import { type ProviderPolicy, presetServers, providerPolicy } from './bridge/providers/provider-policy.ts'
import type { ServerEntry } from './config-types.ts'
import { proxyList } from './http/client-address.ts'
import { isLoopbackHost, trustedUrl } from './jmap/protocol.ts'

const LOOPBACK = ['127.0.0.0/8', '::1']
const SERVER_ID = /^[a-z\d_-]{1,40}$/
const HOST_NAME = /^[a-z\d-]+(\.[a-z\d-]+)+$/
const LOWERCASE_ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+$/

/** The validated configuration. Its JSON text still opens the sign-ins that older versions have saved. */
export interface AppConfig {
  publicUrl: string
  servers: ServerEntry[]
  development?: boolean
  /** Where mail servers reach this server, which may be another way than people take. */
  pushRelayUrl?: string
  /** The path of `publicUrl`, under which every route lies. */
  base: string
  origin: string
  /** Whether people reach this server over https. */
  secure: boolean
  /** Outside the JSON text: the setting it comes from is already in there. */
  readonly providerPolicy: ProviderPolicy
  /** Whose word about a client's address counts. Outside the JSON text too, as it says nothing about sign-ins. */
  readonly proxies: BlockList
}

/** Checks the operator's configuration; the first fault stops the start with its message. */
export function validateConfig(input: unknown): AppConfig {
  if (!object(input) || typeof input.publicUrl !== 'string' || !Array.isArray(input.servers))
    throw new Error('publicUrl and servers are required')
  const development = input.development === true
  const url = publicAddress(input.publicUrl, development)
  const policy = providerPolicy(input.mailProviders, development, isLoopbackHost(url.hostname))
  const configured: unknown[] = input.servers
  const taken = new Set(configured.map((entry) => object(entry) && entry.id))
  const ids = new Set<string>()
  const servers = [...configured, ...presetServers(policy, taken)].map((entry) => serverEntry(entry, development, ids))
  const bridged = servers.filter(isBridged).map(({ sessionUrl }) => sessionUrl)
  // Two ids that differ only in how they write an underscore share an origin: one would get the other's passwords.
  if (new Set(bridged).size < bridged.length) throw new Error('Server IDs must be unique')
  const { href: publicUrl, pathname: base, origin, protocol } = url
  const { proxies = LOOPBACK, ...settings } = input
  if (!Array.isArray(proxies) || !proxies.every((entry) => typeof entry === 'string'))
    throw new Error('proxies must contain IP addresses or blocks of them')
  const config = { ...settings, publicUrl, servers, base, origin, secure: protocol === 'https:' }
  return Object.defineProperties(config, {
    providerPolicy: { value: policy },
    proxies: { value: proxyList(proxies) },
  }) as AppConfig
}

function publicAddress(value: string, development: boolean): URL {
  const url = new URL(value)
  // An empty query or fragment shows in the text alone, and would stand in the middle of every address made from it.
  if (url.username || url.password || /[?#]/.test(value) || !url.pathname.endsWith('/'))
    throw new Error('publicUrl must end in / and contain no credentials, query or fragment')
  if (url.protocol !== 'https:' && !(development && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
    throw new Error('Use HTTPS, or explicit loopback-only development mode')
  return url
}

function serverEntry(entry: unknown, development: boolean, ids: Set<string>): ServerEntry {
  if (!object(entry) || typeof entry.id !== 'string' || !SERVER_ID.test(entry.id) || ids.has(entry.id))
    throw new Error('Server IDs must be unique')
  ids.add(entry.id)
  if (entry.kind !== undefined && entry.kind !== 'jmap' && entry.kind !== 'imap')
    throw new Error('Server kind must be jmap or imap')
  const described = isBridged(entry) ? bridgedServer({ ...entry, id: entry.id }, development) : entry
  const allowLoopbackHttp = development && entry.kind !== 'imap' && entry.allowLoopbackHttp === true
  const { authenticationServer, ...settings } = described as Partial<ServerEntry>
  if (authenticationServer !== undefined && !HOST_NAME.test(authenticationServer))
    throw new Error('authenticationServer must be a host name in lower case')
  const server = { ...settings, allowLoopbackHttp } as ServerEntry
  Object.defineProperty(server, 'authenticationServer', { value: authenticationServer })
  checkAddresses(server)
  checkRecipients(server.sendRecipientAllowlist)
  trustedUrl(server, server.sessionUrl)
  if (server.oauth) checkOAuth(server)
  if (!server.password && !server.oauth) throw new Error('Configure at least one authentication method')
  return server
}

function checkAddresses({ sessionUrl, allowedOrigins, allowLoopbackHttp }: ServerEntry): void {
  if (!text(sessionUrl) || !Array.isArray(allowedOrigins) || !allowedOrigins.length)
    throw new Error('Each server needs a sessionUrl and allowedOrigins')
  for (const origin of allowedOrigins) {
    const url = new URL(origin)
    if (url.origin !== origin) throw new Error('allowedOrigins must contain exact origins')
    if (url.protocol !== 'https:' && !(allowLoopbackHttp && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
      throw new Error('Upstream servers require TLS')
  }
}

function checkRecipients(list: unknown): void {
  if (list === undefined) return
  const valid = (address: unknown) =>
    typeof address === 'string' && LOWERCASE_ADDRESS.test(address) && address === address.toLowerCase()
  if (!Array.isArray(list) || !list.every(valid))
    throw new Error('sendRecipientAllowlist must contain lowercase email addresses')
}

function checkOAuth(server: ServerEntry): void {
  const { issuer, metadataUrl, clientId, scope } = server.oauth!
  if (![issuer, metadataUrl, clientId, scope].every((value) => text(value)))
    throw new Error('OAuth needs issuer, metadataUrl, clientId and scope')
  trustedUrl(server, issuer)
  trustedUrl(server, metadataUrl)
}
