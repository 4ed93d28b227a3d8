/*
 * Tells the sign-in page which servers it can offer, and signs users in with a password. `login`
 * picks a configured server or builds one from the user's own settings, then `signIn` checks the
 * input, proves the password by discovering the mailbox, and only then lets `app.sessions` create
 * the session and its cookie. `providersOpen` decides both what the page lists and what `login`
 * accepts, so the two stay in step. Checks that need no mail server come first, so a refused
 * request sends no password anywhere.
 */
import type { PublicConfig, PublicServer } from '../../shared/accounts/session.ts'
import type { AppContext } from '../app-context.ts'
import { isPublicProvider, providerGuide, UNSUPPORTED } from '../bridge/providers/presets.ts'
import { isOwnServer } from '../bridge/providers/provider-policy.ts'
import { isHalfAddress, logMissingDomain, senderAddress } from '../bridge/senders/mail-address.ts'
import type { ServerEntry } from '../config-types.ts'
import { limitsPerAddress } from '../http/client-address.ts'
import { body, limitPasswordAttempts, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicGet, publicPost } from '../http/route.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { basicAuthorization } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import { addingConnection } from './adding-connection.ts'
import { serverById } from './configured-server.ts'
import { prepareBinding } from './desktop-sign-in.ts'
import type { IdsInUse } from './ids-in-use.ts'
import { customEntry, customFailure } from './other-provider.ts'
import { publicSession } from './public-session.ts'

/** Providers that only accept app passwords, and show them in groups separated by spaces. */
const APP_PASSWORD_PROVIDERS = new Set(['gmail', 'icloud', 'yahoo'])
/** Recognizes such a password, for a provider that accepts normal ones as well. */
const APP_PASSWORD = /^\s*[a-z\d]{4}(\s+[a-z\d]{4}){2,}\s*$/i
const MAX_USERNAME_LENGTH = 320
const MAX_PASSWORD_LENGTH = 4096
/** How many "Other mail provider" sign-ins may come from one network. */
const MAX_CUSTOM_PER_MINUTE = 5

