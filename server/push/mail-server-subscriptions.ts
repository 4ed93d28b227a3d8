import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { token } from '../http/tokens.ts'
import { awaitLater } from '../jmap/batched-reads.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { postMethods } from '../jmap/method-call.ts'
import { outcomeOf } from '../jmap/responses.ts'
import { Failure } from '../lib/failure.ts'

const VERIFICATION_TIMEOUT_MS = 15_000
const MAX_CODE_LENGTH = 1024
const SET = 'PushSubscription/set'

/** A new subscription at a mail server, which has to be verified with a code (RFC 8620, section 7.2.2). */
interface Verification {
  id?: string
  confirm: (code: string) => void
}

/** Subscribes to notifications of mail servers, which are sent to the URL of this server. */
export class MailServerSubscriptions {
  readonly #relayUrl: string
  readonly #verificationTimeout: number
  /** The subscriptions that are being verified, by token. */
  readonly #verifications = new Map<string, Verification>()
  /** The session URLs of the mail servers that have sent something to this server. */
  readonly #verifiedServers = new Set<string>()

  constructor(relayUrl: string, verificationTimeout = VERIFICATION_TIMEOUT_MS) {
    this.#relayUrl = relayUrl
    this.#verificationTimeout = verificationTimeout
  }

  /** Creates a subscription at the mail server. It sends a code to the new URL, and needs it back before it starts. */
  async create(connection: JmapConnection, properties: JsonObject) {
    const relayUrl = this.#relayUrl
    const secret = token()
    const { promise: code, resolve: confirm, reject } = Promise.withResolvers<string>()
    awaitLater(code)
    const verification: Verification = { confirm }
    const { sessionUrl } = connection.server
    // Some mail servers verify only one device per minute. So a timeout is only logged if the server has never sent
    // anything.
    const onTimeout = () =>
      reject(
        verificationTimedOut(
          this.#verifiedServers.has(sessionUrl) ? undefined : unreachableMessage(sessionUrl, relayUrl),
        ),
      )
    const timer = setTimeout(onTimeout, this.#verificationTimeout).unref()
    this.#verifications.set(secret, verification)
    try {
      const url = new URL(`api/push/relay/${secret}`, relayUrl).href
      const created = await setSubscriptions(connection, { create: { k: { ...properties, url } } }, 'c')
      const subscription = created && outcomeOf(created, 'created', 'k')?.value
      if (!isObject(subscription) || !isNonEmptyString(subscription.id))
        throw subscriptionRejected(connection, relayUrl)
      const { id } = subscription
      verification.id = id
      try {
        const update = { [id]: { verificationCode: await code } }
        this.#verifiedServers.add(sessionUrl)
        const updated = await setSubscriptions(connection, { update }, 'u')
        if (!updated || !outcomeOf(updated, 'updated', id)) throw rejected('The mail server would not confirm alerts.')
      } catch (error) {
        await destroySubscription(connection, id)
        throw error
      }
      return { token: secret, id, expires: Date.parse(String(subscription.expires)) || Number.POSITIVE_INFINITY }
    } finally {
      clearTimeout(timer)
      this.#verifications.delete(secret)
    }
  }

  /** Handles the code of a mail server. Returns the status for the response, or undefined for any other request. */
  verify(token: string, body: JsonObject | null): number | undefined {
    const verification = this.#verifications.get(token)
    if (!verification || body?.['@type'] !== 'PushVerification') return undefined
    const { pushSubscriptionId, verificationCode } = body
    const isExpected = isNonEmptyString(pushSubscriptionId) && pushSubscriptionId === verification.id
    if (!isExpected || !isNonEmptyString(verificationCode, MAX_CODE_LENGTH)) return 400
    verification.confirm(verificationCode)
    return 200
  }
}

const NOT_VERIFIED = 'The mail server did not confirm alerts in time. Try again.'

function verificationTimedOut(logMessage?: string): Failure {
  return Object.assign(new Failure(504, 'PUSH_NOT_VERIFIED', NOT_VERIFIED), { logMessage })
}

function unreachableMessage(sessionUrl: string, relayUrl: string): string {
  return `The mail server at ${new URL(sessionUrl).origin} has sent nothing to ${relayUrl}api/push/relay/, which is this server if pushRelayUrl is right. So there are no notifications of new mail while Tavro is closed.`
}

function subscriptionRejected({ server }: JmapConnection, relayUrl: string): Failure {
  const failure = rejected('The mail server would not set up alerts.')
  failure.logMessage = `The mail server at ${new URL(server.sessionUrl).origin} does not accept ${relayUrl} for notifications of new mail. It may need a public address.`
  return failure
}

/** IMAP providers and Cyrus can't send notifications to another server. */
export function unsupportedServer(): Failure {
  return new Failure(503, 'PUSH_UNAVAILABLE', 'Closed-app alerts are not available for this mail provider.')
}

function rejected(message: string): Failure {
  return new Failure(502, 'PUSH_REJECTED', message)
}

/**
 * Calls `PushSubscription/set`, which has no account id (RFC 8620, section 7.2). Returns undefined if the mail server
 * rejects the call.
 */
export async function setSubscriptions(
  connection: JmapConnection,
  args: JsonObject,
  callId: string,
): Promise<JsonObject | undefined> {
  const responses = await postMethods(connection, [], [[SET, args, callId]])
  const response = responses.find((each) => Array.isArray(each) && each[2] === callId) as unknown[] | undefined
  if (response?.[0] === 'error' && objectOf(response[1]).type === 'unknownMethod') throw unsupportedServer()
  return response?.[0] === SET && isObject(response[1]) ? response[1] : undefined
}

/** Ignores errors, since subscriptions expire within a week. */
export async function destroySubscription(connection: JmapConnection, id: string): Promise<void> {
  await setSubscriptions(connection, { destroy: [id] }, 'd').catch(() => {})
}
