import type { BlockList } from 'node:net'
import { isNonEmptyString, isObject } from '../shared/lib/json.ts'
import { bridgedServer, isBridged } from './bridge/providers/bridged-server.ts'
import { isDnsName } from './bridge/providers/host-names.ts'
import { isOwnServer, type ProviderPolicy, presetServers, providerPolicy } from './bridge/providers/provider-policy.ts'
import type { ServerEntry } from './config-types.ts'
import { parseProxies } from './http/client-address.ts'
import { isLoopbackHost } from './jmap/protocol.ts'
import {
  BOOLEAN,
  checkSettingNames,
  checkSettings,
  OBJECT,
  type SettingRule,
  STRING,
  STRINGS,
  withSubject,
} from './lib/setting-rules.ts'
import { type OfficeHostSettings, officeHostConfig } from './office-settings.ts'

const LOOPBACK_ADDRESSES = ['127.0.0.0/8', '::1']
const SERVER_ID = /^[a-z\d_-]{1,40}$/
const HOST_NAME = /^[a-z\d-]+(\.[a-z\d-]+)+$/
const LOWERCASE_ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+$/

/**
 * The validated configuration. Earlier versions encrypted sign-ins with its JSON text, so the names and order of these
 * members must not change. New ones that don't come from the configuration file have to be non-enumerable.
 */
export interface AppConfig {
  publicUrl: string
  servers: ServerEntry[]
  development?: boolean
  /** The URL at which mail servers can reach this server. It may differ from `publicUrl`. */
  pushRelayUrl?: string
  /** Undefined if no document editor is configured. */
  office?: OfficeHostSettings
  /** The path of `publicUrl`, which all routes start with. */
  base: string
  origin: string
  /** Whether `publicUrl` uses HTTPS. */
  secure: boolean
  /** Non-enumerable. */
  readonly providerPolicy: ProviderPolicy
  /** The trusted proxies. Non-enumerable. */
  readonly proxies: BlockList
}

const SETTINGS = {
  publicUrl: STRING,
  servers: [Array.isArray, 'a list in square brackets'],
  development: BOOLEAN,
  mailProviders: OBJECT,
  pushRelayUrl: STRING,
  proxies: STRINGS,
  /** Checked by `officeHostConfig`. */
  office: [() => true, 'an object in braces'],
} satisfies Record<string, SettingRule>

const SERVER_SETTINGS = {
  id: [(value) => typeof value === 'string' && SERVER_ID.test(value), 'up to 40 of a to z, 0 to 9, "_" and "-"'],
  kind: [(value) => value === 'jmap' || value === 'imap', '"jmap" or "imap"'],
  label: [(value) => typeof value === 'string', 'text'],
  sessionUrl: STRING,
  allowedOrigins: STRINGS,
  allowLoopbackHttp: BOOLEAN,
  password: BOOLEAN,
  oauth: OBJECT,
  drafts: BOOLEAN,
  mailActions: BOOLEAN,
  sending: BOOLEAN,
  sendRecipientAllowlist: [isRecipientList, 'a list of email addresses in lower case'],
  authenticationServer: [
    (value) => typeof value === 'string' && HOST_NAME.test(value),
    'a host name in lower case, such as mx.example.com',
  ],
  imap: OBJECT,
  smtp: OBJECT,
  emailDomain: [isDnsName, 'a domain name'],
  provider: STRING,
} satisfies Record<string, SettingRule>

const OAUTH_SETTINGS = { issuer: STRING, metadataUrl: STRING, clientId: STRING, scope: STRING, clientSecret: STRING }

/** Checks the operator's configuration. Throws an error about the first invalid setting. */
export function validateConfig(input: unknown): AppConfig {
  if (isObject(input)) checkSettings(input, SETTINGS)
  if (!isObject(input) || input.publicUrl === undefined || input.servers === undefined)
    throw new Error('publicUrl and servers are required')
  const development = input.development === true
  const url = parsePublicUrl(input.publicUrl as string, development)
  const policy = providerPolicy(input.mailProviders, development, isLoopbackHost(url.hostname))
  const configured = input.servers as unknown[]
  const configuredIds = new Set(configured.map((entry) => isObject(entry) && entry.id))
  const ids = new Set<string>()
  const servers = [...configured, ...presetServers(policy, configuredIds)].map((entry, index) =>
    withSubject(describeEntry(entry, index), () => serverEntry(entry, development, ids)),
  )
  if (policy.requireSignIn && !servers.some(isOwnServer))
    throw new Error('With mailProviders.requireSignIn, nobody can sign in: add your own mail server to servers')
  const bridged = servers.filter(isBridged).map(({ sessionUrl }) => sessionUrl)
  // Different ids can lead to the same bridge origin. Then one provider would get the passwords of the other.
  if (new Set(bridged).size < bridged.length) throw new Error('Server IDs must be unique')
  const { href: publicUrl, pathname: base, origin, protocol } = url
  const { proxies = LOOPBACK_ADDRESSES, ...settings } = input
  const office = officeHostConfig(input.office, { publicUrl, base })
  const config = { ...settings, office, publicUrl, servers, base, origin, secure: protocol === 'https:' }
  return Object.defineProperties(config, {
    providerPolicy: { value: policy },
    proxies: { value: parseProxies(proxies as string[]) },
  }) as AppConfig
}

