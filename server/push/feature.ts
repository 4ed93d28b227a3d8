import type { AppContext, Feature } from '../app-context.ts'
import { createConnection } from '../http/selected-sign-in.ts'
import { logOncePerMinute } from '../lib/log.ts'
import { noPushRelay, PushRelay } from './push-relay.ts'
import { pushRelayBase } from './push-relay-base.ts'
import { pushRoutes, relayRoute } from './push-routes.ts'
import { PushStore } from './push-store.ts'

const RENEWAL_INTERVAL_MS = 60 * 60_000

/** Notifies browsers of new mail while no page is open. */
export function push(app: AppContext): Feature {
  const { config, vault, fetcher, now, pushRelayUrl, sessions } = app
  const relayUrl = pushRelayBase(pushRelayUrl)
  if (relayUrl.startsWith('http:') && !config.development)
    logOncePerMinute(
      'push relay',
      `Push notifications need a pushRelayUrl with https://, since mail servers reject ${relayUrl}`,
    )
  const store = relayUrl ? vault?.store('push', (path, key) => new PushStore(path, key, now)) : undefined
  const relay = store ? new PushRelay({ store, relayUrl, subject: config.publicUrl, fetcher, now }) : noPushRelay
  const renew = () => {
    const clients = Array.from(sessions.values(), (session) => ({
      session,
      connection: createConnection(app, session),
    }))
    // If the disk fails, it is tried again in an hour.
    relay.renew(clients).catch(() => {})
  }
  const timer = setInterval(renew, RENEWAL_INTERVAL_MS).unref()
  return { routes: pushRoutes(relay), publicRoutes: [relayRoute(relay)], close: () => clearInterval(timer) }
}
