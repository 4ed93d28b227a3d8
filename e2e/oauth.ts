import type { MailServer } from '../mailserver/server.ts'
import type { OAuthSettings } from '../server/config-types.ts'
import type { Client } from './tavro.ts'

const SCOPE = 'urn:ietf:params:oauth:scope:mail offline_access'

/** Registers Tavro at the mail server, as its operator would; on this machine any port may come back. */
export async function registerClient(mailServer: MailServer): Promise<OAuthSettings> {
  const answer = await fetch(`${mailServer.url}/auth/register`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ client_name: 'Tavro', redirect_uris: ['http://127.0.0.1/api/oauth/callback'] }),
  })
  const { client_id: clientId } = (await answer.json()) as { client_id: string }
  return {
    issuer: mailServer.url,
    metadataUrl: `${mailServer.url}/.well-known/oauth-authorization-server`,
    clientId,
    scope: SCOPE,
  }
}

/** Goes the way of a browser: to the mail server's page, with the password, and back. */
export async function signInByOAuth(client: Client, login: string, password: string, remember = true): Promise<void> {
  const start = await client.post<{ url: string }>('api/oauth/start', { serverId: 'mail', remember })
  const page = await fetch(start.body.url, {
    method: 'POST',
    redirect: 'manual',
    body: new URLSearchParams({ login, password }),
  })
  const back = await client.request(page.headers.get('location')!)
  if (back.status !== 303) throw new Error(`The way back answered ${back.status} ${JSON.stringify(back.body)}`)
}
