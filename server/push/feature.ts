import type { AppContext, Feature } from '../app-context.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { noPushRelay, PushRelay } from './push-relay.ts'
import { pushRoutes, relayRoute } from './push-routes.ts'
import { PushStore } from './push-store.ts'
import { pushRelayBase } from './relay-address.ts'

/** Tells browsers of new mail while no page is open. */
export function push({ config, vault, fetcher, now, pushRelayUrl }: AppContext): Feature {
  const relayUrl = pushRelayBase(pushRelayUrl)
  if (relayUrl.startsWith('http:') && !config.development)
    logOncePerMinute(
      'push relay',
      `Mail servers tell only addresses with https:// of new mail: pushRelayUrl is ${relayUrl}`,
    )
  const store = relayUrl ? vault?.store('push', (path, key) => new PushStore(path, key, now)) : undefined
  const relay = store ? new PushRelay({ store, relayUrl, subject: config.publicUrl, fetcher, now }) : noPushRelay
  return { routes: pushRoutes(relay), publicRoutes: [relayRoute(relay)] }
}
