import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { BOOLEAN, checkSettings, type SettingRule, withSubject } from '../../lib/setting-rules.ts'
import { inDomains, isDnsName, isDomainName } from './host-names.ts'
import { PRESETS, presetById, presetServer } from './presets.ts'
import { hasOnlyKeys, isOptionalBoolean } from './setting-checks.ts'

const MAX_DOMAINS = 500

/** Checked separately, with its own error message. */
const ANY: SettingRule = [() => true, '']
const SETTINGS = { presets: ANY, other: ANY, requireSignIn: BOOLEAN }
const OTHER_SETTINGS = { enabled: BOOLEAN, allowDomains: ANY, denyDomains: ANY, development: ANY, personal: ANY }

/** Which mail providers users may sign in to, apart from the configured servers. */
export interface ProviderPolicy {
  /** Other providers are available only in browsers that are already signed in to one of the operator's servers. */
  requireSignIn: boolean
  /** The ids of the enabled presets. */
  presets: string[]
  other: OtherProviders
}

/** The settings for "Other mail provider". */
interface OtherProviders {
  enabled: boolean
  allowDomains: string[]
  denyDomains: string[]
  /** Exceptions for test servers. */
  development: DevelopmentHosts | null
  /** Only for the desktop application. */
  personal: { privateHosts: boolean; localBridge: boolean } | null
}

interface DevelopmentHosts {
  allowPrivateHosts: boolean
  allowAnyPort: boolean
  caFile?: string
  serverName?: string
}

/** Checks the `mailProviders` setting. Without it, no other providers are offered. */
export function providerPolicy(input: unknown, development: boolean, ownComputer: boolean): ProviderPolicy {
  const settings = input === undefined ? {} : input
  const message = 'mailProviders accepts presets, other and a boolean requireSignIn'
  if (!isObject(settings)) throw new Error(message)
  withSubject(message, () => checkSettings(settings, SETTINGS))
  return {
    requireSignIn: settings.requireSignIn === true,
    presets: enabledPresets(settings.presets),
    other: otherProviders(settings.other ?? {}, development, ownComputer),
  }
}

/** Returns the entries of the enabled presets, unless the configuration has its own. */
export function presetServers({ presets }: ProviderPolicy, configuredIds: ReadonlySet<unknown>) {
  return presets.filter((id) => !configuredIds.has(id)).map((id) => presetServer(presetById(id)!))
}

/** Whether an entry is one of the operator's own mail servers, and not a public provider. */
export function isOwnServer({ id, kind, custom }: Pick<ServerEntry, 'id' | 'kind' | 'custom'>): boolean {
  return kind !== 'imap' || !(custom || presetById(id))
}

/** Whether the operator's lists allow a domain or host. `denyDomains` takes precedence. */
export function domainPermitted({ other }: ProviderPolicy, name: string): boolean {
  if (inDomains(name, other.denyDomains)) return false
  return other.allowDomains.length === 0 || inDomains(name, other.allowDomains)
}

function enabledPresets(value: unknown): string[] {
  const ids = PRESETS.map(({ id }) => id)
  if (value === undefined) return []
  if (value === 'all') return ids
  if (!Array.isArray(value) || !value.every((id) => ids.includes(id)))
    throw new Error(`mailProviders.presets must be "all" or a list of: ${ids.join(', ')}`)
  return [...new Set<string>(value)]
}

function otherProviders(value: unknown, development: boolean, ownComputer: boolean): OtherProviders {
  const message = 'mailProviders.other accepts enabled, allowDomains, denyDomains, development and personal'
  if (!isObject(value)) throw new Error(message)
  withSubject(message, () => checkSettings(value, OTHER_SETTINGS))
  return {
    enabled: value.enabled === true,
    development: value.development === undefined ? null : developmentHosts(value.development, development),
    personal: value.personal === undefined ? null : personalHosts(value.personal, ownComputer),
    allowDomains: domainList('allowDomains', value.allowDomains),
    denyDomains: domainList('denyDomains', value.denyDomains),
  }
}

function developmentHosts(value: unknown, development: boolean): DevelopmentHosts {
  if (!development) throw new Error('mailProviders.other.development requires "development": true')
  if (!hasOnlyKeys(value, ['allowPrivateHosts', 'allowAnyPort', 'caFile', 'serverName'])) throw invalidDevelopment()
  const { allowPrivateHosts, allowAnyPort, caFile, serverName } = value
  if (!isOptionalBoolean(allowPrivateHosts) || !isOptionalBoolean(allowAnyPort)) throw invalidDevelopment()
  if (caFile !== undefined && !isNonEmptyString(caFile, 1024)) throw invalidDevelopment()
  if (serverName !== undefined && (!isDnsName(serverName) || !caFile)) throw invalidDevelopment()
  return {
    allowPrivateHosts: allowPrivateHosts === true,
    allowAnyPort: allowAnyPort === true,
    ...(caFile && { caFile }),
    ...(serverName && { serverName }),
  }
}

function invalidDevelopment(): Error {
  return new Error('Invalid mailProviders.other.development')
}

function personalHosts(value: unknown, ownComputer: boolean): OtherProviders['personal'] {
  if (!ownComputer)
    throw new Error(
      'mailProviders.other.personal requires a publicUrl on this computer (loopback): it is for the desktop app, never for a hosted server',
    )
  if (
    !hasOnlyKeys(value, ['privateHosts', 'localBridge']) ||
    !isOptionalBoolean(value.privateHosts) ||
    !isOptionalBoolean(value.localBridge)
  )
    throw new Error('mailProviders.other.personal accepts privateHosts and localBridge')
  return { privateHosts: value.privateHosts === true, localBridge: value.localBridge === true }
}

function domainList(name: string, value: unknown): string[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > MAX_DOMAINS || !value.every(isDomainName))
    throw new Error(`mailProviders.other.${name} must list lowercase domain names`)
  return [...new Set(value)]
}
