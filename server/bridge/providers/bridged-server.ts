import { isNonEmptyString, isObject, isWholeNumber, objectOf } from '../../../shared/lib/json.ts'
import type { MailEndpoint, ServerEntry, TrustedAuthority } from '../../config-types.ts'
import { isLoopbackHost } from '../../jmap/protocol.ts'
import { checkSettingNames, withSubject } from '../../lib/setting-rules.ts'
import { isDnsName } from './host-names.ts'
import { hasOnlyKeys } from './setting-checks.ts'

/** ".invalid" is never resolved, so that no request meant for the bridge can reach the network. */
export const BRIDGE_SUFFIX = '.tavro-bridge.invalid'

const SECURITY = ['tls', 'starttls', 'none'] as const
const DEFAULT_SECURITY = {
  imap: { 993: 'tls', 143: 'starttls' },
  smtp: { 465: 'tls', 587: 'starttls' },
} as Record<Side, Record<number, MailEndpoint['security']>>

type Side = 'imap' | 'smtp'

/** Whether a server entry is an IMAP provider, whose requests the bridge answers. */
export function isBridged(server: unknown): boolean {
  return isObject(server) && server.kind === 'imap'
}

/** Returns the origin of an entry on the bridge. It must never change, since saved sign-ins contain it. */
function bridgeOrigin(id: string): string {
  return `https://${id.replaceAll('_', '-x-')}${BRIDGE_SUFFIX}`
}

/** Checks the settings of an IMAP provider and converts them to a regular server entry. */
export function bridgedServer(server: { id: string } & Record<string, unknown>, development: boolean): ServerEntry {
  const reserved = ['sessionUrl', 'allowedOrigins', 'oauth'].find((key) => key in server)
  if (reserved) throw new Error(`An IMAP provider cannot set ${reserved}`)
  if (server.password !== true) throw new Error('An IMAP provider signs in with an app password: set "password": true')
  const allowsPlaintext = development && server.allowLoopbackHttp === true
  const imap = endpoint('imap', server.imap, allowsPlaintext)
  const smtp = server.smtp === undefined ? undefined : endpoint('smtp', server.smtp, allowsPlaintext)
  if (server.sending === true && !smtp) throw new Error('Sending through an IMAP provider needs an smtp entry')
  const origin = bridgeOrigin(server.id)
  return {
    ...server,
    kind: 'imap',
    imap,
    ...(smtp && { smtp }),
    sessionUrl: `${origin}/session`,
    allowedOrigins: [origin],
    allowLoopbackHttp: false,
  }
}

function endpoint(side: Side, value: unknown, allowsPlaintext: boolean): MailEndpoint {
  const settings = objectOf(value)
  const settingNames = ['host', 'port', 'security', 'tls', ...(side === 'smtp' ? ['savesSent'] : [])]
  withSubject(side, () => checkSettingNames(settings, settingNames))
  const { host, port, security: givenSecurity, tls, savesSent } = settings
  if (!(isDnsName(host) || host === '::1') || !isWholeNumber(port, 1, 65535))
    throw new Error(`An IMAP provider needs a valid ${side} host and port`)
  if (givenSecurity !== undefined && !SECURITY.some((kind) => kind === givenSecurity))
    throw new Error(`State ${side} security as "tls" or "starttls"`)
  const configured = givenSecurity ?? DEFAULT_SECURITY[side][port]
  const security = SECURITY.find((kind) => kind === configured)
  if (!security) throw new Error(`State ${side} security as "tls" or "starttls" for a non-standard port`)
  const name = host.toLowerCase()
  if (security === 'none' && !(allowsPlaintext && (isLoopbackHost(name) || name === '::1')))
    throw new Error('Mail providers require TLS')
  const trust = tls === undefined ? undefined : trustedAuthority(side, tls)
  if (savesSent !== undefined && typeof savesSent !== 'boolean') throw new Error('smtp.savesSent must be true or false')
  return {
    host: name,
    port,
    security,
    ...(trust && { tls: trust }),
    ...(side === 'smtp' && { savesSent: savesSent === true }),
  }
}

function trustedAuthority(side: Side, tls: unknown): TrustedAuthority {
  if (
    !hasOnlyKeys(tls, ['caFile', 'serverName']) ||
    !(tls.caFile === undefined || isNonEmptyString(tls.caFile, 1024)) ||
    !(tls.serverName === undefined || isDnsName(tls.serverName))
  )
    throw new Error(`Invalid ${side} TLS settings`)
  if (tls.serverName !== undefined && tls.caFile === undefined) throw new Error('tls.serverName requires tls.caFile')
  return tls
}
