import { DESKTOP_SCOPES, isClientId, MAIL_SCOPE } from '../../server/accounts/desktop-registration.ts'
import type { ServerEntry } from '../../server/config-types.ts'
import { type Fetcher, fetchBytes, trustedUrl } from '../../server/jmap/protocol.ts'
import { Failure } from '../../server/lib/failure.ts'
import { isObject, isNonEmptyString } from '../../shared/lib/json.ts'
import { connection } from '../policy.ts'

const ANSWER_LIMIT = 65_536
const LONGEST_ENDPOINT = 4096
const GRANTS = ['authorization_code', 'refresh_token']

interface Discovery {
  server: ServerEntry
  issuer: string
  metadataUrl: string
  endpoints: { authorization: string; token: string; registration: string }
  /** The server says in each answer who it is. */
  requireIssuer: boolean
  scopes: string[]
}

export interface DesktopRegistration extends Discovery {
  redirectUri: string
  oauth: { issuer: string; metadataUrl: string; clientId: string; scope: string }
}

/** Where the browser comes back to: always the listener of this attempt. */
export function desktopCallback(origin: string): string {
  const url = URL.parse(origin)
  const isListener = url?.origin === origin && url.protocol === 'http:' && url.hostname === '127.0.0.1'
  if (!isListener || Number(url.port) < 1024) throw refused('The desktop sign-in listener is unavailable.')
  return `${origin}/desktop/oauth/callback`
}

/** How the mail server signs people in. Nobody but the server itself can say so. */
export async function discoverDesktopOAuth(address: string, fetcher: Fetcher): Promise<Discovery> {
  const server = { ...connection(address), allowLoopbackHttp: false }
  const { origin } = new URL(server.sessionUrl)
  const metadataUrl = `${origin}/.well-known/oauth-authorization-server`
  const data = await fetchObject(server, metadataUrl, {}, fetcher)
  const { issuer } = data
  if (issuer !== origin && issuer !== `${origin}/`) throw refused('The sign-in issuer does not match this mail server.')
  if (!lists(data.code_challenge_methods_supported, ['S256']))
    throw refused('This server does not advertise secure desktop sign-in.')
  if (!lists(data.scopes_supported, [MAIL_SCOPE])) throw refused('This server does not advertise OAuth access to mail.')
  if (data.response_types_supported !== undefined && !lists(data.response_types_supported, ['code']))
    throw refused('This server does not support authorization-code sign-in.')
  if (data.grant_types_supported !== undefined && !lists(data.grant_types_supported, GRANTS))
    throw refused('This server does not support renewable desktop sign-in.')
  const [authorization, token, registration] = ['authorization', 'token', 'registration'].map((name) => {
    const endpoint = data[`${name}_endpoint`]
    if (!isNonEmptyString(endpoint, LONGEST_ENDPOINT))
      throw refused('This server does not advertise a usable desktop sign-in endpoint.')
    return trustedUrl(server, endpoint)
  }) as [string, string, string]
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

/** Makes this copy of Tavro known to the mail server as a client without a secret, for one sign-in. */
export async function registerDesktopOAuth(
  address: string,
  listenerOrigin: string,
  fetcher: Fetcher,
): Promise<DesktopRegistration> {
  const redirectUri = desktopCallback(listenerOrigin)
  const found = await discoverDesktopOAuth(address, fetcher)
  const wanted = {
    client_name: 'Tavro Desktop',
    redirect_uris: [redirectUri],
    token_endpoint_auth_method: 'none',
    grant_types: GRANTS,
    response_types: ['code'],
    scope: found.scopes.join(' '),
  }
  const headers = { 'content-type': 'application/json' }
  const request = { method: 'POST' as const, headers, body: JSON.stringify(wanted) }
  const client = await fetchObject(found.server, found.endpoints.registration, request, fetcher)
  if (!isClientId(client.client_id) || client.client_secret !== undefined)
    throw refused('The server did not register a public desktop client.')
  if (![undefined, 'none'].includes(client.token_endpoint_auth_method as undefined))
    throw refused('The server requires an unsupported desktop authentication method.')
  if (!isExactly(client.redirect_uris, [redirectUri])) throw refused('The server changed the desktop sign-in callback.')
  if (client.grant_types !== undefined && !isExactly(client.grant_types, GRANTS))
    throw refused('The server changed the requested desktop grants.')
  if (client.response_types !== undefined && !isExactly(client.response_types, ['code']))
    throw refused('The server changed the requested desktop response type.')
  const scopes = registeredScopes(client.scope, found.scopes)
  if (!scopes.includes(MAIL_SCOPE) || !scopes.every((scope) => found.scopes.includes(scope)))
    throw refused('The registered permissions do not match the requested mail access.')
  const { issuer, metadataUrl } = found
  const scope = [...new Set(scopes)].join(' ')
  return { ...found, redirectUri, oauth: { issuer, metadataUrl, clientId: client.client_id, scope } }
}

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
  const bytes = await fetchBytes(server, url, options, fetcher, { limit: ANSWER_LIMIT })
  try {
    const answer: unknown = JSON.parse(Buffer.from(bytes).toString())
    if (isObject(answer)) return answer
  } catch {
    // Told below.
  }
  throw refused('The server returned invalid sign-in configuration.')
}

function lists(value: unknown, wanted: string[]): boolean {
  return isTextList(value) && wanted.every((one) => value.includes(one))
}

function isExactly(value: unknown, wanted: string[]): boolean {
  return isTextList(value) && value.length === wanted.length && wanted.every((one) => value.includes(one))
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((one) => typeof one === 'string')
}

function refused(message: string): Failure {
  return new Failure(502, 'DESKTOP_OAUTH_CONFIGURATION', message)
}
