import type { AppContext, Feature } from '../app-context.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { noPushRelay, PushRelay } from './push-relay.ts'
import { pushRelayBase } from './push-relay-base.ts'
import { pushRoutes, relayRoute } from './push-routes.ts'
import { PushStore } from './push-store.ts'

/** Notifies browsers of new mail while no page is open. */
export function push({ config, vault, fetcher, now, pushRelayUrl }: AppContext): Feature {
  const relayUrl = pushRelayBase(pushRelayUrl)
  if (relayUrl.startsWith('http:') && !config.development)
    logOncePerMinute(
      'push relay',
      `Push notifications need a pushRelayUrl with https://, since mail servers reject ${relayUrl}`,
    )
  const store = relayUrl ? vault?.store('push', (path, key) => new PushStore(path, key, now)) : undefined
  const relay = store ? new PushRelay({ store, relayUrl, subject: config.publicUrl, fetcher, now }) : noPushRelay
  return { routes: pushRoutes(relay), publicRoutes: [relayRoute(relay)] }
}