function describeEntry(entry: unknown, index: number): string {
  return isObject(entry) && isNonEmptyString(entry.id) ? `Server "${entry.id}"` : `Server ${index + 1} in the list`
}

function parsePublicUrl(value: string, development: boolean): URL {
  const url = parseUrl('publicUrl', value)
  // An empty query or fragment is only visible in the text, but would end up in the middle of URLs.
  if (url.username || url.password || /[?#]/.test(value) || !url.pathname.endsWith('/'))
    throw new Error('publicUrl must end in / and contain no credentials, query or fragment')
  if (url.protocol !== 'https:' && !(development && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
    throw new Error('publicUrl must begin with https://. Use HTTPS, or explicit loopback-only development mode')
  return url
}

function parseUrl(name: string, value: string): URL {
  const url = URL.parse(value)
  if (!url) throw new Error(`${name} must be a complete URL, such as https://mail.example.com/`)
  return url
}

function serverEntry(entry: unknown, development: boolean, ids: Set<string>): ServerEntry {
  if (!isObject(entry) || entry.id === undefined) throw new Error('it needs an id')
  checkSettings(entry, SERVER_SETTINGS)
  const id = entry.id as string
  if (ids.has(id)) throw new Error('Server IDs must be unique')
  ids.add(id)
  const described = isBridged(entry) ? bridgedServer({ ...entry, id }, development) : entry
  const allowLoopbackHttp = development && entry.kind !== 'imap' && entry.allowLoopbackHttp === true
  const { authenticationServer, ...settings } = described as Partial<ServerEntry>
  const server = { ...settings, allowLoopbackHttp } as ServerEntry
  Object.defineProperty(server, 'authenticationServer', { value: authenticationServer })
  checkAddresses(server)
  if (server.oauth) checkOAuth(server)
  if (!server.password && !server.oauth)
    throw new Error('Configure at least one authentication method: "password": true, or oauth')
  return server
}

function checkAddresses(server: ServerEntry): void {
  const { sessionUrl, allowedOrigins, allowLoopbackHttp } = server
  if (!sessionUrl || !allowedOrigins?.length) throw new Error('it needs a sessionUrl and allowedOrigins')
  for (const origin of allowedOrigins) {
    const url = parseUrl('each of allowedOrigins', origin)
    if (url.origin !== origin)
      throw new Error(`allowedOrigins must contain exact origins: ${url.origin} in place of ${origin}`)
    if (url.protocol !== 'https:' && !(allowLoopbackHttp && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
      throw new Error(`${origin} in allowedOrigins must begin with https://`)
  }
  checkUrl(server, 'sessionUrl', sessionUrl)
}

function checkUrl(server: ServerEntry, name: string, value: string): void {
  const { origin, username, password, hash } = parseUrl(name, value)
  if (!server.allowedOrigins.includes(origin))
    throw new Error(`${name} is at ${origin}, which is missing in allowedOrigins`)
  if (username || password || hash) throw new Error(`${name} must contain no credentials and no fragment`)
}

function isRecipientList(list: unknown): boolean {
  const valid = (address: unknown) =>
    typeof address === 'string' && LOWERCASE_ADDRESS.test(address) && address === address.toLowerCase()
  return Array.isArray(list) && list.every(valid)
}

function checkOAuth(server: ServerEntry): void {
  const { issuer, metadataUrl, clientId, scope } = server.oauth!
  withSubject('oauth', () => checkSettingNames({ ...server.oauth }, Object.keys(OAUTH_SETTINGS)))
  if (![issuer, metadataUrl, clientId, scope].every((value) => isNonEmptyString(value)))
    throw new Error('OAuth needs issuer, metadataUrl, clientId and scope')
  withSubject('oauth', () => checkSettings({ ...server.oauth }, OAUTH_SETTINGS))
  checkUrl(server, 'oauth.issuer', issuer)
  checkUrl(server, 'oauth.metadataUrl', metadataUrl)
}
