/*
 * Shows notifications with the `Notification` constructor and keeps the open ones in a map by tag,
 * in one instance that the whole window shares. A new notification replaces the one with the same
 * tag, may push out the oldest, and then waits for the system to confirm it. A click closes it and
 * passes its data on as a window event.
 */
import { randomUuid } from './random-id.ts'

/** The event for a clicked notification. Its detail is the notification's data. */
export const WINDOW_NOTIFICATION = 'tavro-window-notification'

const MAX_NOTIFICATIONS = 200
const SHOW_TIMEOUT_MS = 10_000

let instance: WindowNotifications | undefined

export function windowNotifications(): WindowNotifications {
  instance ??= new WindowNotifications()
  return instance
}

/**
 * In the desktop application the window shows notifications itself. This class has the same two methods as a service
 * worker registration.
 */
class WindowNotifications {
  /** By tag, oldest first. */
  readonly #notifications = new Map<string, Notification>()

  constructor() {
    window.addEventListener('pagehide', () => {
      for (const tag of [...this.#notifications.keys()]) this.#close(tag)
    })
  }

  getNotifications = async ({ tag }: GetNotificationOptions = {}): Promise<Notification[]> =>
    [...this.#notifications].filter(([key]) => !tag || key === tag).map(([, notification]) => notification)

  showNotification = async (title: string, options: NotificationOptions = {}): Promise<void> => {
    if (Notification.permission !== 'granted') throw new Error('Notification permission is needed.')
    // An empty tag gets a random one too, so untagged notifications don't replace each other.
    const tag = options.tag || randomUuid()
    this.#close(tag)
    const notification = new Notification(title, { ...options, tag })
    this.#notifications.set(tag, notification)
    const remove = () => {
      // The close event can arrive when a newer notification already has this tag, and that one
      // must stay in the map.
      if (this.#notifications.get(tag) === notification) this.#notifications.delete(tag)
    }
    notification.addEventListener('close', remove)
    notification.addEventListener('click', () => {
      notification.close()
      remove()
      window.focus()
      fetch('/desktop/show', { method: 'POST' }).catch(() => {})
      window.dispatchEvent(new CustomEvent(WINDOW_NOTIFICATION, { detail: notification.data }))
    })
    // A `Map` keeps the order of insertion, and a reused tag was deleted above, so the first key
    // is the oldest. The 201st notification closes the first.
    if (this.#notifications.size > MAX_NOTIFICATIONS) this.#close(this.#notifications.keys().next().value!)
    if (await waitUntilShown(notification)) return
    notification.close()
    remove()
    throw new Error('The system could not show a notification. Check notification settings.')
  }

  #close(tag: string): void {
    this.#notifications.get(tag)?.close()
    this.#notifications.delete(tag)
  }
}

/**
 * The first event decides, as later calls of `resolve` have no effect. Without an event, the
 * answer is false after 10 seconds.
 */
function waitUntilShown(notification: Notification): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const timer = setTimeout(() => resolve(false), SHOW_TIMEOUT_MS)
  notification.addEventListener('show', () => resolve(true))
  notification.addEventListener('error', () => resolve(false))
  notification.addEventListener('close', () => resolve(false))
  return promise.finally(() => clearTimeout(timer))
}
