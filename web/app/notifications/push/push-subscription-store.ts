import type { PushStatus } from '../../../../shared/accounts/push.ts'
import { ApiError } from '../../../api/request.ts'
import { type Clock, pageClock } from '../../../lib/clock.ts'
import { Store } from '../../../lib/store.ts'
import type { PushDisplayPrefs } from './push-display-prefs.ts'

const DAY = 86_400_000
/** The server grants seven days at most. */
const PUSH_RENEW_WINDOW_MS = 3 * DAY
/** A mail server may confirm one subscription a minute for an account: two devices switched on together, say. */
const TRY_AGAIN_AFTER = 70_000
const MOST_RETRIES = 3

const BLOCKED = 'This browser blocked background alerts. Check site settings, then try again.'
const NOT_STARTED = 'Alerts while Tavro is closed could not start. Try again later.'
const NOT_ENDED = 'Alerts while Tavro is closed could not be turned off here. They stop on their own within a week.'
const ENDED = 'Alerts while Tavro is closed have stopped working in this browser. Turn them off and on again.'

/** This browser and the server, as far as they concern one mailbox. */
export interface PushDevice {
  /** Whether the browser is subscribed at all, for whatever mailbox. */
  isSubscribed(): Promise<boolean>
  /** Nothing where such alerts cannot be had. */
  status(): Promise<PushStatus | undefined>
  enable(accounts: string[], publicKey: string): Promise<PushStatus>
  disable(): Promise<PushStatus>
  /** Does work for a mailbox while no other tab does any. */
  alone<T>(scope: string, work: () => Promise<T>): Promise<T>
  /** Gives up what the browser holds, for a new subscription. */
  forget(): Promise<void>
  /** Says how alerts are shown; nothing when there are none. */
  display(scope: string, prefs: Pick<PushDisplayPrefs, 'previews' | 'sound'> | null): void
}

/** What the user wants of them. */
export interface PushWish {
  scope: string
  lapsed: boolean
  shown: boolean
  /** Alerts are wanted, for these accounts. */
  wanted: boolean
  accounts: string[]
  previews: boolean
  sound: boolean
  /** What the user set, which may allow what was tried in vain before. */
  chosen: string
}

interface PushState {
  wish: PushWish
  /** Absent while nobody could tell. */
  status?: PushStatus
  busy: boolean
  /** The mail server confirms no more for now. */
  waiting: boolean
  error: string
}

type PushAction = 'enable' | 'disable'

/** What has to be done for the status to be as wished. */
export function pushAction(status: PushStatus, wish: Pick<PushWish, 'wanted' | 'accounts'>, now: number) {
  if (!wish.wanted) return status.enabled ? 'disable' : undefined
  const sameAccounts = JSON.stringify(status.accounts?.toSorted()) === JSON.stringify(wish.accounts.toSorted())
  return status.enabled && sameAccounts && !pushNeedsRenewal(status, now) ? undefined : 'enable'
}

function pushNeedsRenewal({ enabled, expires }: PushStatus, now: number): boolean {
  return enabled && expires !== undefined && Date.parse(expires) - now < PUSH_RENEW_WINDOW_MS
}

/** Subscribes, renews and ends, one after another. What failed is not tried again until the user changes something. */
export class PushSubscriptionStore extends Store<PushState> {
  readonly #device: PushDevice
  readonly #clock: Clock
  #attempted = ''
  #retries = 0
  /** The push service has dropped what the browser still holds. */
  #isDead = false
  #stopWaiting = () => {}

  constructor(device: PushDevice, wish: PushWish, clock = pageClock) {
    super({ wish, busy: false, waiting: false, error: '' })
    this.#device = device
    this.#clock = clock
    this.effect(
      () => [this.state.wish.lapsed, this.state.wish.shown, this.state.wish.wanted && !this.state.status],
      () => void this.#look(),
    )
    this.effect(
      () => [this.state.wish.chosen],
      () => {
        this.#attempted = ''
        this.#retries = 0
        this.set({ error: '' })
        return () => this.#stopWaiting()
      },
    )
    this.effect(
      () => [this.state.wish, this.state.status, this.state.busy, this.state.waiting],
      () => this.#decide(),
    )
  }

