import { Failure } from '../jmap/failure.ts'
import { readBody } from './body.ts'
import { IDLE_TIMEOUT } from './reply.ts'
import type { Exchange, Guard, SignedInExchange } from './route.ts'
import { same } from './tokens.ts'

/** The request comes from this server's own page. */
export const originCheck: Guard = ({ request, app }) => {
  if (request.headers.origin !== app.config.origin)
    throw new Failure(403, 'INVALID_ORIGIN', 'Reload this page before trying again.')
}

/** The request comes from a page that knows the connection's secret. */
export function csrf(message: string): Guard<SignedInExchange> {
  return ({ request, session }) => {
    if (!same(request.headers['x-tavro-csrf'], session.csrf)) throw new Failure(403, 'INVALID_CSRF', message)
  }
}

export function body(limit?: number): Guard {
  return async (exchange) => {
    exchange.body = await readBody(exchange.request, limit)
  }
}

/** A feature whose store needs the encrypted directory. */
export function vault(code: string, message: string): Guard {
  return ({ app }) => {
    if (!app.vault) throw new Failure(503, code, message)
  }
}

export function uploadGate(code: string): Guard<SignedInExchange> {
  return ({ app, session }) => app.transfers.upload(session, code)
}

export function downloadGate(code: string, message?: string): Guard<SignedInExchange> {
  return ({ app, session }) => app.transfers.download(session, code, message)
}

export function downloadGateCheck(code: string, message?: string): Guard<SignedInExchange> {
  return ({ app, session }) => {
    app.transfers.checkDownload(session, code, message)
  }
}

/** A long transfer may pause for longer than other requests. */
export const noIdleLimit: Guard = ({ response }) => {
  response.setTimeout(0)
  return () => void response.setTimeout(IDLE_TIMEOUT)
}

/** What the route did not read of the request's body is thrown away, so that its reply arrives. */
export const drain: Guard = ({ request }) => {
  return () => void request.resume()
}

/** At most `limit` tries a minute from one address. */
export function rateLimit(exchange: Exchange, key: string, limit?: number): void {
  exchange.app.attempts.count(`${exchange.request.socket.remoteAddress}:${key}`, limit)
}
