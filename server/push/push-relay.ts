import { hash } from 'node:crypto'
import type { PushStatus } from '../../shared/accounts/push.ts'
import { isNonEmptyString, isObject, type JsonObject } from '../../shared/lib/json.ts'
import { createToken } from '../http/tokens.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { postMethods } from '../jmap/method-call.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { outcomeOf } from '../jmap/responses.ts'
import { Failure } from '../lib/failure.ts'
import { subscriptionKeys } from './encryption.ts'
import type { PushStore, PushSubscriptionRecord } from './push-store.ts'
import { pushEndpoint, sendPush } from './send-push.ts'
import { vapidPublicKey } from './vapid.ts'

const LIFETIME = 7 * 86_400_000
const VERIFICATION_TIMEOUT = 15_000
const LEAST_SPACING = 2000
const MOST_RECENT = 5000
const LONGEST_CODE = 1024
const TOKEN = /^[\w-]{43}$/
const SET = 'PushSubscription/set'
const OFF: PushStatus = { available: false, enabled: false }

/** A signed-in connection, as the routes know it. */
interface PushClient {
  mailServer: JmapConnection
  session: { connectionId: string }
}

interface RelayOptions {
  store: PushStore
  /** Where the mail server reaches this one. */
  relayUrl: string
  subject: string
  fetcher: Fetcher
  now: () => number
  verificationTimeout?: number
}

type WantedSubscription = Pick<PushSubscriptionRecord, 'owner' | 'endpoint' | 'keys' | 'accounts'>

/** A mail server that was asked to post here, and has not proved yet that it does. */
interface Verification {
  id?: string
  confirm: (code: string) => void
}

/** The mailbox of a server entry and a user name, without naming them. */
export function pushScope(serverId: string, username: string): string {
  return hash('sha256', JSON.stringify([serverId, username]))
}

/** Passes word of new mail from mail servers on to browsers, whose push services learn nothing else. */
export class PushRelay {
  readonly #options: RelayOptions
  readonly #waiting = new Map<string, Verification>()
  /** What is being set up, until somebody ends it. */
  readonly #wanted = new Set<WantedSubscription>()
  /** When an account was last told of, by token and account. */
  readonly #recent = new Map<string, number>()
  /** The sessions' addresses of the mail servers that have proved to reach this one. */
  readonly #reached = new Set<string>()

  constructor(options: RelayOptions) {
    this.#options = options
  }

  status({ mailServer }: PushClient, endpoint: string): PushStatus {
    const { store } = this.#options
    const [record] = this.#recordsOf(ownerOf(mailServer), endpoint)
    const status = { available: true, publicKey: vapidPublicKey(store.vapid), enabled: record !== undefined }
    if (!record) return status
    return { ...status, expires: new Date(record.expires).toISOString(), accounts: record.accounts }
  }

  async subscribe(client: PushClient, input: JsonObject): Promise<PushStatus> {
    const { mailServer } = client
    const endpoint = pushEndpoint(input.endpoint)
    const keys = subscriptionKeys(input.keys)
    if (!endpoint || !keys)
      throw new Failure(400, 'INVALID_SUBSCRIPTION', 'This browser returned an alert subscription Tavro cannot use.')
    const wanted = { owner: ownerOf(mailServer), endpoint, keys, accounts: chosenAccounts(mailServer, input.accounts) }
    this.#wanted.add(wanted)
    await this.#begin(client, wanted).finally(() => this.#wanted.delete(wanted))
    return this.status(client, endpoint)
  }

