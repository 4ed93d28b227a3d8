import { Failure } from '../jmap/failure.ts'
import { readBody, SMALL_BODY } from './body.ts'
import { clientAddress } from './client-address.ts'
import { IDLE_TIMEOUT } from './reply.ts'
import type { Exchange, Guard, SignedInExchange } from './route.ts'
import { same } from './tokens.ts'

/** The request comes from this server's own page. */
export const originCheck: Guard = ({ request, app }) => {
  const { origin } = request.headers
  if (origin === app.config.origin) return
  const failure = new Failure(403, 'INVALID_ORIGIN', 'Reload this page before trying again.')
  failure.report = `A page at ${URL.parse(origin ?? '')?.origin ?? 'an unknown address'} was refused, as publicUrl is ${app.config.publicUrl}. It must be the address that people open.`
  throw failure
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

/** A body that can be as large as a file: one that is takes the place of one. */
export function largeBody(limit: number): Guard<SignedInExchange>[] {
  const place: Guard<SignedInExchange> = ({ request, app, session }) => {
    const { 'content-length': length = limit } = request.headers
    return Number(length) > SMALL_BODY ? app.transfers.begin('upload', session, 'UPLOAD_BUSY') : undefined
  }
  return [place, body(limit)]
}

/** A feature whose store needs the encrypted directory. */
export function vault(code: string, message: string): Guard {
  return ({ app }) => {
    if (!app.vault) throw new Failure(503, code, message)
  }
}

export function uploadGate(code: string): Guard<SignedInExchange> {
  return ({ app, session }) => app.transfers.begin('upload', session, code)
}

export function downloadGate(code: string, message?: string): Guard<SignedInExchange> {
  return ({ app, session }) => app.transfers.begin('download', session, code, message)
}

/** Refuses as `downloadGate` would, but holds no place. */
export function downloadGateCheck(code: string, message?: string): Guard<SignedInExchange> {
  return async ({ app, session }) => {
    const release = await app.transfers.begin('download', session, code, message)
    release()
  }
}

/** A long transfer, here or on the way to the mail server, may pause for longer than other requests. */
export const noIdleLimit: Guard = ({ response }) => {
  response.setTimeout(0)
  return () => void response.setTimeout(IDLE_TIMEOUT)
}

/** What the route did not read of the request's body is thrown away, so that its reply arrives. */
export const drain: Guard = ({ request }) => {
  return () => void request.resume()
}

/** Passwords that one address may get wrong in a minute: for one name, and for all names together. */
const WRONG_FOR_NAME = 5
const WRONG_FROM_ADDRESS = 100

/** Counts a sign-in that leaves for another page, where its password is entered. */
export function limitSignIns({ app, request }: Exchange): () => void {
  return app.attempts.count(clientAddress(request, app.config.proxies), WRONG_FROM_ADDRESS)
}

/** Runs a sign-in with a password. Only those that fail count, and whoever guesses locks out nobody else. */
export async function limitGuesses<T>(exchange: Exchange, username: string, signIn: () => Promise<T>): Promise<T> {
  const { app, request } = exchange
  const name = JSON.stringify([clientAddress(request, app.config.proxies), username.toLowerCase()])
  const forName = app.attempts.count(name, WRONG_FOR_NAME)
  const fromAddress = limitSignIns(exchange)
  const value = await signIn()
  forName()
  fromAddress()
  return value
}
