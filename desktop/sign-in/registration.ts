/*
 * Finds out how a mail server offers OAuth and registers a public client there, without a client
 * secret. The address leads to the metadata, the metadata to the endpoints and scopes, and these
 * to the registration request. Each answer is checked against what the sign-in needs before it is
 * used, and a mismatch ends the sign-in with a configuration error. The result holds what
 * `browser-sign-in.ts` needs to build the sign-in address and check the callback.
 */
import { DESKTOP_SCOPES, isClientId, MAIL_SCOPE } from '../../server/accounts/desktop-registration.ts'
import type { ServerEntry } from '../../server/config-types.ts'
import { type Fetcher, fetchBytes, trustedUrl } from '../../server/jmap/protocol.ts'
import { Failure } from '../../server/lib/failure.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'
import { connection } from '../policy.ts'

const RESPONSE_LIMIT = 65_536
const MAX_ENDPOINT_LENGTH = 4096
/**
 * Sent at registration and also compared with both answers of the server, so a change here affects
 * all three.
 */
const GRANT_TYPES = ['authorization_code', 'refresh_token']

interface Discovery {
  server: ServerEntry
  issuer: string
  metadataUrl: string
  endpoints: { authorization: string; token: string; registration: string }
  /** Whether authorization responses have to contain the issuer (RFC 9207). */
  requireIssuer: boolean
  scopes: string[]
}

export interface DesktopRegistration extends Discovery {
  redirectUri: string
  oauth: { issuer: string; metadataUrl: string; clientId: string; scope: string }
}

/** Returns the redirect URI, which always points to the local server of this sign-in. */
export function desktopCallback(origin: string): string {
  const url = URL.parse(origin)
  const isListener = url?.origin === origin && url.protocol === 'http:' && url.hostname === '127.0.0.1'
  if (!isListener || Number(url.port) < 1024) throw configurationError('The desktop sign-in listener is unavailable.')
  return `${origin}/desktop/oauth/callback`
}

/** Reads the OAuth metadata of a mail server (RFC 8414). Accepts it only from the server itself. */
export async function discoverDesktopOAuth(address: string, fetcher: Fetcher): Promise<Discovery> {
  // The metadata request, the endpoint checks and the registration all get this entry, so the
  // override applies to each of them.
  const server = { ...connection(address), allowLoopbackHttp: false }
  const { origin } = new URL(server.sessionUrl)
  const metadataUrl = `${origin}/.well-known/oauth-authorization-server`
  const data = await fetchObject(server, metadataUrl, {}, fetcher)
  const { issuer } = data
  // Both spellings are accepted, but the server's own is kept, because the `iss` of the callback
  // is later compared with it character by character.
  if (issuer !== origin && issuer !== `${origin}/`)
    throw configurationError('The sign-in issuer does not match this mail server.')
  // A missing list counts as no support here and for the scopes. The two lists after them may be
  // missing, and are checked only if present.
  if (!includesAll(data.code_challenge_methods_supported, ['S256']))
    throw configurationError('This server does not advertise secure desktop sign-in.')
  if (!includesAll(data.scopes_supported, [MAIL_SCOPE]))
    throw configurationError('This server does not advertise OAuth access to mail.')
  if (data.response_types_supported !== undefined && !includesAll(data.response_types_supported, ['code']))
    throw configurationError('This server does not support authorization-code sign-in.')
  if (data.grant_types_supported !== undefined && !includesAll(data.grant_types_supported, GRANT_TYPES))
    throw configurationError('This server does not support renewable desktop sign-in.')
  // The names must stay in the order of the variables on the left, since the cast hides a mix-up
  // from the compiler.
  const [authorization, token, registration] = ['authorization', 'token', 'registration'].map((name) => {
    const endpoint = data[`${name}_endpoint`]
    if (!isNonEmptyString(endpoint, MAX_ENDPOINT_LENGTH))
      throw configurationError('This server does not advertise a usable desktop sign-in endpoint.')
    return trustedUrl(server, endpoint)
  }) as [string, string, string]
  // The cast holds because `includesAll` has already checked that this is an array of strings.
  const advertised = data.scopes_supported as string[]
  return {
    server,
    issuer,
    metadataUrl,
    endpoints: { authorization, token, registration },
    requireIssuer: data.authorization_response_iss_parameter_supported === true,
    scopes: DESKTOP_SCOPES.filter((scope) => advertised.includes(scope)),
  }
}

