/*
 * Offers a public route that looks up the mail servers for an email address and fits the result to
 * what this server allows. The guards run first, then the request is counted, the address checked
 * and the search started within two limits, one per client and one for all clients. The total is
 * held in `running`, which belongs to one call of `providerDiscoveryRoutes`.
 */
import type { FoundProvider } from '../../shared/accounts/session.ts'
import { discoverProvider } from '../bridge/discovery/discover-provider.ts'
import { CustomError } from '../bridge/providers/other-provider.ts'
import { UNSUPPORTED } from '../bridge/providers/presets.ts'
import type { AppConfig } from '../config.ts'
import { limitsPerAddress } from '../http/client-address.ts'
import { body, originCheck } from '../http/guards.ts'
import { type Exchange, type PublicRoute, publicPost } from '../http/route.ts'
import { runLimited } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'
import { customFailure } from './other-provider.ts'
import { providerGate } from './sign-in-routes.ts'

const MAX_CONCURRENT = 100
/** Some domains respond very late, so one client must not use up the total limit. */
const MAX_CONCURRENT_PER_CLIENT = 2
const MAX_PER_MINUTE = 10
const MAX_ADDRESS_LENGTH = 320
const BODY_LIMIT = 2048

/** Finds the mail servers for an email address, for users who don't know their names. */
export function providerDiscoveryRoutes(): PublicRoute[] {
  let running = 0
  const find = async ({ app, request, body }: Exchange): Promise<FoundProvider> => {
    const limits = limitsPerAddress(request, app.config.proxies, 'provider searches', MAX_PER_MINUTE)
    // Counting comes before the address is checked, so malformed requests use up the allowance as
    // well.
    app.attempts.count(limits)
    const { email } = body
    if (typeof email !== 'string' || email.length > MAX_ADDRESS_LENGTH) throw customFailure(new CustomError('INVALID'))
    return runLimited(Object.keys(limits).join(), MAX_CONCURRENT_PER_CLIENT, async () => {
      // Nothing is awaited between this check and the increment, so two requests can't both take
      // the last place. The `await` inside `try` keeps the place taken until the search ends, even
      // if it fails.
      if (running >= MAX_CONCURRENT) throw new Failure(503, 'CAPACITY', 'Try again in a moment.')
      running++
      try {
        return forThisServer(app.config, await discoverProvider(email, app.providerDiscovery))
      } finally {
        running--
      }
    })
  }
  return [publicPost('api/provider-discover', [originCheck, checkEnabled, providerGate, body(BODY_LIMIT)], find)]
}

function checkEnabled({ app }: Exchange): void {
  if (!app.config.providerPolicy.other.enabled) throw customFailure(new CustomError('DISABLED'))
}

/** Adapts a result to the providers that this server offers. */
function forThisServer({ servers, providerPolicy }: AppConfig, result: FoundProvider): FoundProvider {
  if (result.source === 'preset') {
    // A known provider without an IMAP entry here is still returned, but with `serverId` null.
    const isOffered = servers.some(({ id, kind }) => kind === 'imap' && id === result.presetId)
    return { ...result, serverId: isOffered ? result.presetId : null }
  }
  if (result.source !== 'unsupported' || !providerPolicy.other.personal?.localBridge) return result
  const { provider, label } = result
  // Only providers marked `desktopOnly` change from unsupported to `bridge`, and only where the
  // policy permits a local bridge.
  const hasBridge = UNSUPPORTED.some(({ id, desktopOnly }) => id === provider && desktopOnly)
  return hasBridge ? { source: 'bridge', provider, label } : result
}
