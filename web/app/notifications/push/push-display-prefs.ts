import { pageRelativeUrl } from '../../../lib/page-url.ts'

/**
 * How the notification worker displays alerts while Tavro is closed. The worker can't access the page's local storage,
 * so each mailbox with such alerts has an entry in the Cache API, which both can access.
 */
export interface PushDisplayPrefs {
  /** Whether to show the sender and subject. */
  previews: boolean
  sound: boolean
  /** "default" for the connection without an id. */
  connectionId: string
  /**
   * Identifies the sign-in that may load previews. After a later sign-in, the same account id can belong to another
   * user.
   */
  connectionVersion?: string
}

/**
 * Includes the path, because another Tavro installation on the same origin needs its own cache. The worker's script is
 * in the same folder as the page.
 */
export function pushDisplayPrefsCacheName(): string {
  return `tavro-push-prefs-${encodeURIComponent(pageRelativeUrl('.').pathname)}`
}

export function pushDisplayPrefsUrl(scope: string): string {
  return pageRelativeUrl(`tavro-push-prefs/${scope}`).href
}

/** Stores or removes a mailbox's settings. Without them, alerts are shown without details and sound. */
export async function storePushDisplayPrefs(scope: string, prefs: PushDisplayPrefs | null): Promise<void> {
  const url = pushDisplayPrefsUrl(scope)
  try {
    const cache = await caches.open(pushDisplayPrefsCacheName())
    if (prefs) await cache.put(url, Response.json(prefs))
    else await cache.delete(url)
  } catch {
    // Alerts also work if the browser can't store the settings.
  }
}
