import { hash, X509Certificate } from 'node:crypto'
import type { ProviderSettings } from '../../../shared/accounts/session.ts'
import {
  isNonEmptyLine,
  isNonEmptyString,
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../../shared/lib/json.ts'
import type { MailEndpoint, PinnedCertificate, ServerEntry } from '../../config-types.ts'
import { addressClass } from '../../http/public-address.ts'
import { bridgedServer } from './bridged-server.ts'
import { isDnsName, isDomainName, isPublicHostName } from './host-names.ts'
import { presetByHost, savesSentMessages, unsupportedByHost } from './presets.ts'
import { domainPermitted, type ProviderPolicy } from './provider-policy.ts'

const IMAP_PORTS = [993]
const SMTP_PORTS = [465, 587]
const STARTTLS_PORTS = [25, 143, 587]
const LOOPBACK_NAMES = ['127.0.0.1', 'localhost']
const MAX_CERTIFICATE_LENGTH = 16_384
const MAX_LOGIN_LENGTH = 320
const ONE_CERTIFICATE = /^\s*-----BEGIN CERTIFICATE-----[A-Za-z\d+/=\s]+-----END CERTIFICATE-----\s*$/
const ADDRESS = /^[^\s<>@,;:"\\]+@([^\s<>@,;:"\\]+)$/

type Network = 'public' | 'private' | 'loopback'

/** Why the settings of an "Other mail provider" were refused. */
export class CustomError extends Error {
  readonly code: 'DISABLED' | 'INVALID' | 'CERTIFICATE' | 'DOMAIN' | 'UNSUPPORTED'

  constructor(code: CustomError['code']) {
    super(code)
    this.name = 'CustomError'
    this.code = code
  }
}

/** The checked settings of an "Other mail provider". */
interface ProviderDefinition {
  imap: ChosenEndpoint
  smtp: ChosenEndpoint
  login?: string
  /** Undefined for the public internet. */
  network?: 'private' | 'loopback'
  certificate?: PinnedCertificate
}

interface ChosenEndpoint {
  host: string
  port: number
  /** Set only for a local bridge, whose ports don't determine the security. */
  security?: 'tls' | 'starttls'
}

/** Checks the settings that a user has entered, or those of a remembered sign-in, against the operator's policy. */
export function customDefinition(input: unknown, email: unknown, policy: ProviderPolicy): ProviderDefinition {
  if (!policy.other.enabled) throw new CustomError('DISABLED')
  const domain = addressDomain(email)
  if (!domain || !isObject(input)) throw new CustomError('INVALID')
  const network = chosenNetwork(input.network, policy)
  const imap = endpoint(input.imap, IMAP_PORTS, network, policy)
  const smtp = endpoint(input.smtp, SMTP_PORTS, network, policy)
  const hosts = [imap.host, smtp.host]
  if (hosts.some(unsupportedByHost)) throw new CustomError('UNSUPPORTED')
  const names = network === 'loopback' ? [domain] : [domain, ...hosts]
  if (!names.every((name) => domainPermitted(policy, name))) throw new CustomError('DOMAIN')
  const { login } = input
  if (login !== undefined && !isNonEmptyLine(login, MAX_LOGIN_LENGTH)) throw new CustomError('INVALID')
  const chosen = { imap, smtp, ...(login && { login }) }
  if (network === 'public') return chosen
  // A local bridge has a self-signed certificate, so it can be verified only by that certificate.
  const isPinned = network === 'loopback' || (input.certificate ?? undefined) !== undefined
  return { ...chosen, network, ...(isPinned && { certificate: importedCertificate(input.certificate, Date.now()) }) }
}

/** Returns the server entry for checked settings. The same settings always result in the same entry. */
export function customServer(definition: ProviderDefinition, policy: ProviderPolicy): ServerEntry {
  const { imap, smtp, login, network, certificate } = definition
  const { caFile, serverName } = policy.other.development ?? {}
  const side = ({ host, port, security }: ChosenEndpoint) => ({
    host,
    port,
    security: security ?? (STARTTLS_PORTS.includes(port) ? 'starttls' : 'tls'),
    ...(caFile && { tls: { caFile, ...(serverName && { serverName }) } }),
  })
  const server = bridgedServer(
    {
      id: customId(definition),
      kind: 'imap',
      label: network === 'loopback' ? 'Mail bridge on this computer' : (presetByHost(imap.host)?.label ?? imap.host),
      password: true,
      mailActions: true,
      drafts: true,
      sending: true,
      imap: side(imap),
      smtp: { ...side(smtp), savesSent: savesSentMessages(imap.host, smtp.host) },
    },
    false,
  )
  const limits = { guard: guard(network, policy), ...(certificate && { tls: certificate }) }
  return {
    ...server,
    imap: { ...server.imap!, ...limits },
    smtp: { ...server.smtp!, ...limits },
    custom: true,
    ...(login && { login }),
    ...(network && { network }),
  }
}

