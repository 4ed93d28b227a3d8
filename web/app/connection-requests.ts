import type { PublicSession } from '../../shared/accounts/session.ts'
import { apiGetJson, connectionApi, isSessionExpired, withConnection } from '../api/request.ts'
import { keepSettings } from './keep-settings.ts'
import { signOutPush } from './notifications/push/push-calls.ts'

/** Loads the current session of a connection from the mail server. Without an id, the server chooses the connection. */
export async function readSession(connectionId?: string, signal?: AbortSignal): Promise<PublicSession> {
  const session = await apiGetJson<'session'>(withConnection('session?refresh=1', connectionId), { signal })
  await keepSettings([session])
  return session
}

/** Loads the connections of this browser. Returns an empty list if no user is signed in. */
export async function readConnections(signal?: AbortSignal): Promise<PublicSession[]> {
  try {
    const { items } = await apiGetJson('connections', { signal })
    await keepSettings(items)
    return items
  } catch (error) {
    if (isSessionExpired(error)) return []
    throw error
  }
}

/** Signs out of the server. Also succeeds if the connection has expired or was replaced by a new sign-in. */
export async function logOut(session: PublicSession): Promise<void> {
  const { connectionId, connectionVersion, csrf } = session
  await signOutPush(session)
  try {
    await connectionApi(connectionId, connectionVersion).post('logout', {}, csrf)
  } catch (error) {
    if (!isSessionExpired(error)) throw error
  }
}
