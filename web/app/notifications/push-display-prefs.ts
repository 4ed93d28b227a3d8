import { besidePage } from '../../lib/page-address.ts'

/**
 * How the service worker shows what comes while Tavro is closed. It cannot read the page's own storage: each mailbox
 * that has such alerts leaves it an entry in the cache storage that both share.
 */
export interface PushDisplayPrefs {
  /** Says whom the mail is from, and what about. */
  previews: boolean
  sound: boolean
  /** "default" for the connection that has no id. */
  connectionId: string
}

/** The cache below a directory of this origin: others may have a Tavro of their own. */
export function pushDisplayPrefsCacheName(directory: string): string {
  return `tavro-push-prefs-${encodeURIComponent(new URL(directory).pathname)}`
}

export function pushDisplayPrefsUrl(directory: string, scope: string): string {
  return new URL(`tavro-push-prefs/${scope}`, directory).href
}

/** Leaves what a mailbox wishes, or takes it away. Without it, alerts are shown without details and without sound. */
export async function storePushDisplayPrefs(scope: string, prefs: PushDisplayPrefs | null): Promise<void> {
  const directory = besidePage('.').href
  const url = pushDisplayPrefsUrl(directory, scope)
  try {
    const cache = await caches.open(pushDisplayPrefsCacheName(directory))
    if (prefs) await cache.put(url, Response.json(prefs))
    else await cache.delete(url)
  } catch {
    // A browser that keeps nothing shows the alerts all the same.
  }
}