/** Returns the settings of an entry that are saved with the sign-in and shown on the page. */
export function customRecord({ imap, smtp, login, network }: ServerEntry): ProviderSettings {
  const side = ({ host, port, security }: MailEndpoint) => ({
    host,
    port,
    ...(network === 'loopback' && security !== 'none' && { security }),
  })
  const pinned = imap?.tls && 'certificate' in imap.tls && { certificate: imap.tls.certificate }
  return { imap: side(imap!), smtp: side(smtp!), ...(login && { login }), ...(network && { network, ...pinned }) }
}

/** Returns the domain of a complete address. Undefined if it can't have mail servers. */
export function addressDomain(email: unknown): string | undefined {
  const domain = typeof email === 'string' ? ADDRESS.exec(email.trim())?.[1]?.toLowerCase() : undefined
  return isDomainName(domain) && /\.[a-z][^.]*$/.test(domain) ? domain : undefined
}

/**
 * Returns the certificate in a file that the user has selected. Text with a private key is rejected before it is
 * parsed.
 */
export function importedCertificate(value: unknown, now: number): PinnedCertificate {
  if (!isNonEmptyString(value, MAX_CERTIFICATE_LENGTH) || value.includes('PRIVATE KEY') || !ONE_CERTIFICATE.test(value))
    throw new CustomError('CERTIFICATE')
  const certificate = parsedCertificate(value)
  if (certificate.validFromDate.getTime() > now || certificate.validToDate.getTime() < now)
    throw new CustomError('CERTIFICATE')
  return { certificate: certificate.toString(), fingerprint: certificate.fingerprint256 }
}

function parsedCertificate(pem: string): X509Certificate {
  try {
    return new X509Certificate(pem)
  } catch {
    throw new CustomError('CERTIFICATE')
  }
}

/** Only the desktop application offers a choice. Otherwise, all servers are on the public internet. */
function chosenNetwork(value: unknown, { other: { personal } }: ProviderPolicy): Network {
  if (!personal || value === undefined || value === 'public') return 'public'
  if (value === 'private' && personal.privateHosts) return 'private'
  if (value === 'loopback' && personal.localBridge) return 'loopback'
  throw new CustomError('INVALID')
}

function endpoint(value: unknown, ports: number[], network: Network, policy: ProviderPolicy): ChosenEndpoint {
  const { host: input, port, security = 'starttls' }: JsonObject = objectOf(value)
  const host = typeof input === 'string' ? input.trim().toLowerCase().replace(/\.$/, '') : ''
  const anyPort = network === 'loopback' || policy.other.development?.allowAnyPort === true
  if (!isAcceptedHost(host, network, policy) || !isWholeNumber(port, 1, 65535) || !(anyPort || ports.includes(port)))
    throw new CustomError('INVALID')
  if (network !== 'loopback') return { host, port }
  if (security !== 'starttls' && security !== 'tls') throw new CustomError('INVALID')
  return { host, port, security }
}

function isAcceptedHost(host: string, network: Network, policy: ProviderPolicy): boolean {
  if (network === 'loopback') return LOOPBACK_NAMES.includes(host)
  if (network === 'private')
    return (
      isDnsName(host) && !/(^|\.)localhost$/.test(host) && (!/^[\d.]+$/.test(host) || addressClass(host) === 'private')
    )
  return policy.other.development?.allowPrivateHosts ? isDnsName(host) : isPublicHostName(host)
}

function customId({ imap, smtp, login, network, certificate }: ProviderDefinition): string {
  const settings = [imap.host, imap.port, smtp.host, smtp.port]
  if (network) settings.push(network, imap.security ?? '', smtp.security ?? '', certificate?.fingerprint ?? '')
  if (login) settings.push('login', login)
  return `custom-${hash('sha256', JSON.stringify(settings)).slice(0, 24)}`
}

/** The user has specified the hosts, so connections are restricted to the selected network. */
function guard(network: ProviderDefinition['network'], policy: ProviderPolicy): MailEndpoint['guard'] {
  if (network === 'loopback') return { classes: ['loopback'] }
  if (network === 'private') return { classes: ['public', 'private'] }
  return { allowPrivate: policy.other.development?.allowPrivateHosts === true }
}
