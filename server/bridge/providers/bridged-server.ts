import { object, text, whole } from '../../../shared/lib/json.ts'
import type { MailEndpoint, ServerEntry, TrustedAuthority } from '../../config-types.ts'
import { isLoopbackHost } from '../../jmap/protocol.ts'
import { about, checkNames } from '../../lib/setting-rules.ts'
import { isDnsName } from './host-names.ts'
import { onlyMembers } from './settings.ts'

/** Under a top-level name that no resolver answers, so nothing meant for the bridge can reach a network. */
export const BRIDGE_SUFFIX = '.tavro-bridge.invalid'

const SECURITY = ['tls', 'starttls', 'none'] as const
const USUAL_SECURITY = {
  imap: { 993: 'tls', 143: 'starttls' },
  smtp: { 465: 'tls', 587: 'starttls' },
} as Record<Side, Record<number, MailEndpoint['security']>>

type Side = 'imap' | 'smtp'

/** Whether an entry is an IMAP provider, which the bridge answers for. */
export function isBridged(server: unknown): boolean {
  return object(server) && server.kind === 'imap'
}

/** The origin under which the bridge answers for an entry; saved sign-ins rely on it staying the same. */
function bridgeOrigin(id: string): string {
  return `https://${id.replaceAll('_', '-x-')}${BRIDGE_SUFFIX}`
}

/** Checks the settings of an IMAP provider and gives them the form of every other mail server. */
export function bridgedServer(server: { id: string } & Record<string, unknown>, development: boolean): ServerEntry {
  const derived = ['sessionUrl', 'allowedOrigins', 'oauth'].find((key) => key in server)
  if (derived) throw new Error(`An IMAP provider cannot set ${derived}`)
  if (server.password !== true) throw new Error('An IMAP provider signs in with an app password: set "password": true')
  const plainAllowed = development && server.allowLoopbackHttp === true
  const imap = endpoint('imap', server.imap, plainAllowed)
  const smtp = server.smtp === undefined ? undefined : endpoint('smtp', server.smtp, plainAllowed)
  if (server.sending === true && !smtp) throw new Error('Sending through an IMAP provider needs an smtp entry')
  if (server.emailDomain !== undefined && !isDnsName(server.emailDomain))
    throw new Error('emailDomain must be a domain name')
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

function endpoint(side: Side, value: unknown, plainAllowed: boolean): MailEndpoint {
  const settings = object(value) ? value : {}
  const known = ['host', 'port', 'security', 'tls', ...(side === 'smtp' ? ['savesSent'] : [])]
  about(side, () => checkNames(settings, known))
  const { host, port, security: given, tls, savesSent } = settings
  if (!(isDnsName(host) || host === '::1') || !whole(port, 1, 65535))
    throw new Error(`An IMAP provider needs a valid ${side} host and port`)
  if (given !== undefined && !SECURITY.some((kind) => kind === given))
    throw new Error(`State ${side} security as "tls" or "starttls"`)
  const stated = given ?? USUAL_SECURITY[side][port]
  const security = SECURITY.find((kind) => kind === stated)
  if (!security) throw new Error(`State ${side} security as "tls" or "starttls" for a non-standard port`)
  const name = host.toLowerCase()
  if (security === 'none' && !(plainAllowed && (isLoopbackHost(name) || name === '::1')))
    throw new Error('Mail providers require TLS')
  const trust = tls === undefined ? undefined : authority(side, tls)
  if (savesSent !== undefined && typeof savesSent !== 'boolean') throw new Error('smtp.savesSent must be true or false')
  return {
    host: name,
    port,
    security,
    ...(trust && { tls: trust }),
    ...(side === 'smtp' && { savesSent: savesSent === true }),
  }
}

function authority(side: Side, tls: unknown): TrustedAuthority {
  if (
    !onlyMembers(tls, ['caFile', 'serverName']) ||
    !(tls.caFile === undefined || text(tls.caFile, 1024)) ||
    !(tls.serverName === undefined || isDnsName(tls.serverName))
  )
    throw new Error(`Invalid ${side} TLS settings`)
  if (tls.serverName !== undefined && tls.caFile === undefined) throw new Error('tls.serverName requires tls.caFile')
  return tls
}
