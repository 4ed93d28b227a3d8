import type { ContactAccount, FileAccount, MailAccount, PublicAccount } from '../../shared/accounts/session.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'
import { CALENDARS, CONTACTS, CORE, FILES, MAIL, METADATA, PRINCIPALS, SIEVE } from './capabilities.ts'
import { isId } from './ids.ts'
import { trustedUrl } from './protocol.ts'

const MAX_BATCH_SIZE = 50
const MAX_NAME_LENGTH = 1000
const CYRUS_PREFIX = 'https://cyrusimap.org/ns/jmap/'
const CAPABILITY = /^urn:ietf:params:jmap:[\w:.-]{1,100}$/
/** Levels of a capability that are kept. The deepest values that Tavro reads are those in `submissionExtensions`. */
const MAX_DEPTH = 3
/** In characters of JSON, since it is stored with each remembered sign-in. A thousand shared mailboxes need less. */
const MAX_LENGTH = 4_000_000

/**
 * What Tavro keeps of a mail server's session resource (RFC 8620, section 2). The object identifies the sign-in for
 * `perSignIn` values, so a refresh updates it and never replaces it.
 */
export interface JmapDiscovery {
  apiUrl: string
  uploadUrl: string | null
  downloadUrl: string | null
  eventSourceUrl: string | null
  accounts: MailAccount[]
  primaryAccountId: string
  contactAccounts: ContactAccount[]
  primaryContactAccountId: string | null
  calendarAccounts: PublicAccount[]
  primaryCalendarAccountId: string | null
  fileAccounts: FileAccount[]
  primaryFileAccountId: string | null
  principalAccounts: PrincipalAccount[]
  coreLimits: JsonObject
  accountCapabilities: Record<string, JsonObject>
  capabilities: string[]
  username: string
  state: string
  /** The page size of every `/query` and `/get`. */
  batchSize: number
  /** Whether the mail server is Stalwart. Use `isStalwart` of `JmapConnection`. */
  legacyCalendarAlerts: boolean
}

interface PrincipalAccount extends PublicAccount {
  currentUserPrincipalId: string | null
}

/** What is stored with a remembered sign-in. */
export const DISCOVERY_KEYS: readonly (keyof JmapDiscovery)[] = [
  'principalAccounts',
  'eventSourceUrl',
  'legacyCalendarAlerts',
  'apiUrl',
  'uploadUrl',
  'downloadUrl',
  'accounts',
  'calendarAccounts',
  'primaryCalendarAccountId',
  'contactAccounts',
  'primaryContactAccountId',
  'fileAccounts',
  'primaryFileAccountId',
  'coreLimits',
  'accountCapabilities',
  'primaryAccountId',
  'username',
  'state',
  'capabilities',
  'batchSize',
]

export function toStoredDiscovery(jmap: JmapDiscovery): JmapDiscovery {
  const saved: Partial<JmapDiscovery> = {}
  for (const key of DISCOVERY_KEYS) Object.assign(saved, { [key]: jmap[key] })
  return saved as JmapDiscovery
}

interface Account {
  id: string
  name: string
  readOnly: boolean
  data: JsonObject
  capabilities: JsonObject
}

/** Reads a mail server's session resource. `url` is its address after redirects, such as to a new host. */
export function parseSession(server: ServerEntry, data: unknown, url = server.sessionUrl): JmapDiscovery {
  const resource = objectOf(data)
  const capabilities = isObject(resource.capabilities) ? jmapCapabilities(resource.capabilities) : {}
  if (!capabilities[CORE] || !capabilities[MAIL] || !isObject(resource.accounts))
    throw new Failure(502, 'MAIL_UNAVAILABLE', 'This server does not advertise JMAP mail.')
  const all = Object.entries(resource.accounts).flatMap(parseAccount)
  const offering = (capability: string) =>
    capabilities[capability] ? all.filter((account) => account.capabilities[capability]) : []
  const [mail, contacts, calendars, files, principals] = [MAIL, CONTACTS, CALENDARS, FILES, PRINCIPALS].map(
    offering,
  ) as [Account[], Account[], Account[], Account[], Account[]]
  if (!mail[0]) throw new Failure(401, 'NO_MAIL_ACCOUNT', 'No mail account is available for this sign-in.')

  const primaries = objectOf(resource.primaryAccounts)
  const primary = (capability: string, accounts: Account[]) =>
    (accounts.find(({ id }) => id === primaries[capability]) ?? accounts[0])?.id ?? null
  const core = objectOf(capabilities[CORE])
  return withinLimit({
    downloadUrl: resolveTemplate(server, resource.downloadUrl, url),
    uploadUrl: resolveTemplate(server, resource.uploadUrl, url),
    eventSourceUrl: resolveTemplate(server, resource.eventSourceUrl, url),
    apiUrl: resolveEndpoint(server, resource.apiUrl, url),
    accounts: mail.map(mailAccount),
    primaryAccountId: primary(MAIL, mail) ?? mail[0].id,
    contactAccounts: contacts.map(contactAccount),
    primaryContactAccountId: primary(CONTACTS, contacts),
    calendarAccounts: calendars.map(publicAccount),
    primaryCalendarAccountId: primary(CALENDARS, calendars),
    fileAccounts: files.map(fileAccount),
    primaryFileAccountId: primary(FILES, files),
    principalAccounts: principals.map(principalAccount),
    coreLimits: core,
    accountCapabilities: Object.fromEntries(
      [mail, contacts, calendars, files, principals].flat().map(({ id, capabilities }) => [id, capabilities]),
    ) as Record<string, JsonObject>,
    capabilities: [...Object.keys(capabilities), ...cyrusExtensions(primaries)],
    username: isNonEmptyString(resource.username) ? resource.username : '',
    state: isNonEmptyString(resource.state) ? resource.state : '',
    batchSize: batchSize(core.maxObjectsInGet),
    legacyCalendarAlerts: keepsAlertsInEvents(capabilities),
  })
}

