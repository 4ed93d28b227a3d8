import { randomUUID } from 'node:crypto'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'
import type { Clock } from '../store/clock.ts'
import { encodeId } from '../store/ids.ts'
import { type StateChange, watchStates } from './state-changes.ts'

const MINUTE = 60_000
/** A verification takes its way through the network, as the answer to the client does. */
const WAY = 20

export interface PushSubscription {
  id: string
  deviceClientId: string
  url: string
  types: string[] | null
  expires: number
  /** Set once the client has sent back the code that was posted to the URL. */
  verificationCode: string | null
}

const all = new WeakMap<Account, PushSubscriptions>()

/** The push subscriptions of a user. Nobody else sees them, and they have no state. */
export class PushSubscriptions {
  readonly #account: Account
  readonly #clock: Clock
  readonly #items = new Map<string, PushSubscription>()
  readonly #codes = new Map<string, string>()
  readonly #stops = new Map<string, () => void>()
  #next = 0
  #verifiedAt = Number.NEGATIVE_INFINITY

  static of(account: Account, clock: Clock): PushSubscriptions {
    const found = all.get(account) ?? new PushSubscriptions(account, clock)
    all.set(account, found)
    return found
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

  /** Asks the URL to prove that it wants to be called. A second subscription within a minute is never asked. */
  add(given: Omit<PushSubscription, 'id' | 'verificationCode'>): PushSubscription {
    const subscription = { ...given, id: encodeId(this.#next++), verificationCode: null }
    this.#items.set(subscription.id, subscription)
    if (this.#clock.now() < this.#verifiedAt + MINUTE) return subscription
    this.#verifiedAt = this.#clock.now()
    const verificationCode = randomUUID()
    this.#codes.set(subscription.id, verificationCode)
    const body = { '@type': 'PushVerification', pushSubscriptionId: subscription.id, verificationCode }
    setTimeout(() => void post(subscription.url, body), WAY).unref()
    return subscription
  }

  /** Begins to post changes when the code is the one that was sent. */
  verify(subscription: PushSubscription, code: unknown): boolean {
    if (typeof code !== 'string' || code !== this.#codes.get(subscription.id)) return false
    subscription.verificationCode = code
    this.watch(subscription)
    return true
  }

  /** Follows the types that a verified subscription names now. */
  watch(subscription: PushSubscription): void {
    this.#stops.get(subscription.id)?.()
    if (subscription.verificationCode === null) return
    const stop = watchStates(this.#account, subscription.types, (change) => void this.#tell(subscription, change))
    this.#stops.set(subscription.id, stop)
  }

  remove(id: string): void {
    this.#stops.get(id)?.()
    this.#stops.delete(id)
    this.#codes.delete(id)
    this.#items.delete(id)
  }

  /** A refused change is posted again after a minute; the subscription stays, whatever the answer was. */
  async #tell(subscription: PushSubscription, change: StateChange): Promise<void> {
    if (!this.get(subscription.id) || (await post(subscription.url, change))) return
    setTimeout(() => void this.#tell(subscription, change), MINUTE).unref()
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
