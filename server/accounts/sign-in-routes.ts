import type { PublicConfig, PublicServer } from '../../shared/accounts/session.ts'
import type { AppContext } from '../app-context.ts'
import { providerGuide, UNSUPPORTED } from '../bridge/providers/presets.ts'
import { isOwnServer } from '../bridge/providers/provider-policy.ts'
import { isHalfAddress, senderAddress } from '../bridge/senders/mail-address.ts'
import type { ServerEntry } from '../config-types.ts'
import { limitsPerAddress } from '../http/client-address.ts'
import { body, limitPasswordAttempts, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicGet, publicPost } from '../http/route.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { basicAuthorization } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { addingConnection } from './adding-connection.ts'
import { serverById } from './configured-server.ts'
import { prepareBinding } from './desktop-sign-in.ts'
import type { HeldIds } from './held-ids.ts'
import { customEntry, customFailure } from './other-provider.ts'
import { publicSession } from './public-session.ts'

/** Providers that take nothing but app passwords, which they print in spaced groups. */
const SPACED_PASSWORDS = new Set(['gmail', 'icloud', 'yahoo'])
/** Such a password, where a normal one is taken as well. */
const IN_GROUPS = /^\s*[a-z\d]{4}(\s+[a-z\d]{4}){2,}\s*$/i
const LONGEST_USERNAME = 320
const LONGEST_PASSWORD = 4096
/** Sign-ins with "Other mail provider" that one address may try in a minute. */
const MOST_OTHERS = 5

/** `registering` holds the "Other mail provider" entries whose sign-in is in flight. */
export function signInRoutes(registering: HeldIds): PublicRoute[] {
  return [
    publicGet('api/config', [], publicConfig),
    publicPost('api/login', [originCheck, body()], (exchange) => login(exchange, registering)),
  ]
}

function publicConfig(exchange: Exchange): PublicConfig {
  const { app, request } = exchange
  const desktop = app.desktopOAuth !== undefined
  if (desktop) prepareBinding(exchange)
  const { servers, providerPolicy } = app.config
  const open = providersOpen({ app, request })
  const other = open && providerPolicy.other.enabled
  const bridged = servers.some(({ kind }) => kind === 'imap')
  const personal = providerPolicy.other.personal
  const localBridge = other && personal?.localBridge === true
  return {
    persistentSignIn: app.vault !== undefined,
    desktop,
    otherProvider: other,
    ...(localBridge && { localBridge }),
    ...(other && personal?.privateHosts === true && { privateHosts: true }),
    unsupportedProviders:
      open && (bridged || other)
        ? UNSUPPORTED.filter(({ desktopOnly }) => !desktopOnly || !(desktop || localBridge)).map(
            ({ id, label, reason }) => ({
              id,
              label,
              reason,
            }),
          )
        : [],
    servers: servers
      .filter((server) => open || isOwnServer(server))
      .filter((server) => server.kind !== 'imap' || providerGuide(server) !== 'outlook')
      .map((server) => publicServer(server, desktop)),
    readOnly: !servers.some(({ drafts, mailActions }) => drafts === true || mailActions === true),
  }
}

function publicServer(server: ServerEntry, desktop: boolean): PublicServer {
  const imap = server.kind === 'imap'
  return {
    id: server.id,
    label: server.label || server.id,
    password: server.password === true,
    oauth: !imap && (desktop || Boolean(server.oauth)),
    ...(imap && { appPassword: true, guide: providerGuide(server) }),
    mailActions: server.mailActions === true,
    drafts: server.drafts === true,
  }
}

/** Where the operator wants it, other providers exist only beside a sign-in to one of the operator's own servers. */
function providersOpen({ app, request }: Pick<Exchange, 'app' | 'request'>): boolean {
  if (!app.config.providerPolicy.requireSignIn) return true
  return app.sessions.connections(request).some(({ session }) => isOwnServer(session.server))
}

export function providerGate(exchange: Exchange): void {
  if (!providersOpen(exchange))
    throw new Failure(
      403,
      'PROVIDER_SIGN_IN_FIRST',
      'Sign in to your main mailbox first. Other mail providers are added from Add a mailbox.',
    )
}

