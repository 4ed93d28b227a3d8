/*
 * Lets a signed-in page see and switch its push alerts, and takes in what mail servers send. The
 * GET and POST routes hand their work to the relay given by the caller, but treat a bridged
 * session apart: GET answers that push is unavailable, POST throws. The public route has no
 * guards, so judging the token and choosing the status are left to the relay.
 */
import { isBridged } from '../bridge/providers/bridged-server.ts'
import { readBody } from '../http/body.ts'
import { body, csrf, originCheck } from '../http/guards.ts'
import { type Guard, get, type PublicRoute, post, type Route, type SignedInExchange } from '../http/route.ts'
import type { Failure } from '../lib/failure.ts'
import { unsupportedServer } from './mail-server-subscriptions.ts'
import type { PushRelay } from './push-relay.ts'

type Relay = Pick<PushRelay, keyof PushRelay>

const BODY_LIMIT = 8192
const RELAY = 'api/push/relay/'

const notBridged: Guard<SignedInExchange> = ({ session }) => {
  if (isBridged(session.server)) throw unsupportedServer()
}

export function pushRoutes(relay: Relay): Route[] {
  return [
    get('api/push', [], (client) =>
      isBridged(client.session.server)
        ? { available: false, enabled: false }
        : relay.status(client, client.query.get('endpoint') ?? ''),
    ),
    post(
      'api/push',
      [originCheck, csrf('Reload before changing closed-app alerts.'), body(BODY_LIMIT), notBridged],
      (client) => {
        const { enabled, endpoint } = client.body
        // A literal false unsubscribes. Everything else subscribes, even a body without `enabled`.
        if (enabled !== false) return relay.subscribe(client, client.body)
        return relay.unsubscribe(client, typeof endpoint === 'string' ? endpoint : '')
      },
    ),
  ]
}

/**
 * The route for notifications from mail servers. They aren't signed in, but identify themselves with the token in the
 * URL.
 */
export function relayRoute(relay: Relay): PublicRoute {
  return {
    method: 'POST',
    path: `${RELAY}*`,
    guards: [],
    async handler({ request, response, path }) {
      // Too large a body ends the request here. After other read failures the relay is still
      // called, with null as the content.
      const content = await readBody(request, BODY_LIMIT).catch((error: Failure) => {
        if (error.code === 'BODY_TOO_LARGE') throw error
        return null
      })
      const status = await relay.receive(path.slice(RELAY.length), content)
      response.writeHead(status, { 'content-length': 0 }).end()
    },
  }
}
