import type { BlockList } from 'node:net'
import { isObject, isNonEmptyString } from '../shared/lib/json.ts'
import { bridgedServer, isBridged } from './bridge/providers/bridged-server.ts'
import { isOwnServer, type ProviderPolicy, presetServers, providerPolicy } from './bridge/providers/provider-policy.ts'
import type { ServerEntry } from './config-types.ts'
import { parseProxies } from './http/client-address.ts'
import { isLoopbackHost } from './jmap/protocol.ts'
import { withSubject, checkSettingNames, checkSettings, BOOLEAN, OBJECT, type SettingRule, STRING, STRINGS } from './lib/setting-rules.ts'
import { type OfficeHostSettings, officeHostConfig } from './office-settings.ts'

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
  /** Absent where documents have no editor. */
  office?: OfficeHostSettings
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

const SETTINGS = {
  publicUrl: STRING,
  servers: [Array.isArray, 'a list in square brackets'],
  development: BOOLEAN,
  mailProviders: OBJECT,
  pushRelayUrl: STRING,
  proxies: STRINGS,
  /** Checked with its own words. */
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
  emailDomain: STRING,
  provider: STRING,
} satisfies Record<string, SettingRule>

const OAUTH_SETTINGS = { issuer: STRING, metadataUrl: STRING, clientId: STRING, scope: STRING, clientSecret: STRING }

/** Checks the operator's configuration; the first fault stops the start with its message. */
export function validateConfig(input: unknown): AppConfig {
  if (isObject(input)) checkSettings(input, SETTINGS)
  if (!isObject(input) || input.publicUrl === undefined || input.servers === undefined)
    throw new Error('publicUrl and servers are required')
  const development = input.development === true
  const url = publicAddress(input.publicUrl as string, development)
  const policy = providerPolicy(input.mailProviders, development, isLoopbackHost(url.hostname))
  const configured = input.servers as unknown[]
  const taken = new Set(configured.map((entry) => isObject(entry) && entry.id))
  const ids = new Set<string>()
  const servers = [...configured, ...presetServers(policy, taken)].map((entry, index) =>
    withSubject(nameOf(entry, index), () => serverEntry(entry, development, ids)),
  )
  if (policy.requireSignIn && !servers.some(isOwnServer))
    throw new Error('mailProviders.requireSignIn lets nobody in, as no mail server of your own stands in servers')
  const bridged = servers.filter(isBridged).map(({ sessionUrl }) => sessionUrl)
  // Two ids that differ only in how they write an underscore share an origin: one would get the other's passwords.
  if (new Set(bridged).size < bridged.length) throw new Error('Server IDs must be unique')
  const { href: publicUrl, pathname: base, origin, protocol } = url
  const { proxies = LOOPBACK, ...settings } = input
  const office = officeHostConfig(input.office, { publicUrl, base })
  const config = { ...settings, office, publicUrl, servers, base, origin, secure: protocol === 'https:' }
  return Object.defineProperties(config, {
    providerPolicy: { value: policy },
    proxies: { value: parseProxies(proxies as string[]) },
  }) as AppConfig
}

function nameOf(entry: unknown, index: number): string {
  return isObject(entry) && isNonEmptyString(entry.id) ? `Server "${entry.id}"` : `Server ${index + 1} in the list`
}

function publicAddress(value: string, development: boolean): URL {
  const url = address('publicUrl', value)
  // An empty query or fragment shows in the text alone, and would stand in the middle of every address made from it.
  if (url.username || url.password || /[?#]/.test(value) || !url.pathname.endsWith('/'))
    throw new Error('publicUrl must end in / and contain no credentials, query or fragment')
  if (url.protocol !== 'https:' && !(development && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
    throw new Error('publicUrl must begin with https://. Use HTTPS, or explicit loopback-only development mode')
  return url
}

function address(name: string, value: string): URL {
  const url = URL.parse(value)
  if (!url) throw new Error(`${name} must be a whole address, such as https://mail.example.com/`)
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
    const url = address('each of allowedOrigins', origin)
    if (url.origin !== origin)
      throw new Error(`allowedOrigins must contain exact origins: ${url.origin} in place of ${origin}`)
    if (url.protocol !== 'https:' && !(allowLoopbackHttp && url.protocol === 'http:' && isLoopbackHost(url.hostname)))
      throw new Error(`${origin} in allowedOrigins must begin with https://`)
  }
  checkTrusted(server, 'sessionUrl', sessionUrl)
}

function checkTrusted(server: ServerEntry, name: string, value: string): void {
  const { origin, username, password, hash } = address(name, value)
  if (!server.allowedOrigins.includes(origin)) throw new Error(`${name} lies at ${origin}, which allowedOrigins lacks`)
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
  checkTrusted(server, 'oauth.issuer', issuer)
  checkTrusted(server, 'oauth.metadataUrl', metadataUrl)
}
