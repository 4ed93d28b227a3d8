import { hash, X509Certificate } from 'node:crypto'
import type { ProviderSettings } from '../../../shared/accounts/session.ts'
import { type JsonObject, line, object, text, whole } from '../../../shared/lib/json.ts'
import type { MailEndpoint, PinnedCertificate, ServerEntry } from '../../config-types.ts'
import { addressClass } from '../../http/public-address.ts'
import { bridgedServer } from './bridged-server.ts'
import { isDnsName, isDomainName, isPublicHostName } from './host-names.ts'
import { presetByHost, unsupportedByHost } from './presets.ts'
import { domainPermitted, type ProviderPolicy } from './provider-policy.ts'

const IMAP_PORTS = [993]
const SMTP_PORTS = [465, 587]
const STARTTLS_PORTS = [25, 143, 587]
const LOOPBACK_NAMES = ['127.0.0.1', 'localhost']
const LONGEST_CERTIFICATE = 16_384
const LONGEST_LOGIN = 320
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
  /** Absent for the public internet. */
  network?: 'private' | 'loopback'
  certificate?: PinnedCertificate
}

interface ChosenEndpoint {
  host: string
  port: number
  /** Stated for a bridge on this computer, whose ports imply nothing. */
  security?: 'tls' | 'starttls'
}

/** Checks what a user typed, or what a remembered sign-in kept, against the operator's policy. */
export function customDefinition(input: unknown, email: unknown, policy: ProviderPolicy): ProviderDefinition {
  if (!policy.other.enabled) throw new CustomError('DISABLED')
  const domain = addressDomain(email)
  if (!domain || !object(input)) throw new CustomError('INVALID')
  const network = chosenNetwork(input.network, policy)
  const imap = endpoint(input.imap, IMAP_PORTS, network, policy)
  const smtp = endpoint(input.smtp, SMTP_PORTS, network, policy)
  const hosts = [imap.host, smtp.host]
  if (hosts.some(unsupportedByHost)) throw new CustomError('UNSUPPORTED')
  const named = network === 'loopback' ? [domain] : [domain, ...hosts]
  if (!named.every((name) => domainPermitted(policy, name))) throw new CustomError('DOMAIN')
  const { login } = input
  if (login !== undefined && !line(login, LONGEST_LOGIN)) throw new CustomError('INVALID')
  const chosen = { imap, smtp, ...(login && { login }) }
  if (network === 'public') return chosen
  // A bridge on this computer signs its own certificate, so nothing but that certificate can prove it.
  const pinned = network === 'loopback' || (input.certificate ?? undefined) !== undefined
  return { ...chosen, network, ...(pinned && { certificate: importedCertificate(input.certificate, Date.now()) }) }
}

/** The mail server entry of checked settings; the same settings always give the same one. */
export function customServer(definition: ProviderDefinition, policy: ProviderPolicy): ServerEntry {
  const { imap, smtp, login, network, certificate } = definition
  const preset = presetByHost(imap.host)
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
      label: network === 'loopback' ? 'Mail bridge on this computer' : (preset?.label ?? imap.host),
      password: true,
      mailActions: true,
      drafts: true,
      sending: true,
      imap: side(imap),
      smtp: { ...side(smtp), savesSent: preset?.smtp.host === smtp.host && preset.smtp.savesSent === true },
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

/** What a remembered sign-in keeps of its entry, and what the page is shown of it. */
export function customRecord({ imap, smtp, login, network }: ServerEntry): ProviderSettings {
  const side = ({ host, port, security }: MailEndpoint) => ({
    host,
    port,
    ...(network === 'loopback' && security !== 'none' && { security }),
  })
  const pinned = imap?.tls && 'certificate' in imap.tls && { certificate: imap.tls.certificate }
  return { imap: side(imap!), smtp: side(smtp!), ...(login && { login }), ...(network && { network, ...pinned }) }
}

/** The domain of a whole address, when it can have mail servers of its own. */
export function addressDomain(email: unknown): string | undefined {
  const domain = typeof email === 'string' ? ADDRESS.exec(email.trim())?.[1]?.toLowerCase() : undefined
  return isDomainName(domain) && /\.[a-z][^.]*$/.test(domain) ? domain : undefined
}

/** The certificate in a file that the user chose; text with a private key is refused before anything looks at it. */
export function importedCertificate(value: unknown, now: number): PinnedCertificate {
  if (!text(value, LONGEST_CERTIFICATE) || value.includes('PRIVATE KEY') || !ONE_CERTIFICATE.test(value))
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

/** Only the user's own computer offers a choice; elsewhere everything is the public internet. */
function chosenNetwork(value: unknown, { other: { personal } }: ProviderPolicy): Network {
  if (!personal || value === undefined || value === 'public') return 'public'
  if (value === 'private' && personal.privateHosts) return 'private'
  if (value === 'loopback' && personal.localBridge) return 'loopback'
  throw new CustomError('INVALID')
}

function endpoint(value: unknown, ports: number[], network: Network, policy: ProviderPolicy): ChosenEndpoint {
  const { host: typed, port, security = 'starttls' }: JsonObject = object(value) ? value : {}
  const host = typeof typed === 'string' ? typed.trim().toLowerCase().replace(/\.$/, '') : ''
  const anyPort = network === 'loopback' || policy.other.development?.allowAnyPort === true
  if (!hostAccepted(host, network, policy) || !whole(port, 1, 65535) || !(anyPort || ports.includes(port)))
    throw new CustomError('INVALID')
  if (network !== 'loopback') return { host, port }
  if (security !== 'starttls' && security !== 'tls') throw new CustomError('INVALID')
  return { host, port, security }
}

function hostAccepted(host: string, network: Network, policy: ProviderPolicy): boolean {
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

/** The user named the hosts, so every connection is held to the network that was chosen. */
function guard(network: ProviderDefinition['network'], policy: ProviderPolicy): MailEndpoint['guard'] {
  if (network === 'loopback') return { classes: ['loopback'] }
  if (network === 'private') return { classes: ['public', 'private'] }
  return { allowPrivate: policy.other.development?.allowPrivateHosts === true }
}
