import { isNonEmptyString, objectOf } from '../../shared/lib/json.ts'
import type { OAuthSettings, ServerEntry } from '../config-types.ts'
import { trustedUrl } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'

const SCOPE = 'urn:ietf:params:oauth:scope:'
export const MAIL_SCOPE = `${SCOPE}mail`
/** All scopes that the desktop app may request. */
export const DESKTOP_SCOPES = ['offline_access', MAIL_SCOPE, `${SCOPE}contacts`, `${SCOPE}calendars`, `${SCOPE}files`]

const MAX_CLIENT_ID_BYTES = 2048

export function isClientId(value: unknown): value is string {
  return isNonEmptyString(value) && Buffer.byteLength(value) <= MAX_CLIENT_ID_BYTES && !/[\p{Cc} ]/u.test(value)
}

/**
 * Returns the server entry with the OAuth client that the desktop app has registered at the mail server. All URLs are
 * checked, so that a modified sign-in can't send tokens to another server.
 */
export function desktopOAuthServer(server: ServerEntry, oauth: unknown): ServerEntry & { oauth: OAuthSettings } {
  const { origin } = new URL(server.sessionUrl)
  const { issuer, metadataUrl, clientId, scope, clientSecret } = objectOf(oauth)
  const scopes = typeof scope === 'string' ? scope.split(' ') : []
  if (
    (issuer !== origin && issuer !== `${origin}/`) ||
    metadataUrl !== `${origin}/.well-known/oauth-authorization-server` ||
    !isClientId(clientId) ||
    !scopes.includes(MAIL_SCOPE) ||
    !scopes.every((name) => DESKTOP_SCOPES.includes(name)) ||
    clientSecret !== undefined
  )
    throw new Failure(401, 'DESKTOP_OAUTH_INVALID', 'This saved sign-in needs to be connected again.')
  trustedUrl(server, issuer)
  trustedUrl(server, metadataUrl)
  return { ...server, oauth: { issuer, metadataUrl, clientId, scope: scope as string } }
}
