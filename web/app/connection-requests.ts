import type { PublicSession } from '../../shared/accounts/session.ts'
import { apiGetJson, connectionApi, isSessionExpired, withConnection } from '../api/request.ts'
import { signOutPush } from './notifications/push/push-calls.ts'

/** The session of a connection, as the mail server describes it now; without an id, of the one that the server prefers. */
export function readSession(connectionId?: string, signal?: AbortSignal): Promise<PublicSession> {
  return apiGetJson<'session'>(withConnection('session?refresh=1', connectionId), { signal })
}

/** The connections that this browser has; none when nobody is signed in. */
export async function readConnections(signal?: AbortSignal): Promise<PublicSession[]> {
  try {
    return (await apiGetJson('connections', { signal })).items
  } catch (error) {
    if (isSessionExpired(error)) return []
    throw error
  }
}

/** Signs out at the server. A connection that is gone, or signed in anew, counts as signed out. */
export async function logOut(session: PublicSession): Promise<void> {
  const { connectionId, connectionVersion, csrf } = session
  await signOutPush(session)
  try {
    await connectionApi(connectionId, connectionVersion).post('logout', {}, csrf)
  } catch (error) {
    if (!isSessionExpired(error)) throw error
  }
}
