import { pageRelativeUrl } from '../../../lib/page-url.ts'

/**
 * How the notification worker shows what comes while Tavro is closed. It cannot read the page's own storage: each
 * mailbox that has such alerts leaves it an entry in the cache storage that both share.
 */
export interface PushDisplayPrefs {
  /** Says whom the mail is from, and what about. */
  previews: boolean
  sound: boolean
  /** "default" for the connection that has no id. */
  connectionId: string
  /** The sign-in that previews are read with: whoever signs in after it may have an account of the same id. */
  connectionVersion?: string
}

/** Another Tavro on this origin has a cache of its own. The worker's script lies beside the page. */
export function pushDisplayPrefsCacheName(): string {
  return `tavro-push-prefs-${encodeURIComponent(pageRelativeUrl('.').pathname)}`
}

export function pushDisplayPrefsUrl(scope: string): string {
  return pageRelativeUrl(`tavro-push-prefs/${scope}`).href
}

/** Leaves what a mailbox wishes, or takes it away. Without it, alerts are shown without details and without sound. */
export async function storePushDisplayPrefs(scope: string, prefs: PushDisplayPrefs | null): Promise<void> {
  const url = pushDisplayPrefsUrl(scope)
  try {
    const cache = await caches.open(pushDisplayPrefsCacheName())
    if (prefs) await cache.put(url, Response.json(prefs))
    else await cache.delete(url)
  } catch {
    // A browser that keeps nothing shows the alerts all the same.
  }
}
