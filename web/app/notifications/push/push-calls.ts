import type { BrowserSubscription, PushStatus } from '../../../../shared/accounts/push.ts'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { connectionApi, withParameters } from '../../../api/request.ts'
import { isDesktopShell } from '../../../lib/desktop-shell.ts'
import {
  ensureNotificationWorker,
  getNotificationTarget,
  notificationsSupported,
} from '../../../lib/notification-target.ts'
import { pushScope } from '../preferences.ts'
import { storePushDisplayPrefs } from './push-display-prefs.ts'

const SUBSCRIBE_TIMEOUT = 30_000
const SIGN_OUT_PATIENCE = 4000

/** Whether this browser can be told of new mail while Tavro is closed. The desktop shell stays open for that. */
export function pushSupported(): boolean {
  return !isDesktopShell() && notificationsSupported() && 'PushManager' in window
}

/** What this browser is subscribed with, for all of its mailboxes together. */
export async function currentPushSubscription(): Promise<PushSubscription | null> {
  if (!pushSupported()) return null
  try {
    const target = await getNotificationTarget()
    return (await target?.pushManager?.getSubscription()) ?? null
  } catch {
    return null
  }
}

export function fetchPushStatus(connection: PublicSession, endpoint: string): Promise<PushStatus> {
  return apiOf(connection).api(withParameters('push', { endpoint }))
}

/** Has the server tell this browser of new mail in the accounts. */
export async function enablePush(
  connection: PublicSession,
  accounts: string[],
  publicKey: string,
): Promise<PushStatus> {
  const { pushManager } = await ensureNotificationWorker()
  if (!pushManager) throw new Error('This app window cannot receive alerts while closed.')
  const { endpoint, keys } = (await subscribed(pushManager, publicKey)).toJSON() as BrowserSubscription
  const body = { endpoint, keys, accounts }
  return apiOf(connection).post('push', body, connection.csrf, undefined, SUBSCRIBE_TIMEOUT)
}

/** Ends that for one mailbox. The browser stays subscribed: other mailboxes may use the same subscription. */
export async function disablePush(connection: PublicSession): Promise<PushStatus> {
  const current = await currentPushSubscription()
  if (!current) return { available: true, enabled: false }
  return apiOf(connection).post('push', { enabled: false, endpoint: current.endpoint }, connection.csrf)
}

/** Ends the alerts of a mailbox that is signed out, which nothing may hold up. */
export async function signOutPush(connection: PublicSession): Promise<void> {
  if (!pushSupported()) return
  const patience = new Promise<void>((over) => setTimeout(over, SIGN_OUT_PATIENCE))
  await Promise.race([forgetPush(connection).catch(() => {}), patience])
}

async function forgetPush(connection: PublicSession): Promise<void> {
  const { serverId, username } = connection
  if (serverId && username) await storePushDisplayPrefs(await pushScope(serverId, username), null)
  await disablePush(connection)
}

/** Whether a subscription was made with the server's key of today; it brings nothing otherwise. */
function sameServerKey({ options }: PushSubscription, publicKey: string): boolean {
  if (!options.applicationServerKey) return false
  const known = new Uint8Array(options.applicationServerKey)
  const wanted = base64UrlToBytes(publicKey)
  return known.length === wanted.length && known.every((byte, index) => byte === wanted[index])
}

function base64UrlToBytes(text: string): Uint8Array<ArrayBuffer> {
  const base64 = text.replaceAll('-', '+').replaceAll('_', '/')
  const padded = base64.padEnd(Math.ceil(base64.length / 4) * 4, '=')
  return Uint8Array.from(atob(padded), (character) => character.charCodeAt(0))
}

/** One subscription serves all mailboxes and tabs: whoever comes second takes what the first has made. */
async function subscribed(manager: PushManager, publicKey: string): Promise<PushSubscription> {
  return navigator.locks.request('tavro-push-subscription', async () => {
    const current = await manager.getSubscription()
    if (current && sameServerKey(current, publicKey)) return current
    await current?.unsubscribe().catch(() => {})
    return manager.subscribe({ userVisibleOnly: true, applicationServerKey: base64UrlToBytes(publicKey) })
  })
}

function apiOf({ connectionId, connectionVersion }: PublicSession) {
  return connectionApi(connectionId, connectionVersion)
}
