import { object, text } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { about, checkSettings, FLAG, type SettingRule } from '../../lib/setting-rules.ts'
import { inDomains, isDnsName, isDomainName } from './host-names.ts'
import { PRESETS, presetById, presetServer } from './presets.ts'
import { onlyMembers, optionalFlag } from './settings.ts'

const MOST_DOMAINS = 500

/** Checked with its own words. */
const ANY: SettingRule = [() => true, '']
const SETTINGS = { presets: ANY, other: ANY, requireSignIn: FLAG }
const OTHER_SETTINGS = { enabled: FLAG, allowDomains: ANY, denyDomains: ANY, development: ANY, personal: ANY }

/** Which mail providers the operator lets people use beside the configured servers. */
export interface ProviderPolicy {
  /** Providers are only for browsers that already hold a sign-in to one of the operator's own servers. */
  requireSignIn: boolean
  /** Ids of the presets that are switched on. */
  presets: string[]
  other: OtherProviders
}

/** What "Other mail provider" allows. */
interface OtherProviders {
  enabled: boolean
  allowDomains: string[]
  denyDomains: string[]
  /** Relaxations for reaching test servers. */
  development: DevelopmentHosts | null
  /** What only the user's own computer may offer. */
  personal: { privateHosts: boolean; localBridge: boolean } | null
}

interface DevelopmentHosts {
  allowPrivateHosts: boolean
  allowAnyPort: boolean
  caFile?: string
  serverName?: string
}

/** Checks the operator's `mailProviders` setting; without one nothing is offered. */
export function providerPolicy(input: unknown, development: boolean, ownComputer: boolean): ProviderPolicy {
  const given = input === undefined ? {} : input
  const words = 'mailProviders accepts presets, other and a boolean requireSignIn'
  if (!object(given)) throw new Error(words)
  about(words, () => checkSettings(given, SETTINGS))
  return {
    requireSignIn: given.requireSignIn === true,
    presets: enabledPresets(given.presets),
    other: otherProviders(given.other ?? {}, development, ownComputer),
  }
}

/** Entries for the presets that are switched on and that the configuration does not describe itself. */
export function presetServers({ presets }: ProviderPolicy, taken: ReadonlySet<unknown>) {
  return presets.filter((id) => !taken.has(id)).map((id) => presetServer(presetById(id)!))
}

/** Whether an entry is a mail server of the operator's own, and no provider that is open to everybody. */
export function isOwnServer({ id, kind, custom }: Pick<ServerEntry, 'id' | 'kind' | 'custom'>): boolean {
  return kind !== 'imap' || !(custom || presetById(id))
}

/** Whether the operator's lists permit an address domain or a host; a denial wins. */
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
  const words = 'mailProviders.other accepts enabled, allowDomains, denyDomains, development and personal'
  if (!object(value)) throw new Error(words)
  about(words, () => checkSettings(value, OTHER_SETTINGS))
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
  if (!onlyMembers(value, ['allowPrivateHosts', 'allowAnyPort', 'caFile', 'serverName'])) throw invalidDevelopment()
  const { allowPrivateHosts, allowAnyPort, caFile, serverName } = value
  if (!optionalFlag(allowPrivateHosts) || !optionalFlag(allowAnyPort)) throw invalidDevelopment()
  if (caFile !== undefined && !text(caFile, 1024)) throw invalidDevelopment()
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
    !onlyMembers(value, ['privateHosts', 'localBridge']) ||
    !optionalFlag(value.privateHosts) ||
    !optionalFlag(value.localBridge)
  )
    throw new Error('mailProviders.other.personal accepts privateHosts and localBridge')
  return { privateHosts: value.privateHosts === true, localBridge: value.localBridge === true }
}

function domainList(name: string, value: unknown): string[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > MOST_DOMAINS || !value.every(isDomainName))
    throw new Error(`mailProviders.other.${name} must list lowercase domain names`)
  return [...new Set(value)]
}
