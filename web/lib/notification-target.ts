import { isDesktopShell } from './desktop-shell.ts'
import { pageRelativeUrl } from './page-url.ts'
import { windowNotifications } from './window-notifications.ts'

/** Shows system notifications: in browsers the service worker, in the desktop application the window. */
export type NotificationTarget = Pick<ServiceWorkerRegistration, 'getNotifications' | 'showNotification'> &
  Partial<Pick<ServiceWorkerRegistration, 'pushManager'>>

const START_TIMEOUT_MS = 12_000

/** The icon of all notifications. */
export const notificationIcon = () => pageRelativeUrl('brand/tavro-mark.svg').href

/**
 * The options for new notifications. Without `renotify`, browsers replace a notification with the same tag silently.
 */
export function newNotificationOptions(): NotificationOptions {
  // The DOM types don't have `renotify` yet.
  const renotify = { renotify: true }
  return { icon: notificationIcon(), ...renotify }
}

export function notificationsSupported(): boolean {
  return isSecureContext && 'Notification' in window && 'serviceWorker' in navigator && 'locks' in navigator
}

/** Returns the existing service worker registration. Never registers one. */
export async function getNotificationTarget(): Promise<NotificationTarget | undefined> {
  if (isDesktopShell()) return windowNotifications()
  const scope = pageRelativeUrl('.').href
  const registrations = await navigator.serviceWorker.getRegistrations()
  return registrations.find((registration) => registration.scope === scope)
}

export async function ensureNotificationWorker(): Promise<NotificationTarget> {
  if (isDesktopShell()) return windowNotifications()
  const { promise: timeout, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(
    () => reject(new Error('Notification delivery could not start. Try again.')),
    START_TIMEOUT_MS,
  )
  const ready = navigator.serviceWorker
    .register(pageRelativeUrl('notifications-sw.js'), { scope: pageRelativeUrl('.').pathname })
    .then(() => navigator.serviceWorker.ready)
  return Promise.race([ready, timeout]).finally(() => clearTimeout(timer))
}

export type NotificationKind = 'mail' | 'calendar'

/** Returns the prefix of the tags of a mailbox's notifications. */
export function notificationTagPrefix(scope: string, kind?: 'calendar'): string {
  return kind ? `tavro:${scope}:${kind}:` : `tavro:${scope}:`
}

/** Closes the notifications of a mailbox: all of them, only the reminders, or only those about mail. */
export async function closeScopeNotifications(scope: string, kind?: NotificationKind): Promise<void> {
  const notifications = await visibleNotifications(notificationTagPrefix(scope))
  const isReminder = ({ tag }: Notification) => tag.startsWith(notificationTagPrefix(scope, 'calendar'))
  for (const notification of notifications)
    if (!kind || isReminder(notification) === (kind === 'calendar')) notification.close()
}

/** Returns the notifications whose tag has this prefix, or an empty list if they aren't available. */
export async function visibleNotifications(prefix: string): Promise<Notification[]> {
  try {
    const target = await getNotificationTarget()
    const notifications = (await target?.getNotifications()) ?? []
    return notifications.filter(({ tag }) => tag.startsWith(prefix))
  } catch {
    return []
  }
}
