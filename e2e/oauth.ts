import type { MailServer } from '../mailserver/server.ts'
import type { OAuthSettings } from '../server/config-types.ts'
import type { Client } from './tavro.ts'

const SCOPE = 'urn:ietf:params:oauth:scope:mail offline_access'

/**
 * Registers Tavro as an OAuth client of the mail server, as an administrator would. For loopback addresses, any port is
 * allowed in the redirect.
 */
export async function registerClient(mailServer: MailServer): Promise<OAuthSettings> {
  const response = await fetch(`${mailServer.url}/auth/register`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ client_name: 'Tavro', redirect_uris: ['http://127.0.0.1/api/oauth/callback'] }),
  })
  const { client_id: clientId } = (await response.json()) as { client_id: string }
  return {
    issuer: mailServer.url,
    metadataUrl: `${mailServer.url}/.well-known/oauth-authorization-server`,
    clientId,
    scope: SCOPE,
  }
}

/** Signs in like a browser: submits the password to the mail server's page and follows the redirect back. */
export async function signInByOAuth(client: Client, login: string, password: string, remember = true): Promise<void> {
  const start = await client.post<{ url: string }>('api/oauth/start', { serverId: 'mail', remember })
  const callback = await client.request(await submitPassword(start.body.url, login, password))
  if (callback.status !== 303)
    throw new Error(`The OAuth callback returned ${callback.status} ${JSON.stringify(callback.body)}`)
}

/** Returns the address to which the mail server's page redirects the browser. */
export async function submitPassword(page: string, login: string, password: string): Promise<string> {
  const body = new URLSearchParams({ login, password })
  const { headers } = await fetch(page, { method: 'POST', redirect: 'manual', body })
  return headers.get('location')!
}
