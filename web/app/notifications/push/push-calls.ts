import type { BrowserSubscription, PushStatus } from '../../../../shared/accounts/push.ts'
import type { PublicSession } from '../../../../shared/accounts/session.ts'
import { connectionApi, withParameters } from '../../../api/request.ts'
import { decodeBase64 } from '../../../lib/decode-base64.ts'
import { isDesktopShell } from '../../../lib/desktop-shell.ts'
import {
  ensureNotificationWorker,
  getNotificationTarget,
  notificationsSupported,
} from '../../../lib/notification-target.ts'
import { pushScope } from '../preferences.ts'
import { storePushDisplayPrefs } from './push-display-prefs.ts'

const SUBSCRIBE_TIMEOUT_MS = 30_000
const SIGN_OUT_TIMEOUT_MS = 4000

/**
 * Whether this browser supports alerts while Tavro is closed. The desktop app doesn't need them, because it keeps
 * running.
 */
export function pushSupported(): boolean {
  return !isDesktopShell() && notificationsSupported() && 'PushManager' in window
}

/** Returns the browser's push subscription, which all mailboxes share. */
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
  return apiFor(connection).api(withParameters('push', { endpoint }))
}

/** Turns on push messages for new mail in the given accounts. */
export async function enablePush(
  connection: PublicSession,
  accounts: string[],
  publicKey: string,
): Promise<PushStatus> {
  const { pushManager } = await ensureNotificationWorker()
  if (!pushManager) throw new Error('This app window cannot receive alerts while closed.')
  const { endpoint, keys } = (await subscribe(pushManager, publicKey)).toJSON() as BrowserSubscription
  const body = { endpoint, keys, accounts }
  return apiFor(connection).post('push', body, connection.csrf, undefined, SUBSCRIBE_TIMEOUT_MS)
}

/**
 * Turns off push messages for one mailbox. The browser stays subscribed, because other mailboxes may use the same
 * subscription.
 */
export async function disablePush(connection: PublicSession): Promise<PushStatus> {
  const current = await currentPushSubscription()
  if (!current) return { available: true, enabled: false }
  return apiFor(connection).post('push', { enabled: false, endpoint: current.endpoint }, connection.csrf)
}

/** Turns off push messages when signing out. A slow server must not delay the sign-out. */
export async function signOutPush(connection: PublicSession): Promise<void> {
  if (!pushSupported()) return
  const timeout = new Promise<void>((resolve) => setTimeout(resolve, SIGN_OUT_TIMEOUT_MS))
  await Promise.race([removePush(connection).catch(() => {}), timeout])
}

async function removePush(connection: PublicSession): Promise<void> {
  const { serverId, username } = connection
  if (serverId && username) await storePushDisplayPrefs(await pushScope(serverId, username), null)
  await disablePush(connection)
}

/** Whether a subscription was created with the server's current key. Otherwise it doesn't receive anything. */
function sameServerKey({ options }: PushSubscription, publicKey: string): boolean {
  if (!options.applicationServerKey) return false
  const currentKey = new Uint8Array(options.applicationServerKey)
  const expectedKey = base64UrlToBytes(publicKey)
  return currentKey.length === expectedKey.length && currentKey.every((byte, index) => byte === expectedKey[index])
}

function base64UrlToBytes(text: string): Uint8Array<ArrayBuffer> {
  const base64 = text.replaceAll('-', '+').replaceAll('_', '/')
  const padded = base64.padEnd(Math.ceil(base64.length / 4) * 4, '=')
  return decodeBase64(padded)
}

/**
 * Returns the existing subscription or creates one. The lock prevents several tabs from creating one at the same time.
 */
async function subscribe(manager: PushManager, publicKey: string): Promise<PushSubscription> {
  return navigator.locks.request('tavro-push-subscription', async () => {
    const current = await manager.getSubscription()
    if (current && sameServerKey(current, publicKey)) return current
    await current?.unsubscribe().catch(() => {})
    return manager.subscribe({ userVisibleOnly: true, applicationServerKey: base64UrlToBytes(publicKey) })
  })
}

function apiFor({ connectionId, connectionVersion }: PublicSession) {
  return connectionApi(connectionId, connectionVersion)
}
