import { randomUuid } from './random-id.ts'

/** Tells the page that one of them was clicked; the detail is what it carries. */
export const WINDOW_NOTIFICATION = 'tavro-window-notification'

const MOST = 200
const LONGEST_SHOWING = 10_000

let all: WindowNotifications | undefined

export function windowNotifications(): WindowNotifications {
  all ??= new WindowNotifications()
  return all
}

/** In the desktop shell the window shows notifications itself, with the two operations of a browser's worker. */
class WindowNotifications {
  /** By their tags, the oldest first. */
  readonly #kept = new Map<string, Notification>()

  constructor() {
    window.addEventListener('pagehide', () => {
      for (const tag of [...this.#kept.keys()]) this.#close(tag)
    })
  }

  getNotifications = async ({ tag }: GetNotificationOptions = {}): Promise<Notification[]> =>
    [...this.#kept].filter(([own]) => !tag || own === tag).map(([, notification]) => notification)

  showNotification = async (title: string, options: NotificationOptions = {}): Promise<void> => {
    if (Notification.permission !== 'granted') throw new Error('Notification permission is needed.')
    const tag = options.tag || randomUuid()
    this.#close(tag)
    const notification = new Notification(title, { ...options, tag })
    this.#kept.set(tag, notification)
    const forget = () => {
      if (this.#kept.get(tag) === notification) this.#kept.delete(tag)
    }
    notification.addEventListener('close', forget)
    notification.addEventListener('click', () => {
      notification.close()
      forget()
      window.focus()
      fetch('/desktop/show', { method: 'POST' }).catch(() => {})
      window.dispatchEvent(new CustomEvent(WINDOW_NOTIFICATION, { detail: notification.data }))
    })
    if (this.#kept.size > MOST) this.#close(this.#kept.keys().next().value!)
    if (await appears(notification)) return
    notification.close()
    forget()
    throw new Error('The system could not show a notification. Check notification settings.')
  }

  #close(tag: string): void {
    this.#kept.get(tag)?.close()
    this.#kept.delete(tag)
  }
}

function appears(notification: Notification): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const timer = setTimeout(() => resolve(false), LONGEST_SHOWING)
  notification.addEventListener('show', () => resolve(true))
  notification.addEventListener('error', () => resolve(false))
  notification.addEventListener('close', () => resolve(false))
  return promise.finally(() => clearTimeout(timer))
}