/** `registering` contains the "Other mail provider" entries whose sign-in is in progress. */
export function signInRoutes(registering: IdsInUse): PublicRoute[] {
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
  // Both flags need `open`, so a visitor who must sign in first isn't told about custom settings.
  const other = open && providerPolicy.other.enabled
  const hasPublicProviders = other || servers.some(isPublicProvider)
  const personal = providerPolicy.other.personal
  const localBridge = other && personal?.localBridge === true
  // Optional flags are left out instead of being false. Unsupported providers are only listed
  // where a public one could be chosen, and those marked `desktopOnly` disappear if this is the
  // desktop app or has a local bridge. `readOnly` looks at all configured servers, even those
  // hidden from this visitor.
  return {
    persistentSignIn: app.vault !== undefined,
    desktop,
    otherProvider: other,
    ...(localBridge && { localBridge }),
    ...(other && personal?.privateHosts === true && { privateHosts: true }),
    unsupportedProviders:
      open && hasPublicProviders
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

/**
 * Copies only what the page needs, so hosts and other settings stay on the server. An IMAP server
 * never offers OAuth here, even in the desktop app.
 */
function publicServer(server: ServerEntry, desktop: boolean): PublicServer {
  const imap = server.kind === 'imap'
  return {
    id: server.id,
    label: server.label || server.id,
    password: server.password === true,
    oauth: !imap && (desktop || Boolean(server.oauth)),
    ...(imap && !server.emailDomain && { needsAddress: true }),
    // At the operator's own IMAP server, people use their normal password.
    ...(isPublicProvider(server) && { appPassword: true, guide: providerGuide(server) }),
    mailActions: server.mailActions === true,
    drafts: server.drafts === true,
  }
}

/**
 * With the setting `requireSignIn`, other providers can only be added to a sign-in at one of the operator's own
 * servers.
 */
function providersOpen({ app, request }: Pick<Exchange, 'app' | 'request'>): boolean {
  if (!app.config.providerPolicy.requireSignIn) return true
  // `connections` also marks the sign-ins as used, and throws while the sessions are closed. With
  // `requireSignIn`, both therefore apply to requests for the configuration too.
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

async function login(exchange: Exchange, registering: IdsInUse) {
  // The id "other" is reserved: a configured server with that id could not be reached here.
  if (exchange.body.serverId !== 'other') return signIn(exchange, configuredServer(exchange))
  const server = customServer(exchange)
  // Unused entries are removed regularly, but not during their sign-in.
  return registering.use(server.id, () => signIn(exchange, server))
}

function configuredServer(exchange: Exchange): ServerEntry {
  const server = serverById(exchange.app, exchange.body.serverId)
  // The operator's own servers skip the gate. Otherwise, nobody could make the first sign-in that
  // `requireSignIn` demands.
  if (!isOwnServer(server)) providerGate(exchange)
  return server
}

function customServer(exchange: Exchange): ServerEntry {
  // Comes before the count, so requests refused here don't use up the network's attempts.
  providerGate(exchange)
  const { app, request, body } = exchange
  // Every attempt counts, since this server could otherwise be used to scan or attack others.
  app.attempts.count(limitsPerAddress(request, app.config.proxies, 'other providers', MAX_CUSTOM_PER_MINUTE))
  // Only failures of the entry itself are translated. Those of the gate and the limit reach the
  // user unchanged.
  try {
    return customEntry(app, body.provider, body.username)
  } catch (error) {
    throw customFailure(error)
  }
}

async function signIn(exchange: Exchange, server: ServerEntry) {
  const { app, request, response, body } = exchange
  const guide = server.kind === 'imap' ? providerGuide(server) : undefined
  // The page doesn't list these servers, but a request can still name one. The reason is taken by
  // position, so this provider must stay first in `UNSUPPORTED`.
  if (guide === 'outlook') throw new Failure(400, 'PROVIDER_UNSUPPORTED', UNSUPPORTED[0]!.reason)
  if (server.password !== true) throw new Failure(400, 'PASSWORD_DISABLED', 'Use your server sign-in page.')
  const { username, password } = credentials(body)
  // `sessionStore` skips such sign-ins when loading, so a remembered one would be lost after a
  // restart.
  if (isHalfAddress(username, server))
    throw new Failure(400, 'ADDRESS_REQUIRED', 'Enter your full email address, such as name@example.com.')
  // `establish` checks the parent again, since it can sign out while the mail server is being
  // asked.
  const parent = addingConnection(exchange, body)
  // For "zoho", "abcd efgh ijkl" has three groups of four and becomes "abcdefghijkl", while "blue
  // moon" has only two and keeps its space, which may belong to a normal password.
  const isSpaced = APP_PASSWORD_PROVIDERS.has(guide ?? '') || (guide === 'zoho' && APP_PASSWORD.test(password))
  const secret = isSpaced ? password.replace(/\s/g, '') : password
  const value = basicAuthorization(username, secret)
  // If the server has a fixed `login`, all typed usernames share one key, so changing the name
  // doesn't bring new attempts.
  const jmap = await limitPasswordAttempts(exchange, `${server.id}:${server.login ?? username}`, () =>
    discover(app, server, value),
  )
  if (server.kind === 'imap' && server.sending && !senderAddress(username, server.emailDomain)) logMissingDomain(server)
  // This is the complete Authorization value, which `Sessions.authorization` later returns as it
  // is.
  const auth = { kind: 'password', value } as const
  // Only a real `true` counts. Anything else gives a session of 8 hours instead of 30 days.
  const remember = body.remember === true
  return publicSession(app, app.sessions.establish(request, response, { server, jmap, auth, remember, parent }))
}

function credentials({ username, password }: Exchange['body']): { username: string; password: string } {
  if (
    typeof username !== 'string' ||
    !username.trim() ||
    username.length > MAX_USERNAME_LENGTH ||
    /[:\r\n]/.test(username) ||
    typeof password !== 'string' ||
    !password ||
    password.length > MAX_PASSWORD_LENGTH
  )
    throw new Failure(400, 'CREDENTIALS_REQUIRED', 'Enter a username and app password.')
  // Dictation ends an address with a period.
  return { username: username.trim().replace(/(@.*)\.$/, '$1'), password }
}

function rejectionMessage(server: ServerEntry): string {
  if (server.custom)
    return 'The mail server did not accept that sign-in. Check the email address, and use an app password if your provider offers one.'
  return isPublicProvider(server)
    ? `${server.label || 'This provider'} did not accept that sign-in. It needs an app password here, not your normal account password. Follow the steps on this page.`
    : 'The mail server did not accept that sign-in. Check the username and the password.'
}

async function discover(app: AppContext, server: ServerEntry, value: string): Promise<JmapDiscovery> {
  try {
    // Without `await`, a rejection would bypass the `catch` below.
    return await app.sessions.discover(server, value)
  } catch (error) {
    if (error instanceof Failure && error.code === 'AUTH_REQUIRED')
      throw new Failure(401, 'AUTH_REQUIRED', rejectionMessage(server))
    if (server.kind !== 'imap') throw error
    // The message is the same for every reason, so that nobody can find out which hosts exist in the operator's
    // network.
    if (server.custom)
      throw new Failure(
        502,
        'PROVIDER_UNREACHABLE',
        'Tavro could not connect with those settings. Check the server names and ports with your provider, then try again.',
      )
    // For a configured IMAP server, the original failure is kept, since the operator chose its
    // host.
    throw error
  }
}
