import { asObject, isNonEmptyString } from '../../shared/lib/json.ts'
import type { OAuthSettings, ServerEntry } from '../config-types.ts'
import { trustedUrl } from '../jmap/protocol.ts'
import { Failure } from '../lib/failure.ts'

const SCOPE = 'urn:ietf:params:oauth:scope:'
export const MAIL_SCOPE = `${SCOPE}mail`
/** All that the desktop application ever asks for. */
export const DESKTOP_SCOPES = ['offline_access', MAIL_SCOPE, `${SCOPE}contacts`, `${SCOPE}calendars`, `${SCOPE}files`]

const LONGEST_CLIENT_ID = 2048

export function isClientId(value: unknown): value is string {
  return isNonEmptyString(value) && Buffer.byteLength(value) <= LONGEST_CLIENT_ID && !/[\p{Cc} ]/u.test(value)
}

/**
 * The entry with the client that the desktop application registered for itself at that mail server. Whatever a saved
 * sign-in holds, it leads nowhere but to the server of the configuration.
 */
export function desktopOAuthServer(server: ServerEntry, oauth: unknown): ServerEntry & { oauth: OAuthSettings } {
  const { origin } = new URL(server.sessionUrl)
  const { issuer, metadataUrl, clientId, scope, clientSecret } = asObject(oauth)
  const scopes = typeof scope === 'string' ? scope.split(' ') : []
  if (
    (issuer !== origin && issuer !== `${origin}/`) ||
    metadataUrl !== `${origin}/.well-known/oauth-authorization-server` ||
    !isClientId(clientId) ||
    !scopes.includes(MAIL_SCOPE) ||
    !scopes.every((one) => DESKTOP_SCOPES.includes(one)) ||
    clientSecret !== undefined
  )
    throw new Failure(401, 'DESKTOP_OAUTH_INVALID', 'This saved sign-in needs to be connected again.')
  trustedUrl(server, issuer)
  trustedUrl(server, metadataUrl)
  return { ...server, oauth: { issuer, metadataUrl, clientId, scope: scope as string } }
}
