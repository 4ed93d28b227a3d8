import { hash } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { PushStatus } from '../../shared/accounts/push.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { connectionVersion } from '../http/tokens.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { outcomeOf } from '../jmap/responses.ts'
import { ExpiringCache } from '../lib/expiring-cache.ts'
import { Failure } from '../lib/failure.ts'
import { MailNotifications } from '../mail/reading/mail-notifications.ts'
import { subscriptionKeys } from './encryption.ts'
import { destroySubscription, MailServerSubscriptions, setSubscriptions } from './mail-server-subscriptions.ts'
import type { PushStore, PushSubscriptionRecord } from './push-store.ts'
import { pushEndpoint, sendPush } from './send-push.ts'
import { vapidPublicKey } from './vapid.ts'

const DAY_MS = 86_400_000
/** The longest that Stalwart accepts. */
const LIFETIME_MS = 7 * DAY_MS
const RENEW_AHEAD_MS = 3 * DAY_MS
const MIN_INTERVAL_MS = 2000
/** Stalwart often lists a new message almost a second late. Until then, the browser can't show its sender. */
const LISTING_DELAY_MS = 1000
const MAX_POSITIONS = 50_000
const TOKEN = /^[\w-]{43}$/
const OFF: PushStatus = { available: false, enabled: false }

/** A signed-in user. */
interface PushClient {
  connection: JmapConnection
  session: { connectionId: string; csrf: string }
}

interface RelayOptions {
  store: PushStore
  /** The URL at which mail servers can reach this server. */
  relayUrl: string
  subject: string
  fetcher: Fetcher
  now: () => number
  /** Returns all users who are signed in. */
  signedIn: () => PushClient[]
  verificationTimeout?: number
}

type RequestedSubscription = Pick<PushSubscriptionRecord, 'owner' | 'endpoint' | 'keys' | 'accounts'>

/** Identifies a mailbox by a hash of its server and user name. */
export function pushScope(serverId: string, username: string): string {
  return hash('sha256', JSON.stringify([serverId, username]))
}

/** Receives notifications of new mail from mail servers, and sends them to browsers through their push services. */
export class PushRelay {
  readonly #options: RelayOptions
  readonly #subscriptions: MailServerSubscriptions
  /** Subscriptions that are being created. An unsubscribe request removes them. */
  readonly #requested = new Set<RequestedSubscription>()
  /** The notifications of the last seconds, by token and account. */
  readonly #recentAlerts = new ExpiringCache<true>({ lifetimeMs: MIN_INTERVAL_MS })
  /** The state up to which new mail has been looked for, also by token and account. */
  readonly #positions = new ExpiringCache<string>({ maxSize: MAX_POSITIONS })

  constructor(options: RelayOptions) {
    this.#options = options
    this.#subscriptions = new MailServerSubscriptions(options.relayUrl, options.verificationTimeout)
  }

  status({ connection, session }: PushClient, endpoint: string): PushStatus {
    const { store } = this.#options
    const [record] = this.#recordsOf(ownerOf(connection), endpoint)
    const status = { available: true, publicKey: vapidPublicKey(store.vapid), enabled: record !== undefined }
    if (!record) return status
    // The user may have signed in again since.
    const signIn = signInOf(session)
    if (record.connectionVersion !== signIn.connectionVersion) store.put({ ...record, ...signIn })
    return { ...status, expires: new Date(record.expires).toISOString(), accounts: record.accounts }
  }

  async subscribe(client: PushClient, input: JsonObject): Promise<PushStatus> {
    const { connection } = client
    const endpoint = pushEndpoint(input.endpoint)
    const keys = subscriptionKeys(input.keys)
    if (!endpoint || !keys)
      throw new Failure(400, 'INVALID_SUBSCRIPTION', 'This browser returned an alert subscription Tavro cannot use.')
    const subscription = {
      owner: ownerOf(connection),
      endpoint,
      keys,
      accounts: validAccounts(connection, input.accounts),
    }
    this.#requested.add(subscription)
    await this.#create(client, subscription).finally(() => this.#requested.delete(subscription))
    return this.status(client, endpoint)
  }

  async unsubscribe(client: PushClient, endpoint: string): Promise<PushStatus> {
    const owner = ownerOf(client.connection)
    for (const subscription of this.#requested)
      if (subscription.owner === owner && subscription.endpoint === endpoint) this.#requested.delete(subscription)
    await this.#destroy(client.connection, this.#recordsOf(owner, endpoint))
    return this.status(client, endpoint)
  }

  /**
   * Extends the subscriptions of browsers that are still signed in, and asks the users of others to open Tavro. People
   * who rarely receive mail only do that when they are notified, which can be less than once a week.
   */
  async renew(): Promise<void> {
    const { store, now, signedIn } = this.#options
    const expires = now() + LIFETIME_MS
    // Only read once, since nobody is signed in while Tavro is shutting down.
    const clients = signedIn()
    for (const record of store.list().filter((each) => each.expires < now() + RENEW_AHEAD_MS)) {
      const { token, jmapId } = record
      const client = clientOf(record, clients)
      if (!client) {
        await this.#reportSignInEnded(record)
        continue
      }
      const update = { [jmapId]: { expires: utcTime(expires) } }
      const updated = await setSubscriptions(client.connection, { update }, 'u').catch(() => undefined)
      // The user may have unsubscribed in the meantime.
      if (updated && outcomeOf(updated, 'updated', jmapId) && store.find(token)) store.put({ ...record, expires })
    }
  }

  /** Handles a request that a mail server has sent to the URL with a token. Returns the status for the response. */
  async receive(token: string, body: JsonObject | null): Promise<number> {
    if (!TOKEN.test(token)) return 404
    const verificationStatus = this.#subscriptions.verify(token, body)
    if (verificationStatus !== undefined) return verificationStatus
    const record = this.#options.store.find(token)
    if (!record) return 404
    if (body?.['@type'] !== 'StateChange' || !isObject(body.changed)) return 400
    await this.#sendAlerts(record, accountsWithMail(body.changed))
    return 202
  }

  #recordsOf(owner: string, endpoint: string): PushSubscriptionRecord[] {
    return this.#options.store.list().filter((record) => record.owner === owner && record.endpoint === endpoint)
  }

