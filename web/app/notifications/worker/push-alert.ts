/*
 * Turns a push message into a notification that the click handler can act on later. parsePush
 * reduces the message to a mailbox, an account and an unchecked connection id. Nothing more
 * happens if the user is already viewing the mailbox; otherwise the stored display preferences
 * decide whether sender and subject are requested from the server. Failures lead to a less
 * detailed notification instead of an error: an unusable message, unreadable preferences and a
 * failed request each have their own fallback.
 */
import type { PushPayload } from '../../../../shared/accounts/push.ts'
import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber } from '../../../../shared/lib/json.ts'
import { newNotificationOptions, notificationTagPrefix } from '../../../lib/notification-target.ts'
import { pageRelativeUrl } from '../../../lib/page-url.ts'
import { hasNotificationFocus } from '../focus-lock.ts'
import { type PushDisplayPrefs, pushDisplayPrefsCacheName, pushDisplayPrefsUrl } from '../push/push-display-prefs.ts'
import { isApp, worker } from './service-worker.ts'

/**
 * The notification waits for the summary, so a slow server delays it by at most this long before
 * the general text is used.
 */
const SUMMARY_TIMEOUT_MS = 8000
const CONNECTION_ID = /^[\w-]{1,128}$/
/**
 * The global flag makes `replace` change each control character, including tabs and line breaks,
 * not just the first.
 */
const CONTROL_CHARACTERS = /\p{Cc}/gu

/**
 * The connection id stays `unknown` because parsePush passes it on unchecked. showPushAlert
 * validates it before use.
 */
type PushedMail = Pick<PushPayload, 'scope' | 'accountId'> & { connectionId?: unknown }

interface Summary {
  id: string
  sender: string
  subject: string
  count: number
}

/** Whether a value is a mailbox id as computed by `pushScope`. */
export function isScope(value: unknown): value is string {
  return typeof value === 'string' && /^[a-f\d]{64}$/.test(value)
}

/**
 * Shows a notification for a push message. Browsers require one for each message, so an invalid message gets a general
 * text.
 */
export async function showPushAlert(data: { json(): unknown } | null): Promise<void> {
  const message = parsePush(data)
  // The caller's options are spread last, so they override the defaults.
  const show = (title: string, options: NotificationOptions) =>
    worker.registration.showNotification(title, { ...newNotificationOptions(), ...options })
  // The fixed tag makes repeated general notifications replace each other. There is no mailbox to
  // attach as data, so a click just opens the app.
  if (!message) return show('Tavro', { body: 'Open Tavro to check for new mail.', tag: 'tavro:push' })
  const { scope, accountId } = message
  if (await focusedHere(scope)) return
  const { previews, sound, ...connection } = await pushPrefs(scope)
  // A valid id in the message takes precedence over the stored one.
  if (isConnectionId(message.connectionId)) connection.connectionId = message.connectionId
  // Timeouts, network errors and malformed JSON all become `undefined` here, so the notification
  // is still shown.
  const summary = previews ? await pushSummary(accountId, connection).catch(() => undefined) : undefined
  // With a count of 1, the sender and subject are shown. With 3, the text is general, but the data
  // still carries the id of the newest message. Without a summary, the data has the kind 'inbox',
  // which openNotice accepts without an item to open.
  const isSingle = summary && summary.count <= 1
  await show(isSingle ? summary.sender : 'New mail in Tavro', {
    body: isSingle ? summary.subject : 'You have new mail.',
    tag: `${notificationTagPrefix(scope)}${accountId}`,
    silent: !sound,
    data: { scope, accountId, isPushed: true, ...(summary ? { id: summary.id } : { kind: 'inbox' }) },
  })
}

function parsePush(data: { json(): unknown } | null): PushedMail | undefined {
  try {
    // A push without data gives `undefined`, which the next check rejects. Invalid JSON throws and
    // ends in the catch block.
    const payload = data?.json()
    if (!isObject(payload) || payload.v !== 1 || payload.kind !== 'mail') return undefined
    const { scope, accountId, connectionId } = payload
    return isScope(scope) && isNonEmptyLine(accountId, 1024) ? { scope, accountId, connectionId } : undefined
  } catch {
    return undefined
  }
}

/** Whether the user is viewing the mailbox, and will see the new mail without a notification. */
async function focusedHere(scope: string): Promise<boolean> {
  try {
    // The `await` is needed for a rejection to be caught here rather than by the caller.
    return await hasNotificationFocus(scope)
  } catch {
    // A window's URL doesn't tell which mailbox it shows, so any focused, visible app window
    // counts.
    const windows = await worker.clients.matchAll({ type: 'window' })
    return windows.some(({ url, focused, visibilityState }) => focused && visibilityState === 'visible' && isApp(url))
  }
}

async function pushPrefs(scope: string): Promise<PushDisplayPrefs> {
  // Without readable preferences, the notification is silent and reveals no sender or subject.
  const defaults = { previews: false, sound: false, connectionId: '' }
  try {
    const cache = await caches.open(pushDisplayPrefsCacheName())
    const stored: unknown = await (await cache.match(pushDisplayPrefsUrl(scope)))?.json()
    if (!isObject(stored)) return defaults
    const { previews, sound, connectionId, connectionVersion } = stored
    return {
      previews: previews === true,
      sound: sound === true,
      connectionId: isConnectionId(connectionId) ? connectionId : '',
      connectionVersion: isConnectionId(connectionVersion) ? connectionVersion : undefined,
    }
  } catch {
    return defaults
  }
}

function isConnectionId(value: unknown): value is string {
  return typeof value === 'string' && CONNECTION_ID.test(value)
}

/** Loads the newest unread message. The request is authenticated by the connection's cookie. */
async function pushSummary(
  accountId: string,
  { connectionId, connectionVersion }: Pick<PushDisplayPrefs, 'connectionId' | 'connectionVersion'>,
): Promise<Summary | undefined> {
  const query = new URLSearchParams({ accountId })
  // The default connection is expressed by leaving the parameter out.
  if (connectionId && connectionId !== 'default') query.set('connectionId', connectionId)
  if (connectionVersion) query.set('connectionVersion', connectionVersion)
  const response = await fetch(pageRelativeUrl(`api/push/latest?${query}`), {
    credentials: 'same-origin',
    cache: 'no-store',
    redirect: 'error',
    signal: AbortSignal.timeout(SUMMARY_TIMEOUT_MS),
  })
  const body: unknown = response.ok ? await response.json() : undefined
  if (!isObject(body) || !isObject(body.item) || !isNonEmptyString(body.item.id, 1024)) return undefined
  const { id, sender, subject } = body.item
  return {
    id,
    sender: oneLine(sender, 200) || 'New mail',
    subject: oneLine(subject, 300) || '(no subject)',
    count: isWholeNumber(body.count) ? body.count : 1,
  }
}

function oneLine(value: unknown, maxLength: number): string {
  // Trimming comes before cutting, so leading spaces don't use up the length. Other types give an
  // empty string, which lets the caller's fallback text apply.
  return typeof value === 'string' ? value.replace(CONTROL_CHARACTERS, ' ').trim().slice(0, maxLength) : ''
}
