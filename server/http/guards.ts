import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { Failure } from '../lib/failure.ts'
import { inOwnTurn, inTurn } from '../lib/turns.ts'
import { readBody, SMALL_BODY } from './body.ts'
import { senderLimits } from './client-address.ts'
import { IDLE_TIMEOUT } from './reply.ts'
import type { Exchange, Guard, SignedInExchange } from './route.ts'
import { same } from './tokens.ts'
import type { TransferOptions } from './transfers.ts'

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

/** Bodies of one person that come in at once: whoever sends slowly could else have any number of them in memory. */
const MOST_BODIES = 32

export function body(limit?: number): Guard {
  return async (exchange) => {
    const read = () => readBody(exchange.request, limit)
    exchange.body = limit === undefined ? await read() : await inOwnTurn('bodies', MOST_BODIES, read)
  }
}

/** A body that can be as large as a file: one that is takes the place of one. */
export function largeBody(limit: number): Guard<SignedInExchange>[] {
  const gate = heldUploadGate('UPLOAD_BUSY', limit)
  return [(exchange) => (heldLength(exchange, limit) > SMALL_BODY ? gate(exchange) : undefined), body(limit)]
}

/** Bytes of a request that will be in memory: nothing beyond the limit is read, whatever it says of its size. */
function heldLength({ request }: Exchange, limit: number): number {
  return Math.min(Number(request.headers['content-length'] ?? limit), limit)
}

/** For what the page asks again and again: whoever reads mail meanwhile must not wait for its end. */
export const longWork: Guard<SignedInExchange> = ({ mailServer }) => {
  mailServer.isLongWork = true
}

/** A feature whose store needs the encrypted directory. */
export function vault(code: string, message: string): Guard {
  return ({ app }) => {
    if (!app.vault) throw new Failure(503, code, message)
  }
}

/** For files that pass through. */
export function uploadGate(code: string): Guard<SignedInExchange> {
  return transferGate('upload', code, () => ({}))
}

export function downloadGate(code: string): Guard<SignedInExchange> {
  return transferGate('download', code, () => ({}))
}

/** For files that are in memory until they have come in as a whole. */
export function heldUploadGate(code: string, limit = ATTACHMENT_LIMIT): Guard<SignedInExchange> {
  return transferGate('upload', code, (exchange) => ({ held: heldLength(exchange, limit) }))
}

/** For files that are read whole before the client has any of them. */
export function heldDownloadGate(code: string, message?: string): Guard<SignedInExchange> {
  return transferGate('download', code, () => ({ message, held: ATTACHMENT_LIMIT }))
}

function transferGate(
  kind: 'upload' | 'download',
  code: string,
  options: (exchange: SignedInExchange) => TransferOptions,
): Guard<SignedInExchange> {
  return async (exchange) => {
    const transfer = await exchange.app.transfers.begin(kind, exchange.session, code, options(exchange))
    exchange.transfer = transfer
    return transfer.end
  }
}

/** Refuses as `downloadGate` would, but holds no place. */
export function downloadGateCheck(code: string): Guard<SignedInExchange> {
  return async ({ app, session }) => {
    const transfer = await app.transfers.begin('download', session, code)
    transfer.end()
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
/** Sign-ins from one address that are tried at once; each may turn out to be a wrong one. */
const MOST_SIGNING_IN = 50

/** Counts a sign-in that leaves for another page, where its password is entered. */
export function limitSignIns({ app, request }: Exchange): void {
  app.attempts.count(senderLimits(request, app.config.proxies, 'sign-ins', WRONG_FROM_ADDRESS))
}

/** Runs a sign-in with a password. Only wrong ones count, and whoever guesses locks out nobody else. */
export async function limitGuesses<T>(
  { app, request }: Exchange,
  username: string,
  signIn: () => Promise<T>,
): Promise<T> {
  const limits = (what: string, most: number) => senderLimits(request, app.config.proxies, what, most)
  const fromAddress = limits('sign-ins', WRONG_FROM_ADDRESS)
  const ofName = limits(`sign-ins as ${username.toLowerCase()}`, WRONG_FOR_NAME)
  // Hundreds of people behind one address may come in the same moment, as after a restart.
  return inTurn(Object.keys(fromAddress).join(), MOST_SIGNING_IN, async () => {
    const takeBack = app.attempts.count({ ...ofName, ...fromAddress })
    try {
      const value = await signIn()
      takeBack()
      return value
    } catch (error) {
      // A mail server that is away has tried no password.
      if (error instanceof Failure && error.status >= 500) takeBack()
      throw error
    }
  })
}
