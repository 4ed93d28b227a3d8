import { randomUUID } from 'node:crypto'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Clock } from '../store/clock.ts'
import { encodeId } from '../store/ids.ts'
import { type StateChange, watchStates } from './state-changes.ts'

const MINUTE = 60_000
/** As on a network, the verification arrives after the response to the client. */
const VERIFICATION_DELAY_MS = 20

export interface PushSubscription {
  id: string
  deviceClientId: string
  url: string
  types: string[] | null
  expires: number
  /** Set when the client has returned the code that was posted to the URL. */
  verificationCode: string | null
}

const subscriptionsByAccount = new WeakMap<Account, PushSubscriptions>()

/** The push subscriptions of a user. Nobody else can see them, and they have no state. */
export class PushSubscriptions {
  readonly #account: Account
  readonly #clock: Clock
  readonly #items = new Map<string, PushSubscription>()
  readonly #codes = new Map<string, string>()
  readonly #unwatchers = new Map<string, () => void>()
  #next = 0
  #lastVerification = Number.NEGATIVE_INFINITY

  static of(account: Account, clock: Clock): PushSubscriptions {
    const subscriptions = subscriptionsByAccount.get(account) ?? new PushSubscriptions(account, clock)
    subscriptionsByAccount.set(account, subscriptions)
    return subscriptions
  }

  private constructor(account: Account, clock: Clock) {
    this.#account = account
    this.#clock = clock
  }

  all(): PushSubscription[] {
    for (const { id, expires } of this.#items.values()) if (expires <= this.#clock.now()) this.remove(id)
    return [...this.#items.values()]
  }

  get(id: string): PushSubscription | undefined {
    return this.all().find((subscription) => subscription.id === id)
  }

  /**
   * Adds a subscription and posts a verification code to its URL. A second subscription within a minute never gets a
   * code.
   */
  add(properties: Omit<PushSubscription, 'id' | 'verificationCode'>): PushSubscription {
    const subscription = { ...properties, id: encodeId(this.#next++), verificationCode: null }
    this.#items.set(subscription.id, subscription)
    if (this.#clock.now() < this.#lastVerification + MINUTE) return subscription
    this.#lastVerification = this.#clock.now()
    const verificationCode = randomUUID()
    this.#codes.set(subscription.id, verificationCode)
    const body = { '@type': 'PushVerification', pushSubscriptionId: subscription.id, verificationCode }
    setTimeout(() => void post(subscription.url, body), VERIFICATION_DELAY_MS).unref()
    return subscription
  }

  /** Starts to post changes if the code is correct. */
  verify(subscription: PushSubscription, code: unknown): boolean {
    if (typeof code !== 'string' || code !== this.#codes.get(subscription.id)) return false
    subscription.verificationCode = code
    this.watch(subscription)
    return true
  }

  /** Watches the current types of a verified subscription. */
  watch(subscription: PushSubscription): void {
    this.#unwatchers.get(subscription.id)?.()
    if (subscription.verificationCode === null) return
    const unwatch = watchStates(
      this.#account,
      subscription.types,
      (change) => void this.#postChange(subscription, change),
    )
    this.#unwatchers.set(subscription.id, unwatch)
  }

  remove(id: string): void {
    this.#unwatchers.get(id)?.()
    this.#unwatchers.delete(id)
    this.#codes.delete(id)
    this.#items.delete(id)
  }

  /** Posts a change. If that fails, it is posted again after a minute, and the subscription remains. */
  async #postChange(subscription: PushSubscription, change: StateChange): Promise<void> {
    if (!this.get(subscription.id) || (await post(subscription.url, change))) return
    setTimeout(() => void this.#postChange(subscription, change), MINUTE).unref()
  }
}

async function post(url: string, body: JsonObject): Promise<boolean> {
  const headers = { 'content-type': 'application/json', ttl: '86400', urgency: 'normal' }
  try {
    const response = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body), redirect: 'manual' })
    await response.body?.cancel()
    return response.ok
  } catch {
    return false
  }
}