  async #create({ connection, session }: PushClient, subscription: RequestedSubscription): Promise<void> {
    const { store, now } = this.#options
    const { owner, endpoint } = subscription
    await this.#destroy(connection, this.#recordsOf(owner, endpoint))
    const expires = now() + LIFETIME_MS
    const verified = await this.#subscriptions.create(connection, {
      deviceClientId: hash('sha256', `${owner}:${endpoint}`).slice(0, 32),
      types: ['EmailDelivery'],
      expires: utcTime(expires),
    })
    const { token, id: jmapId } = verified
    // The user has unsubscribed while the mail server was verifying the subscription.
    if (!this.#requested.has(subscription)) return destroySubscription(connection, jmapId)
    const times = { created: now(), expires: Math.min(expires, verified.expires) }
    store.put({ token, ...subscription, jmapId, ...signInOf(session), ...times })
  }

  async #destroy(connection: JmapConnection, records: PushSubscriptionRecord[]): Promise<void> {
    for (const { jmapId, token } of records) {
      // This comes first, since the mail server may respond late.
      this.#options.store.remove(token)
      await destroySubscription(connection, jmapId)
    }
  }

  async #sendAlerts(record: PushSubscriptionRecord, withMail: string[]): Promise<void> {
    const { store, subject, fetcher, now, signedIn } = this.#options
    const { token, owner: scope, connectionId } = record
    const client = clientOf(record, signedIn())
    for (const accountId of withMail.filter((id) => record.accounts.includes(id))) {
      const name = `${token}:${accountId}`
      if (client && !(await this.#hasNewMail(client, accountId, name))) continue
      // Many messages at the same time only cause one notification.
      if (this.#recentAlerts.get(name, now())) continue
      this.#recentAlerts.set(name, true, now())
      if (client) await sleep(LISTING_DELAY_MS)
      // Accounts on different mail servers may have the same id. The owner keeps their notifications from replacing
      // each other.
      const topic = hash('sha256', JSON.stringify([scope, accountId]), 'base64url').slice(0, 32)
      const payload = { v: 1, kind: 'mail', scope, accountId, connectionId } as const
      const result = await sendPush(record, payload, { vapid: store.vapid, subject, fetcher, now: now(), topic })
      if (result === 'gone') return store.remove(token)
    }
  }

  /**
   * Whether new mail has arrived in the Inbox. Mail servers also report what they deliver to other folders, such as
   * spam. True if that is unknown.
   */
  async #hasNewMail({ connection }: PushClient, accountId: string, name: string): Promise<boolean> {
    try {
      const mail = new MailNotifications(connection, accountId)
      const { state, reset, hasMore, items } = await mail.updates(this.#positions.get(name))
      this.#positions.set(name, hasMore ? (await mail.baseline()).state : state)
      return reset || hasMore || items.length > 0
    } catch {
      return true
    }
  }

  async #reportSignInEnded({ connectionVersion: version, ...record }: PushSubscriptionRecord): Promise<void> {
    if (!version) return
    const { store, subject, fetcher, now } = this.#options
    const options = { vapid: store.vapid, subject, fetcher, now: now(), topic: 'sign-in-ended' }
    const result = await sendPush(record, { v: 1, kind: 'sign-in-ended' }, options)
    // Without the version, it isn't reported again.
    if (result === 'sent' && store.find(record.token)) store.put(record)
  }
}

/** Used if the server has no vault or no `pushRelayUrl`. */
export const noPushRelay: Pick<PushRelay, keyof PushRelay> = {
  status: () => OFF,
  subscribe: async () => {
    throw new Failure(503, 'PUSH_UNAVAILABLE', 'Closed-app alerts are not set up on this server.')
  },
  unsubscribe: async () => OFF,
  renew: async () => {},
  receive: async () => 404,
}

function ownerOf({ server, session }: JmapConnection): string {
  return pushScope(server.id, session.username)
}

/** Returns the sign-in of a browser, unless it has ended. */
function clientOf(record: PushSubscriptionRecord, clients: PushClient[]): PushClient | undefined {
  return clients.find(({ session }) => connectionVersion(session) === record.connectionVersion)
}

function signInOf(session: PushClient['session']) {
  return { connectionId: session.connectionId, connectionVersion: connectionVersion(session) }
}

function utcTime(time: number): string {
  return new Date(time).toISOString().replace(/\.\d+/, '')
}

function validAccounts({ session }: JmapConnection, ids: unknown): string[] {
  const chosen = new Set<unknown>(Array.isArray(ids) ? ids : [])
  const available = [...chosen].filter((id): id is string => session.accounts.some((account) => account.id === id))
  if (available.length === 0 || available.length < chosen.size)
    throw new Failure(400, 'INVALID_ACCOUNT', 'Choose at least one available account.')
  return available
}

/** The accounts that have received new mail. In others, messages have only changed. */
function accountsWithMail(changed: JsonObject): string[] {
  return Object.keys(changed).filter((id) => {
    const states = changed[id]
    return isObject(states) && typeof states.EmailDelivery === 'string'
  })
}