/** Rejects a very large session resource, which would slow down the users of all other servers. */
function withinLimit(record: JmapDiscovery): JmapDiscovery {
  if (JSON.stringify(record).length <= MAX_LENGTH) return record
  throw new Failure(502, 'MAIL_UNAVAILABLE', 'The session information of this server is too large.')
}

function jmapCapabilities(capabilities: JsonObject): JsonObject {
  const jmapEntries = Object.entries(capabilities).filter(([name]) => CAPABILITY.test(name))
  return Object.fromEntries(jmapEntries.map(([name, value]) => [name, limitDepth(value, MAX_DEPTH)]))
}

/** Copies a value without the levels below `depth`. */
function limitDepth(value: unknown, depth: number): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (depth === 0) return Array.isArray(value) ? [] : {}
  if (Array.isArray(value)) return value.map((item) => limitDepth(item, depth - 1))
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, limitDepth(item, depth - 1)]))
}

/** Whether a stored session resource has everything that this version needs. Otherwise it is read again. */
export function hasCurrentForm(jmap: Partial<JmapDiscovery>): boolean {
  const { principalAccounts, contactAccounts, calendarAccounts, fileAccounts, legacyCalendarAlerts } = jmap
  return (
    Array.isArray(calendarAccounts) &&
    Array.isArray(fileAccounts) &&
    typeof legacyCalendarAlerts === 'boolean' &&
    Array.isArray(principalAccounts) &&
    principalAccounts.every(({ readOnly }) => typeof readOnly === 'boolean') &&
    Array.isArray(contactAccounts) &&
    contactAccounts.every(({ mayCreateAddressBook }) => typeof mayCreateAddressBook === 'boolean')
  )
}

function parseAccount([id, data]: [string, unknown]): Account[] {
  if (!isId(id) || !isObject(data) || !isObject(data.accountCapabilities)) return []
  const name = isNonEmptyString(data.name) ? data.name.slice(0, MAX_NAME_LENGTH) : id
  const capabilities = jmapCapabilities(data.accountCapabilities)
  return [{ id, name, readOnly: data.isReadOnly === true, data, capabilities }]
}

function publicAccount({ id, name, readOnly }: Account) {
  return { id, name, readOnly }
}

function mailAccount(account: Account): MailAccount {
  return { ...publicAccount(account), capabilities: Object.keys(account.capabilities) }
}

function contactAccount(account: Account): ContactAccount {
  const contacts = account.capabilities[CONTACTS]
  return {
    ...publicAccount(account),
    mayCreateAddressBook: isObject(contacts) && contacts.mayCreateAddressBook === true,
  }
}

function fileAccount(account: Account): FileAccount {
  return { ...publicAccount(account), personal: account.data.isPersonal === true }
}

function principalAccount(account: Account): PrincipalAccount {
  const principals = account.capabilities[PRINCIPALS]
  const id = isObject(principals) ? principals.currentUserPrincipalId : null
  return { ...publicAccount(account), currentUserPrincipalId: isNonEmptyString(id) ? id : null }
}

/** On some servers, the URLs are relative to that of the session resource. */
function resolveEndpoint(server: ServerEntry, value: unknown, base: string): string {
  return isNonEmptyString(value) ? trustedUrl(server, value, base) : trustedUrl(server, '')
}

const VARIABLE = /\{[^}]*\}/g
const PLACEHOLDER = 'tavro-placeholder'

/**
 * Makes a URL template absolute. Its variables are replaced meanwhile, since the URL parser would escape their braces.
 */
function resolveTemplate(server: ServerEntry, value: unknown, base: string): string | null {
  if (typeof value !== 'string') return null
  const variables = value.match(VARIABLE) ?? []
  return resolveEndpoint(server, value.replace(VARIABLE, PLACEHOLDER), base).replaceAll(
    PLACEHOLDER,
    () => variables.shift() ?? PLACEHOLDER,
  )
}

function batchSize(limit: unknown): number {
  const size = Math.min(MAX_BATCH_SIZE, Math.floor(Number(limit)))
  return size >= 1 ? size : MAX_BATCH_SIZE
}

/** Recognizes Stalwart, which stores reminders only in events: it accepts `useDefaultAlerts`, but doesn't save it. */
function keepsAlertsInEvents(capabilities: JsonObject): boolean {
  const sieve = capabilities[SIEVE]
  return isObject(sieve) && sieve.implementation === 'Stalwart v1.0.0' && !capabilities[METADATA]
}

/** Cyrus mentions its extensions here in any case, but among the capabilities only if they are turned on. */
function cyrusExtensions(primaryAccounts: JsonObject): string[] {
  return Object.keys(primaryAccounts).filter((name) => name.startsWith(CYRUS_PREFIX))
}

export function isCyrus({ capabilities }: JmapDiscovery): boolean {
  return capabilities.some((name) => name.startsWith(CYRUS_PREFIX))
}
