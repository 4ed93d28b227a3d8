import { isDesktopShell } from './desktop-shell.ts'
import { besidePage } from './page-address.ts'
import { windowNotifications } from './window-notifications.ts'

/** Through what system notifications are shown: the notification worker of a browser, or the window of the desktop shell. */
export type NotificationTarget = Pick<ServiceWorkerRegistration, 'getNotifications' | 'showNotification'> &
  Partial<Pick<ServiceWorkerRegistration, 'pushManager'>>

const LONGEST_START = 12_000

/** The picture of every notification. */
export const notificationIcon = () => besidePage('brand/tavro-mark.svg').href

/** For what is new: a browser changes a notification that is there already without a word. */
export function announced(): NotificationOptions {
  // The types do not know it yet.
  const again = { renotify: true }
  return { icon: notificationIcon(), ...again }
}

export function notificationsSupported(): boolean {
  return isSecureContext && 'Notification' in window && 'serviceWorker' in navigator && 'locks' in navigator
}

/** What is there already; it never registers anything. */
export async function getNotificationTarget(): Promise<NotificationTarget | undefined> {
  if (isDesktopShell()) return windowNotifications()
  const scope = besidePage('.').href
  const registrations = await navigator.serviceWorker.getRegistrations()
  return registrations.find((registration) => registration.scope === scope)
}

export async function ensureNotificationWorker(): Promise<NotificationTarget> {
  if (isDesktopShell()) return windowNotifications()
  const { promise: late, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error('Notification delivery could not start. Try again.')), LONGEST_START)
  const ready = navigator.serviceWorker
    .register(besidePage('notifications-sw.js'), { scope: besidePage('.').pathname })
    .then(() => navigator.serviceWorker.ready)
  return Promise.race([ready, late]).finally(() => clearTimeout(timer))
}

export type NoticeKind = 'mail' | 'calendar'

/** How the tags of a mailbox's notifications begin. */
export function notificationTag(scope: string, kind?: 'calendar'): string {
  return kind ? `tavro:${scope}:${kind}:` : `tavro:${scope}:`
}

/** Takes away what a mailbox shows: everything, its reminders, or all but those. */
export async function closeScopeNotifications(scope: string, kind?: NoticeKind): Promise<void> {
  const shown = await shownNotifications(notificationTag(scope))
  const isReminder = ({ tag }: Notification) => tag.startsWith(notificationTag(scope, 'calendar'))
  for (const notification of shown)
    if (!kind || isReminder(notification) === (kind === 'calendar')) notification.close()
}

/** Those whose tag begins so; none where they cannot be had. */
export async function shownNotifications(prefix: string): Promise<Notification[]> {
  try {
    const target = await getNotificationTarget()
    const shown = (await target?.getNotifications()) ?? []
    return shown.filter(({ tag }) => tag.startsWith(prefix))
  } catch {
    return []
  }
}