async function login(exchange: Exchange, registering: HeldIds) {
  if (exchange.body.serverId !== 'other') return signIn(exchange, configuredServer(exchange))
  const server = otherServer(exchange)
  // The clean-up of unused entries must not take this one away while its sign-in runs.
  return registering.during(server.id, () => signIn(exchange, server))
}

function configuredServer(exchange: Exchange): ServerEntry {
  const server = serverById(exchange.app, exchange.body.serverId)
  if (!isOwnServer(server)) providerGate(exchange)
  return server
}

function otherServer(exchange: Exchange): ServerEntry {
  providerGate(exchange)
  const { app, request, body } = exchange
  // Whatever they name and however that ends: else this server could be sent knocking at the doors of others.
  app.attempts.count(limitsPerAddress(request, app.config.proxies, 'other providers', MOST_OTHERS))
  try {
    return customEntry(app, body.provider, body.username)
  } catch (error) {
    throw customFailure(error)
  }
}

async function signIn(exchange: Exchange, server: ServerEntry) {
  const { app, request, response, body } = exchange
  const guide = server.kind === 'imap' ? providerGuide(server) : undefined
  if (guide === 'outlook') throw new Failure(400, 'PROVIDER_UNSUPPORTED', UNSUPPORTED[0]!.reason)
  if (server.password !== true) throw new Failure(400, 'PASSWORD_DISABLED', 'Use your server sign-in page.')
  const { username, password } = credentials(body)
  if (isHalfAddress(username, server))
    throw new Failure(400, 'ADDRESS_REQUIRED', 'Enter your full email address, such as name@example.com.')
  const parent = addingConnection(exchange, body)
  const isSpaced = SPACED_PASSWORDS.has(guide ?? '') || (guide === 'zoho' && IN_GROUPS.test(password))
  const secret = isSpaced ? password.replace(/\s/g, '') : password
  const value = basicAuthorization(username, secret)
  const jmap = await limitPasswordAttempts(exchange, `${server.id}:${server.login ?? username}`, () =>
    discover(app, server, value),
  )
  reportMissingDomain(server, username)
  const auth = { kind: 'password', value } as const
  const remember = body.remember === true
  return publicSession(app, app.sessions.establish(request, response, { server, jmap, auth, remember, parent }))
}

function credentials({ username, password }: Exchange['body']): { username: string; password: string } {
  if (
    typeof username !== 'string' ||
    !username.trim() ||
    username.length > LONGEST_USERNAME ||
    /[:\r\n]/.test(username) ||
    typeof password !== 'string' ||
    !password ||
    password.length > LONGEST_PASSWORD
  )
    throw new Failure(400, 'CREDENTIALS_REQUIRED', 'Enter a username and app password.')
  return { username: username.trim(), password }
}

/** People see only that they cannot write; whoever looks after this server knows their addresses. */
function reportMissingDomain({ id, kind, sending, emailDomain }: ServerEntry, username: string): void {
  if (kind !== 'imap' || sending !== true || senderAddress(username, emailDomain)) return
  logOncePerMinute(
    `domain of ${id}`,
    `Who signs in to server "${id}" with a name alone can read and not write: it has no emailDomain.`,
  )
}

function signInRefused({ kind, custom, label }: ServerEntry): string {
  if (kind !== 'imap') return 'The mail server did not accept that sign-in. Check the username and the password.'
  return custom
    ? 'The mail server did not accept that sign-in. Check the email address, and use an app password if your provider offers one.'
    : `${label || 'This provider'} did not accept that sign-in. It needs an app password here, not your normal account password. Follow the steps on this page.`
}

async function discover(app: AppContext, server: ServerEntry, value: string): Promise<JmapDiscovery> {
  try {
    return await app.sessions.discover(server, value)
  } catch (error) {
    if (error instanceof Failure && error.code === 'AUTH_REQUIRED')
      throw new Failure(401, 'AUTH_REQUIRED', signInRefused(server))
    if (server.kind !== 'imap') throw error
    // One answer for every reason, so that nobody can probe for hosts inside the operator's network.
    if (server.custom)
      throw new Failure(
        502,
        'PROVIDER_UNREACHABLE',
        'Tavro could not connect with those settings. Check the server names and ports with your provider, then try again.',
      )
    throw error
  }
}
