/*
 * Builds the push feature from the app's context. The checked relay URL and the vault decide
 * whether there is a store, and the store decides between a working relay and one that reports
 * alerts as unavailable. The same routes are returned either way, and a timer has the relay extend
 * its subscriptions until the feature is closed.
 */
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
  // Evaluated anew at each call, so the relay sees who is signed in at that moment, not at the
  // start.
  const signedIn = () =>
    Array.from(sessions.values(), (session) => ({ session, connection: createConnection(app, session) }))
  const options = { relayUrl, subject: config.publicUrl, fetcher, now, signedIn }
  const relay = store ? new PushRelay({ store, ...options }) : noPushRelay
  // If the disk fails, it is tried again in an hour.
  const timer = setInterval(() => relay.renew().catch(() => {}), RENEWAL_INTERVAL_MS).unref()
  return { routes: pushRoutes(relay), publicRoutes: [relayRoute(relay)], close: () => clearInterval(timer) }
}
