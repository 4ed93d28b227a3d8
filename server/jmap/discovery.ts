import type { ContactAccount, FileAccount, MailAccount, PublicAccount } from '../../shared/accounts/session.ts'
import { type JsonObject, object, text } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { Failure } from '../lib/failure.ts'
import { CALENDARS, CONTACTS, CORE, FILES, MAIL, METADATA, PRINCIPALS, SIEVE } from './capabilities.ts'
import { isId } from './ids.ts'
import { trustedUrl } from './protocol.ts'

const LARGEST_BATCH = 50
const LONGEST_NAME = 1000
const CAPABILITY = /^urn:ietf:params:jmap:[\w:.-]{1,100}$/
/** How deep in a capability anything lies that is read: the values in `submissionExtensions`. */
const DEEPEST = 3
/** Characters of a whole record, which is written with each remembered sign-in; a thousand shared mailboxes need less. */
const LARGEST_RECORD = 4_000_000

/**
 * What Tavro keeps of a mail server's session resource.
 * Services key caches and hang bookkeeping on this object, so a refresh merges into it and never replaces it.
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
  /** Page size of every query and get: the server's own limit, at most 50. */
  batchSize: number
  legacyCalendarAlerts: boolean
}

interface PrincipalAccount extends PublicAccount {
  currentUserPrincipalId: string | null
}

/** What is saved with a remembered sign-in; whatever services hang on the record beside it starts afresh. */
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

export function savedDiscovery(jmap: JmapDiscovery): JmapDiscovery {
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

/** Reads a mail server's session resource. */
export function parseSession(server: ServerEntry, data: unknown): JmapDiscovery {
  const resource = object(data) ? data : {}
  const capabilities = object(resource.capabilities) ? knownCapabilities(resource.capabilities) : {}
  if (!capabilities[CORE] || !capabilities[MAIL] || !object(resource.accounts))
    throw new Failure(502, 'MAIL_UNAVAILABLE', 'This server does not advertise JMAP mail.')
  const all = Object.entries(resource.accounts).flatMap(account)
  const offering = (capability: string) =>
    capabilities[capability] ? all.filter((account) => account.capabilities[capability]) : []
  const [mail, contacts, calendars, files, principals] = [MAIL, CONTACTS, CALENDARS, FILES, PRINCIPALS].map(
    offering,
  ) as [Account[], Account[], Account[], Account[], Account[]]
  if (!mail[0]) throw new Failure(401, 'NO_MAIL_ACCOUNT', 'No mail account is available for this sign-in.')

  const primaries = object(resource.primaryAccounts) ? resource.primaryAccounts : {}
  const primary = (capability: string, accounts: Account[]) =>
    (accounts.find(({ id }) => id === primaries[capability]) ?? accounts[0])?.id ?? null
  const core = object(capabilities[CORE]) ? capabilities[CORE] : {}
  return bounded({
    downloadUrl: template(server, resource.downloadUrl),
    uploadUrl: template(server, resource.uploadUrl),
    eventSourceUrl: template(server, resource.eventSourceUrl),
    apiUrl: endpoint(server, resource.apiUrl),
    accounts: mail.map(mailAccount),
    primaryAccountId: primary(MAIL, mail) ?? mail[0].id,
    contactAccounts: contacts.map(contactAccount),
    primaryContactAccountId: primary(CONTACTS, contacts),
    calendarAccounts: calendars.map(named),
    primaryCalendarAccountId: primary(CALENDARS, calendars),
    fileAccounts: files.map(fileAccount),
    primaryFileAccountId: primary(FILES, files),
    principalAccounts: principals.map(principalAccount),
    coreLimits: core,
    accountCapabilities: Object.fromEntries(
      [mail, contacts, calendars, files, principals].flat().map(({ id, capabilities }) => [id, capabilities]),
    ) as Record<string, JsonObject>,
    capabilities: Object.keys(capabilities),
    username: text(resource.username) ? resource.username : '',
    state: text(resource.state) ? resource.state : '',
    batchSize: batchSize(core.maxObjectsInGet),
    legacyCalendarAlerts: keepsAlertsInEvents(capabilities),
  })
}

/** Whatever a broken or hostile server writes there must not weigh on those who use others. */
function bounded(record: JmapDiscovery): JmapDiscovery {
  if (JSON.stringify(record).length <= LARGEST_RECORD) return record
  throw new Failure(502, 'MAIL_UNAVAILABLE', 'This server describes itself at too great a length.')
}

function knownCapabilities(capabilities: JsonObject): JsonObject {
  const known = Object.entries(capabilities).filter(([name]) => CAPABILITY.test(name))
  return Object.fromEntries(known.map(([name, value]) => [name, shallow(value, DEEPEST)]))
}

/** A value without what lies deeper in it than so many steps. */
function shallow(value: unknown, depth: number): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (depth === 0) return Array.isArray(value) ? [] : {}
  if (Array.isArray(value)) return value.map((item) => shallow(item, depth - 1))
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, shallow(item, depth - 1)]))
}

/** Whether a saved record has all that this version reads; one saved by an older version is read anew. */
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

function account([id, data]: [string, unknown]): Account[] {
  if (!isId(id) || !object(data) || !object(data.accountCapabilities)) return []
  const name = text(data.name) ? data.name.slice(0, LONGEST_NAME) : id
  const capabilities = knownCapabilities(data.accountCapabilities)
  return [{ id, name, readOnly: data.isReadOnly === true, data, capabilities }]
}

function named({ id, name, readOnly }: Account) {
  return { id, name, readOnly }
}

function mailAccount(account: Account): MailAccount {
  return { ...named(account), capabilities: Object.keys(account.capabilities) }
}

function contactAccount(account: Account): ContactAccount {
  const contacts = account.capabilities[CONTACTS]
  return { ...named(account), mayCreateAddressBook: object(contacts) && contacts.mayCreateAddressBook === true }
}

function fileAccount(account: Account): FileAccount {
  return { ...named(account), personal: account.data.isPersonal === true }
}

function principalAccount(account: Account): PrincipalAccount {
  const principals = account.capabilities[PRINCIPALS]
  const id = object(principals) ? principals.currentUserPrincipalId : null
  return { ...named(account), currentUserPrincipalId: text(id) ? id : null }
}

/** Some servers name their endpoints relative to the session resource. */
function endpoint(server: ServerEntry, value: unknown): string {
  return text(value) ? trustedUrl(server, value, server.sessionUrl) : trustedUrl(server, '')
}

const VARIABLE = /\{[^}]*\}/g
const PLACEHOLDER = 'tavro-placeholder'

/** An absolute URL template. Its variables stand aside while it is resolved: a URL parser would escape their braces. */
function template(server: ServerEntry, value: unknown): string | null {
  if (typeof value !== 'string') return null
  const variables = value.match(VARIABLE) ?? []
  return endpoint(server, value.replace(VARIABLE, PLACEHOLDER)).replaceAll(
    PLACEHOLDER,
    () => variables.shift() ?? PLACEHOLDER,
  )
}

function batchSize(limit: unknown): number {
  const size = Math.min(LARGEST_BATCH, Math.floor(Number(limit)))
  return size >= 1 ? size : LARGEST_BATCH
}

/** This server keeps reminders as alarms inside each event, and reports a default-alert flag that it does not keep. */
function keepsAlertsInEvents(capabilities: JsonObject): boolean {
  const sieve = capabilities[SIEVE]
  return object(sieve) && sieve.implementation === 'Stalwart v1.0.0' && !capabilities[METADATA]
}
