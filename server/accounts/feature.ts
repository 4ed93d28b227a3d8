/*
 * Joins the sign-in, provider search, OAuth and session routes into one feature and releases
 * bridge entries that are no longer in use, for which the sign-in routes and `prune` share the ids
 * in `registering`.
 */
import type { AppContext, Feature } from '../app-context.ts'
import { DesktopSignIns } from './desktop-sign-in.ts'
import { IdsInUse } from './ids-in-use.ts'
import { providerDiscoveryRoutes } from './provider-discovery.ts'
import { sessionRoutes } from './session-routes.ts'
import { signInRoutes } from './sign-in-routes.ts'
import { PendingSignIns, webOAuthRoutes } from './web-oauth.ts'

/** Signing in and out. */
export function accounts({ config, now, sessions, bridge, desktopOAuth }: AppContext): Feature {
  const desktop = desktopOAuth && new DesktopSignIns(desktopOAuth)
  const oauthRoutes = desktop?.routes() ?? webOAuthRoutes(new PendingSignIns(now))
  const registering = new IdsInUse()
  return {
    publicRoutes: [...signInRoutes(registering), ...providerDiscoveryRoutes(), ...oauthRoutes],
    routes: sessionRoutes,
    prune() {
      sessions.prune()
      const configured = config.servers.filter(({ kind }) => kind === 'imap').length
      if (bridge.registered() <= configured) return
      // Ids in `registering` count as used too, because work that is still running may not have
      // produced a session yet.
      const used = new Set(Array.from(sessions.values(), ({ server }) => server.id))
      bridge.retain((id) => used.has(id) || registering.has(id))
    },
    close() {
      desktop?.close()
      sessions.close()
    },
  }
}
