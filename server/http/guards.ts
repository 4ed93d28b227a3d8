import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { runLimited, runLimitedPerUser } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'
import { readBody, SMALL_FILE_SIZE } from './body.ts'
import { limitsPerAddress } from './client-address.ts'
import { IDLE_TIMEOUT_MS } from './response.ts'
import type { Exchange, Guard, SignedInExchange } from './route.ts'
import { same } from './tokens.ts'
import type { TransferOptions } from './transfers.ts'

/** Only allows requests from this server's own page. */
export const originCheck: Guard = ({ request, app }) => {
  const { origin } = request.headers
  if (origin === app.config.origin) return
  const failure = new Failure(403, 'INVALID_ORIGIN', 'Reload this page before trying again.')
  failure.logMessage = `A page at ${URL.parse(origin ?? '')?.origin ?? 'an unknown address'} was rejected, since publicUrl is ${app.config.publicUrl}. It must be the address that people open.`
  throw failure
}

/** Only allows requests with the CSRF token of the sign-in. */
export function csrf(message: string): Guard<SignedInExchange> {
  return ({ request, session }) => {
    if (!same(request.headers['x-tavro-csrf'], session.csrf)) throw new Failure(403, 'INVALID_CSRF', message)
  }
}

/** Per user, so that slow requests can't fill the memory with partial bodies. */
const MAX_BODIES = 32

/** Parses the JSON body of the request. */
export function body(limit?: number): Guard {
  return async (exchange) => {
    const read = () => readBody(exchange.request, limit)
    exchange.body = limit === undefined ? await read() : await runLimitedPerUser('bodies', MAX_BODIES, read)
  }
}

/** Like `body`, for one that may be as large as a file. Then it counts as a file transfer. */
export function largeBody(limit: number): Guard<SignedInExchange>[] {
  const gate = bufferedUploadGate('UPLOAD_BUSY', limit)
  return [(exchange) => (bufferedLength(exchange, limit) > SMALL_FILE_SIZE ? gate(exchange) : undefined), body(limit)]
}

/** How much of a request will be in memory. Nothing beyond the limit is read, whatever size the client declares. */
function bufferedLength({ request }: Exchange, limit: number): number {
  return Math.min(Number(request.headers['content-length'] ?? limit), limit)
}

/**
 * For routes that the page calls many times in a row. They leave a part of the rate limit to other requests of the
 * user.
 */
export const longWork: Guard<SignedInExchange> = ({ connection }) => {
  connection.isLongWork = true
}

/** For features that store something in the vault. */
export function vault(code: string, message: string): Guard {
  return ({ app }) => {
    if (!app.vault) throw new Failure(503, code, message)
  }
}

/** Limits uploads that are streamed. */
export function uploadGate(code: string): Guard<SignedInExchange> {
  return transferGate('upload', code, () => ({}))
}

export function downloadGate(code: string): Guard<SignedInExchange> {
  return transferGate('download', code, () => ({}))
}

/** Limits uploads that are read into memory. */
export function bufferedUploadGate(code: string, limit = ATTACHMENT_LIMIT): Guard<SignedInExchange> {
  return transferGate('upload', code, (exchange) => ({ bufferedBytes: bufferedLength(exchange, limit) }))
}

/** Limits downloads that are read into memory before they are sent. */
export function bufferedDownloadGate(code: string, message?: string): Guard<SignedInExchange> {
  return transferGate('download', code, () => ({ message, bufferedBytes: ATTACHMENT_LIMIT }))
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

/** Fails if `downloadGate` would, but doesn't count as a transfer. */
export function downloadGateCheck(code: string): Guard<SignedInExchange> {
  return async ({ app, session }) => {
    const transfer = await app.transfers.begin('download', session, code)
    transfer.end()
  }
}

/** Allows long pauses, as in transfers between the browser, this server and the mail server. */
export const noIdleLimit: Guard = ({ response }) => {
  response.setTimeout(0)
  return () => void response.setTimeout(IDLE_TIMEOUT_MS)
}

/** Discards the part of the body that the route hasn't read. Otherwise the client would not receive the response. */
export const drain: Guard = ({ request }) => {
  return () => void request.resume()
}

/** Wrong passwords per minute and network: for one name, and for all names together. */
const MAX_WRONG_PER_NAME = 5
const MAX_WRONG_PER_ADDRESS = 100
/** Per network, since each simultaneous attempt may turn out to be wrong. */
const MAX_CONCURRENT_SIGN_INS = 50

/** Limits sign-ins that continue on the page of an identity provider, where users enter their password. */
export function limitSignIns({ app, request }: Exchange): void {
  app.attempts.count(limitsPerAddress(request, app.config.proxies, 'sign-ins', MAX_WRONG_PER_ADDRESS))
}

/** Runs a sign-in with a password. Only wrong passwords count, and only for the network that they come from. */
export async function limitPasswordAttempts<T>(
  { app, request }: Exchange,
  username: string,
  signIn: () => Promise<T>,
): Promise<T> {
  const limits = (action: string, max: number) => limitsPerAddress(request, app.config.proxies, action, max)
  const fromAddress = limits('sign-ins', MAX_WRONG_PER_ADDRESS)
  const ofName = limits(`sign-ins as ${username.toLowerCase()}`, MAX_WRONG_PER_NAME)
  // After a restart, hundreds of people behind the same address may sign in at the same time.
  return runLimited(Object.keys(fromAddress).join(), MAX_CONCURRENT_SIGN_INS, async () => {
    const uncount = app.attempts.count({ ...ofName, ...fromAddress })
    try {
      const value = await signIn()
      uncount()
      return value
    } catch (error) {
      // The mail server didn't respond, so it hasn't checked the password.
      if (error instanceof Failure && error.status >= 500) uncount()
      throw error
    }
  })
}