  /** Asks the server what it knows: at first, if there can be anything, and whenever the settings are opened. */
  async #look(): Promise<void> {
    const { wish, status: before, busy } = this.state
    if (wish.lapsed) return this.set({ status: undefined })
    if (busy || (before && !wish.shown)) return
    if (!wish.wanted && !wish.shown && !(await this.#device.isSubscribed())) return
    const status = await this.#device.status().catch(() => undefined)
    if (!status || this.state.busy || this.state.wish.lapsed || this.state.status !== before) return
    if (pushNeedsRenewal(status, Date.now())) this.#attempted = ''
    const hasEnded = before?.enabled && !status.enabled && Date.parse(before.expires!) > Date.now()
    if (!hasEnded || !this.state.wish.wanted) return this.set({ status })
    this.#isDead = true
    this.#attempted = this.#attempt('enable', status)
    this.set({ status, error: ENDED })
  }

  #decide(): void {
    const { wish, status, busy, waiting } = this.state
    if (busy || wish.lapsed || !wish.scope || !status?.available || !status.publicKey) return
    const { scope, wanted, previews, sound } = wish
    this.#device.display(scope, wanted ? { previews, sound } : null)
    const action = pushAction(status, wish, Date.now())
    const attempt = action && this.#attempt(action, status)
    if (attempt === this.#attempted) return
    this.#stopWaiting()
    if (waiting) this.set({ waiting: false })
    if (!attempt) return
    this.#attempted = attempt
    this.#run(action, status)
  }

  #attempt(action: PushAction, { publicKey }: PushStatus): string {
    const { wanted, accounts, scope } = this.state.wish
    return JSON.stringify([wanted, accounts, publicKey, scope, action])
  }

  async #run(action: PushAction, before: PushStatus): Promise<void> {
    const { wish } = this.state
    const publicKey = before.publicKey!
    this.set({ busy: true, error: '' })
    try {
      const status = await this.#device.alone(wish.scope, () => this.#carryOut(action, wish, publicKey))
      this.set({ busy: false, status: { publicKey, ...status } })
    } catch (error) {
      // The server ends what there was before it subscribes anew: nothing may be left.
      const status = (await this.#device.status().catch(() => undefined)) ?? { ...before, enabled: false }
      const waiting = this.#retries < MOST_RETRIES && isUnverified(error)
      this.set({ busy: false, status, waiting, error: waiting ? '' : failureWords(action, error) })
      if (waiting) this.#tryLater()
    }
  }

  async #carryOut(action: PushAction, wish: PushWish, publicKey: string): Promise<PushStatus> {
    const now = await this.#device.status().catch(() => undefined)
    // Every open tab learns of the user's choice; one of them has followed it already.
    if (now && !pushAction(now, wish, Date.now())) return now
    if (action === 'disable') return this.#device.disable()
    if (this.#isDead) await this.#device.forget()
    const status = await this.#device.enable(wish.accounts, publicKey)
    this.#isDead = false
    return status
  }

  #tryLater(): void {
    this.#retries++
    this.#stopWaiting = this.#clock.after(TRY_AGAIN_AFTER, () => {
      this.#attempted = ''
      this.set({ waiting: false })
    })
  }
}

function isUnverified(error: unknown): boolean {
  return error instanceof ApiError && error.code === 'PUSH_NOT_VERIFIED'
}

function failureWords(action: PushAction, error: unknown): string {
  if (action === 'disable') return NOT_ENDED
  return error instanceof DOMException && error.name === 'NotAllowedError' ? BLOCKED : NOT_STARTED
}
