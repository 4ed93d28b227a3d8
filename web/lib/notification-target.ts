import { isDesktopShell } from './desktop-shell.ts'
import { pageRelativeUrl } from './page-url.ts'
import { windowNotifications } from './window-notifications.ts'

/** Through what system notifications are shown: the notification worker of a browser, or the window of the desktop shell. */
export type NotificationTarget = Pick<ServiceWorkerRegistration, 'getNotifications' | 'showNotification'> &
  Partial<Pick<ServiceWorkerRegistration, 'pushManager'>>

const START_TIMEOUT_MS = 12_000

/** The picture of every notification. */
export const notificationIcon = () => pageRelativeUrl('brand/tavro-mark.svg').href

/** For what is new: a browser changes a notification that is there already without a word. */
export function newNotificationOptions(): NotificationOptions {
  // The types do not know it yet.
  const renotify = { renotify: true }
  return { icon: notificationIcon(), ...renotify }
}

export function notificationsSupported(): boolean {
  return isSecureContext && 'Notification' in window && 'serviceWorker' in navigator && 'locks' in navigator
}

/** What is there already; it never registers anything. */
export async function getNotificationTarget(): Promise<NotificationTarget | undefined> {
  if (isDesktopShell()) return windowNotifications()
  const scope = pageRelativeUrl('.').href
  const registrations = await navigator.serviceWorker.getRegistrations()
  return registrations.find((registration) => registration.scope === scope)
}

export async function ensureNotificationWorker(): Promise<NotificationTarget> {
  if (isDesktopShell()) return windowNotifications()
  const { promise: timeout, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error('Notification delivery could not start. Try again.')), START_TIMEOUT_MS)
  const ready = navigator.serviceWorker
    .register(pageRelativeUrl('notifications-sw.js'), { scope: pageRelativeUrl('.').pathname })
    .then(() => navigator.serviceWorker.ready)
  return Promise.race([ready, timeout]).finally(() => clearTimeout(timer))
}

export type NotificationKind = 'mail' | 'calendar'

/** How the tags of a mailbox's notifications begin. */
export function notificationTagPrefix(scope: string, kind?: 'calendar'): string {
  return kind ? `tavro:${scope}:${kind}:` : `tavro:${scope}:`
}

/** Takes away what a mailbox shows: everything, its reminders, or all but those. */
export async function closeScopeNotifications(scope: string, kind?: NotificationKind): Promise<void> {
  const notifications = await visibleNotifications(notificationTagPrefix(scope))
  const isReminder = ({ tag }: Notification) => tag.startsWith(notificationTagPrefix(scope, 'calendar'))
  for (const notification of notifications)
    if (!kind || isReminder(notification) === (kind === 'calendar')) notification.close()
}

/** Those whose tag begins so; none where they cannot be had. */
export async function visibleNotifications(prefix: string): Promise<Notification[]> {
  try {
    const target = await getNotificationTarget()
    const notifications = (await target?.getNotifications()) ?? []
    return notifications.filter(({ tag }) => tag.startsWith(prefix))
  } catch {
    return []
  }
}
