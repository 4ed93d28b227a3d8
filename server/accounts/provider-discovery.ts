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

const MOST_AT_ONCE = 100
/** Domains may take long to say nothing: whoever asks for many of those leaves places for others. */
const MOST_OF_SENDER = 2
const MOST_A_MINUTE = 10
const LONGEST_ADDRESS = 320
const BODY_LIMIT = 2048

/** Finds the mail servers that belong to an address, for who does not know them. */
export function providerDiscoveryRoutes(): PublicRoute[] {
  let running = 0
  const find = async ({ app, request, body }: Exchange): Promise<FoundProvider> => {
    const limits = limitsPerAddress(request, app.config.proxies, 'provider searches', MOST_A_MINUTE)
    app.attempts.count(limits)
    const { email } = body
    if (typeof email !== 'string' || email.length > LONGEST_ADDRESS) throw customFailure(new CustomError('INVALID'))
    return runLimited(Object.keys(limits).join(), MOST_OF_SENDER, async () => {
      if (running >= MOST_AT_ONCE) throw new Failure(503, 'CAPACITY', 'Try again in a moment.')
      running++
      try {
        return offered(app.config, await discoverProvider(email, app.providerDiscovery))
      } finally {
        running--
      }
    })
  }
  return [publicPost('api/provider-discover', [originCheck, isEnabled, providerGate, body(BODY_LIMIT)], find)]
}

function isEnabled({ app }: Exchange): void {
  if (!app.config.providerPolicy.other.enabled) throw customFailure(new CustomError('DISABLED'))
}

/** What was found, with what this server makes of it. */
function offered({ servers, providerPolicy }: AppConfig, found: FoundProvider): FoundProvider {
  if (found.source === 'preset') {
    const isOffered = servers.some(({ id, kind }) => kind === 'imap' && id === found.presetId)
    return { ...found, serverId: isOffered ? found.presetId : null }
  }
  if (found.source !== 'unsupported' || !providerPolicy.other.personal?.localBridge) return found
  const { provider, label } = found
  const hasBridge = UNSUPPORTED.some(({ id, desktopOnly }) => id === provider && desktopOnly)
  return hasBridge ? { source: 'bridge', provider, label } : found
}