  async unsubscribe(client: PushClient, endpoint: string): Promise<PushStatus> {
    const owner = ownerOf(client.mailServer)
    for (const wanted of this.#wanted)
      if (wanted.owner === owner && wanted.endpoint === endpoint) this.#wanted.delete(wanted)
    await this.#end(client.mailServer, this.#recordsOf(owner, endpoint))
    return this.status(client, endpoint)
  }

  /** Takes what a mail server posts to the address with the token, and gives the status of the reply. */
  async receive(given: string, body: JsonObject | null): Promise<number> {
    if (!TOKEN.test(given)) return 404
    const verification = this.#waiting.get(given)
    if (verification && body?.['@type'] === 'PushVerification') {
      const { pushSubscriptionId, verificationCode } = body
      const isAwaited = isNonEmptyString(pushSubscriptionId) && pushSubscriptionId === verification.id
      if (!isAwaited || !isNonEmptyString(verificationCode, LONGEST_CODE)) return 400
      verification.confirm(verificationCode)
      return 200
    }
    const record = this.#options.store.find(given)
    if (!record) return 404
    if (body?.['@type'] !== 'StateChange' || !isObject(body.changed)) return 400
    await this.#tell(record, accountsWithMail(body.changed))
    return 202
  }

  #recordsOf(owner: string, endpoint: string): PushSubscriptionRecord[] {
    return this.#options.store.list().filter((record) => record.owner === owner && record.endpoint === endpoint)
  }