/** Registers this installation at the mail server as a public client, for one sign-in (RFC 7591). */
export async function registerDesktopOAuth(
  address: string,
  listenerOrigin: string,
  fetcher: Fetcher,
): Promise<DesktopRegistration> {
  // Comes before discovery, so an unusable listener fails without a request to the mail server.
  const redirectUri = desktopCallback(listenerOrigin)
  const discovery = await discoverDesktopOAuth(address, fetcher)
  const metadata = {
    client_name: 'Tavro Desktop',
    redirect_uris: [redirectUri],
    token_endpoint_auth_method: 'none',
    grant_types: GRANT_TYPES,
    response_types: ['code'],
    scope: discovery.scopes.join(' '),
  }
  const headers = { 'content-type': 'application/json' }
  const request = { method: 'POST' as const, headers, body: JSON.stringify(metadata) }
  const client = await fetchObject(discovery.server, discovery.endpoints.registration, request, fetcher)
  // An app on the user's computer can't keep a client secret confidential, so a registration that
  // comes with one is refused.
  if (!isClientId(client.client_id) || client.client_secret !== undefined)
    throw configurationError('The server did not register a public desktop client.')
  if (![undefined, 'none'].includes(client.token_endpoint_auth_method as undefined))
    throw configurationError('The server requires an unsupported desktop authentication method.')
  // A server may register other values than requested. The redirect addresses must be repeated in
  // its answer, while grant and response types may be left out.
  if (!hasExactly(client.redirect_uris, [redirectUri]))
    throw configurationError('The server changed the desktop sign-in callback.')
  if (client.grant_types !== undefined && !hasExactly(client.grant_types, GRANT_TYPES))
    throw configurationError('The server changed the requested desktop grants.')
  if (client.response_types !== undefined && !hasExactly(client.response_types, ['code']))
    throw configurationError('The server changed the requested desktop response type.')
  const scopes = registeredScopes(client.scope, discovery.scopes)
  // The server may grant fewer scopes than requested, but not access to mail less, and nothing
  // that wasn't requested.
  if (!scopes.includes(MAIL_SCOPE) || !scopes.every((scope) => discovery.scopes.includes(scope)))
    throw configurationError('The registered permissions do not match the requested mail access.')
  const { issuer, metadataUrl } = discovery
  const scope = [...new Set(scopes)].join(' ')
  return { ...discovery, redirectUri, oauth: { issuer, metadataUrl, clientId: client.client_id, scope } }
}

/**
 * A missing scope means that the requested ones were granted. Text is split at white space, so ` a
 * b ` gives `a` and `b`. Other types give an empty list, which the caller rejects because the mail
 * scope isn't in it.
 */
function registeredScopes(scope: unknown, requested: string[]): string[] {
  if (scope === undefined) return requested
  return typeof scope === 'string' ? scope.trim().split(/\s+/) : []
}

async function fetchObject(
  server: ServerEntry,
  url: string,
  options: Parameters<typeof fetchBytes>[2],
  fetcher: Fetcher,
) {
  // Stays outside the `try`, so that a failed request keeps its own error and isn't reported as
  // invalid configuration.
  const bytes = await fetchBytes(server, url, options, fetcher, { limit: RESPONSE_LIMIT })
  try {
    const data: unknown = JSON.parse(Buffer.from(bytes).toString())
    if (isObject(data)) return data
  } catch {
    // The error is thrown below.
  }
  throw configurationError('The server returned invalid sign-in configuration.')
}

function includesAll(value: unknown, required: string[]): boolean {
  return isStringArray(value) && required.every((item) => value.includes(item))
}

/**
 * The order doesn't matter. The equal length rules out additional items, as long as `required` has
 * no duplicates.
 */
function hasExactly(value: unknown, required: string[]): boolean {
  return isStringArray(value) && value.length === required.length && required.every((item) => value.includes(item))
}

function isStringArray(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string')
}

function configurationError(message: string): Failure {
  return new Failure(502, 'DESKTOP_OAUTH_CONFIGURATION', message)
}
