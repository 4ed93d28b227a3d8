/*
 * Handles OAuth with the authorization server of a configured mail server, from checking its
 * metadata to building a credential. `metadata` yields the token endpoint that `exchangeToken`
 * takes, and `oauthTokens` checks the unparsed response of that request. Nothing is stored between
 * these calls, so the caller keeps the credential and passes in the old refresh token when it
 * renews one.
 */
import { isNonEmptyString, objectOf } from '../../shared/lib/json.ts'
import type { OAuthSettings, ServerEntry } from '../config-types.ts'
import { basicAuthorization, type Fetcher, fetchJson, trustedUrl } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'
import type { OAuthCredential } from '../session-types.ts'
import { logWrongUrl } from './discover-session.ts'

const DEFAULT_LIFETIME_MS = 300_000

export interface OAuthEndpoints {
  authorization: string
  token: string
  /** Whether the server identifies itself in each response (RFC 9207), which prevents mix-up attacks. */
  sendsIssuer: boolean
}

export function oauthSettings(server: ServerEntry): OAuthSettings {
  if (!server.oauth) throw new Failure(400, 'OAUTH_DISABLED', 'This server has not configured OAuth.')
  return server.oauth
}

/**
 * Reads the metadata of the authorization server (RFC 8414). Throws a failure if it doesn't match the configuration.
 */
export async function metadata(server: ServerEntry, fetcher: Fetcher): Promise<OAuthEndpoints> {
  const { issuer, metadataUrl, scope } = oauthSettings(server)
  const response = await fetchJson(server, metadataUrl, {}, fetcher).catch((error: unknown) => {
    logWrongUrl(server, 'metadataUrl', metadataUrl, error)
    throw error
  })
  const data = objectOf(response)
  const methods = data.code_challenge_methods_supported
  if (data.issuer !== issuer || !Array.isArray(methods) || !methods.includes('S256')) {
    const failure = new Failure(502, 'OAUTH_METADATA', 'OAuth issuer or PKCE configuration does not match this client.')
    if (data.issuer !== issuer)
      failure.logMessage = `Server "${server.id}" has the OAuth issuer ${JSON.stringify(data.issuer)}, but the settings have "${issuer}".`
    throw failure
  }
  // A server that lists no scopes passes. Otherwise each configured name must be listed: "mail
  // contacts" fails against ["mail"], and so does a blank setting, since splitting it leaves one
  // empty name.
  const scopes = data.scopes_supported
  if (
    Array.isArray(scopes) &&
    !scope
      .trim()
      .split(/\s+/)
      .every((name) => scopes.includes(name))
  )
    throw new Failure(
      502,
      'OAUTH_SCOPE',
      'The configured OAuth scopes are not advertised by this server. Ask the operator to check its discovery settings.',
    )
  return {
    authorization: trustedUrl(server, String(data.authorization_endpoint)),
    token: trustedUrl(server, String(data.token_endpoint)),
    sendsIssuer: data.authorization_response_iss_parameter_supported === true,
  }
}

/** Sends a token request, for a new sign-in or with a refresh token. */
export async function exchangeToken(
  server: ServerEntry,
  endpoint: string,
  values: Record<string, string>,
  fetcher: Fetcher,
): Promise<unknown> {
  const { clientId, clientSecret } = oauthSettings(server)
  const headers: Record<string, string> = { 'content-type': 'application/x-www-form-urlencoded' }
  // Both parts are form-encoded before they are joined, as RFC 6749 requires. A colon in the
  // client id becomes %3A and so can't be mistaken for the separator.
  if (clientSecret) headers.authorization = basicAuthorization(formEncoded(clientId), formEncoded(clientSecret))
  const body = new URLSearchParams({ ...values, client_id: clientId }).toString()
  try {
    return await fetchJson(server, endpoint, { method: 'POST', headers, body }, fetcher)
  } catch (error) {
    // Token endpoints answer an expired or used code or refresh token with status 400, so the user
    // has to sign in again. Other errors, such as an outage, pass through unchanged and don't look
    // like a rejected sign-in.
    if (error instanceof Failure && (error.code === 'AUTH_REQUIRED' || error.upstreamStatus === 400))
      throw new Failure(401, 'OAUTH_EXPIRED', 'The server rejected this sign-in. Connect again.')
    throw error
  }
}

/** Reads the tokens from a token response. If it has no new refresh token, the previous one is kept. */
export function oauthTokens(response: unknown, now: number, previous?: string): OAuthCredential {
  const { access_token: access, token_type: type, expires_in: life, refresh_token: refresh } = objectOf(response)
  if (!isNonEmptyString(access) || /[\r\n]/.test(access) || String(type).toLowerCase() !== 'bearer')
    throw new Failure(401, 'OAUTH_TOKEN', 'The server did not return a usable access token.')
  // The lifetime may be a number or a numeric string: 3600 gives `now` + 3,600,000 ms. A missing
  // value becomes NaN and, like zero or a negative number, leads to the default of five minutes.
  const seconds = Number(life)
  return {
    kind: 'oauth',
    access,
    refresh: isNonEmptyString(refresh) ? refresh : previous,
    expires: now + (Number.isFinite(seconds) && seconds > 0 ? seconds * 1000 : DEFAULT_LIFETIME_MS),
  }
}

/**
 * Form encoding differs from `encodeURIComponent`, for example in writing a space as "+" and not
 * as "%20".
 */
function formEncoded(value: string): string {
  return new URLSearchParams({ '': value }).toString().slice(1)
}