  async #begin({ mailServer, session }: PushClient, wanted: WantedSubscription): Promise<void> {
    const { store, now } = this.#options
    const { owner, endpoint } = wanted
    await this.#end(mailServer, this.#recordsOf(owner, endpoint))
    const expires = now() + LIFETIME
    const verified = await this.#subscribeAtMailServer(mailServer, {
      deviceClientId: hash('sha256', `${owner}:${endpoint}`).slice(0, 32),
      types: ['EmailDelivery'],
      expires: new Date(expires).toISOString().replace(/\.\d+/, ''),
    })
    const { token, id: jmapId } = verified
    // Whoever signed out while the mail server took its time must be told of nothing more.
    if (!this.#wanted.has(wanted)) return destroy(mailServer, jmapId)
    const times = { created: now(), expires: Math.min(expires, verified.expires) }
    store.put({ token, ...wanted, jmapId, connectionId: session.connectionId, ...times })
  }

  async #end(mailServer: JmapConnection, records: PushSubscriptionRecord[]): Promise<void> {
    for (const { jmapId, token } of records) {
      // At once, however long the mail server takes.
      this.#options.store.remove(token)
      await destroy(mailServer, jmapId)
    }
  }

  /** The mail server posts a code to the new address, and begins when it gets the code back. */
  async #subscribeAtMailServer(mailServer: JmapConnection, properties: JsonObject) {
    const { relayUrl, verificationTimeout = VERIFICATION_TIMEOUT } = this.#options
    const secret = createToken()
    const { promise: code, resolve: confirm, reject } = Promise.withResolvers<string>()
    // It can be over before anybody waits for it.
    code.catch(() => {})
    const verification: Verification = { confirm }
    const { sessionUrl } = mailServer.server
    // Some confirm one device of a person in a minute, which nobody who runs this server has to mend.
    const late = () => reject(notVerified(this.#reached.has(sessionUrl) ? undefined : notReached(sessionUrl, relayUrl)))
    const timer = setTimeout(late, verificationTimeout).unref()
    this.#waiting.set(secret, verification)
    try {
      const url = new URL(`api/push/relay/${secret}`, relayUrl).href
      const created = await set(mailServer, { create: { k: { ...properties, url } } }, 'c')
      const made = created && outcomeOf(created, 'created', 'k')?.value
      if (!isObject(made) || !isNonEmptyString(made.id)) throw notTaken(mailServer, relayUrl)
      const { id } = made
      verification.id = id
      try {
        const update = { [id]: { verificationCode: await code } }
        this.#reached.add(sessionUrl)
        const updated = await set(mailServer, { update }, 'u')
        if (!updated || !outcomeOf(updated, 'updated', id)) throw rejected('The mail server would not confirm alerts.')
      } catch (error) {
        await destroy(mailServer, id)
        throw error
      }
      return { token: secret, id, expires: Date.parse(String(made.expires)) || Number.POSITIVE_INFINITY }
    } finally {
      clearTimeout(timer)
      this.#waiting.delete(secret)
    }
  }

  async #tell(record: PushSubscriptionRecord, withMail: string[]): Promise<void> {
    const { store, subject, fetcher, now } = this.#options
    const { token, owner: scope, connectionId } = record
    for (const accountId of withMail.filter((id) => record.accounts.includes(id))) {
      if (!this.#isDue(`${token}:${accountId}`)) continue
      // Mail servers number their accounts alike: without its owner, one mailbox's alert would push out another's.
      const topic = hash('sha256', JSON.stringify([scope, accountId]), 'base64url').slice(0, 32)
      const payload = { v: 1, kind: 'mail', scope, accountId, connectionId } as const
      const result = await sendPush(record, payload, { vapid: store.vapid, subject, fetcher, now: now(), topic })
      if (result === 'gone') return store.remove(token)
    }
  }

  /** A burst of deliveries gives one alert. */
  #isDue(name: string): boolean {
    const now = this.#options.now()
    if (now - (this.#recent.get(name) ?? Number.NEGATIVE_INFINITY) < LEAST_SPACING) return false
    this.#recent.set(name, now)
    if (this.#recent.size > MOST_RECENT) this.#recent.delete(this.#recent.keys().next().value!)
    return true
  }
}

/** For a server that has no place for subscriptions, or that mail servers cannot reach. */
export const noPushRelay: Pick<PushRelay, keyof PushRelay> = {
  status: () => OFF,
  subscribe: async () => {
    throw new Failure(503, 'PUSH_UNAVAILABLE', 'Closed-app alerts are not set up on this server.')
  },
  unsubscribe: async () => OFF,
  receive: async () => 404,
}

const NOT_VERIFIED = 'The mail server did not confirm alerts in time. Try again.'

function notVerified(report?: string): Failure {
  return Object.assign(new Failure(504, 'PUSH_NOT_VERIFIED', NOT_VERIFIED), { report })
}

function notReached(sessionUrl: string, relayUrl: string): string {
  return `The mail server at ${new URL(sessionUrl).origin} has sent nothing to ${relayUrl}api/push/relay/, which leads here if pushRelayUrl is right. So nobody can be told of new mail while Tavro is closed.`
}

function notTaken({ server }: JmapConnection, relayUrl: string): Failure {
  const failure = rejected('The mail server would not set up alerts.')
  failure.logMessage = `The mail server at ${new URL(server.sessionUrl).origin} refuses to tell ${relayUrl} of new mail. It may want a public address there.`
  return failure
}

function rejected(message: string): Failure {
  return new Failure(502, 'PUSH_REJECTED', message)
}

function ownerOf({ server, session }: JmapConnection): string {
  return pushScope(server.id, session.username)
}

function chosenAccounts({ session }: JmapConnection, given: unknown): string[] {
  const chosen = new Set<unknown>(Array.isArray(given) ? given : [])
  const own = [...chosen].filter((id): id is string => session.accounts.some((account) => account.id === id))
  if (own.length === 0 || own.length < chosen.size)
    throw new Failure(400, 'INVALID_ACCOUNT', 'Choose at least one available account.')
  return own
}

/** Where mail has come in, not only changed. */
function accountsWithMail(changed: JsonObject): string[] {
  return Object.keys(changed).filter((id) => {
    const states = changed[id]
    return isObject(states) && typeof states.EmailDelivery === 'string'
  })
}

/** The answer of the mail server; nothing when it refused the call. Its subscriptions belong to a user, not an account. */
async function set(mailServer: JmapConnection, args: JsonObject, callId: string): Promise<JsonObject | undefined> {
  const responses = await postMethods(mailServer, [], [[SET, args, callId]])
  const response = responses.find((one) => Array.isArray(one) && one[2] === callId) as unknown[] | undefined
  return response?.[0] === SET && isObject(response[1]) ? response[1] : undefined
}

/** One that stays ends by itself within a week. */
async function destroy(mailServer: JmapConnection, id: string): Promise<void> {
  await set(mailServer, { destroy: [id] }, 'd').catch(() => {})
}
