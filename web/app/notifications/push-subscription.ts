import { useEffect, useState } from 'react'
import type { PushStatus } from '../../../shared/push.ts'
import type { PublicSession } from '../../../shared/session.ts'
import { ApiError } from '../../api/request.ts'
import { type Clock, pageClock } from '../../lib/clock.ts'
import { Store } from '../../lib/store.ts'
import { useStore } from '../../lib/use-store.ts'
import { currentPushSubscription, disablePush, enablePush, fetchPushStatus, pushSupported } from './push-calls.ts'
import { storePushDisplayPrefs } from './push-display-prefs.ts'

const DAY = 86_400_000
/** The server grants seven days at most. */
const PUSH_RENEW_WINDOW_MS = 3 * DAY
/** A mail server may confirm one subscription a minute for an account: two devices switched on together, say. */
const TRY_AGAIN_AFTER = 70_000
const MOST_RETRIES = 3

const UPDATING = 'Updating alerts while Tavro is closed...'
const ON = 'Alerts while Tavro is closed are on for this browser.'
const BLOCKED = 'This browser blocked background alerts. Check site settings, then try again.'
const NOT_STARTED = 'Alerts while Tavro is closed could not start. Try again later.'
const NOT_ENDED = 'Alerts while Tavro is closed could not be turned off here. They stop on their own within a week.'
const ENDED = 'Alerts while Tavro is closed have ended for this browser. Turn them off and on again.'

/** What the user has chosen about a mailbox, as far as it concerns these alerts. */
export interface PushChoice {
  /** The `pushScope` of the mailbox; empty until it is known. */
  scope: string
  prefs: { enabled: boolean; accounts: string[]; previews: boolean; sound: boolean; closed?: boolean }
  permission: NotificationPermission
  /** The sign-in has ended. */
  lapsed: boolean
  /** The settings can be seen: they should tell what the server knows by now. */
  shown: boolean
}

/** What the settings say of the alerts that come while Tavro is closed. */
export interface ClosedAlerts {
  /** Both this browser and the server can do it. */
  available: boolean
  busy: boolean
  status: string
  error: string
}

/** Keeps this browser subscribed for a mailbox just as its user wishes, and tells how that goes. */
export function usePushSubscription(session: PublicSession, choice: PushChoice): ClosedAlerts {
  const [subscription] = useState(() => new PushSubscriptionStore(session, wishOf(session, choice)))
  const wish = JSON.stringify(wishOf(session, choice))
  useEffect(() => subscription.start(), [subscription])
  // Sessions and preferences are often told anew, mostly with the same content.
  useEffect(() => subscription.set({ wish: JSON.parse(wish) }), [subscription, wish])
  const { wish: followed, status, busy, waiting, error } = useStore(subscription, (state) => state)
  const isOn = followed.wanted && status?.enabled === true
  return { available: status?.available === true, busy, status: busy || waiting ? UPDATING : isOn ? ON : '', error }
}

interface Wish {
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

function wishOf({ accounts }: PublicSession, { scope, prefs, permission, lapsed, shown }: PushChoice): Wish {
  const { enabled, closed = false, previews, sound } = prefs
  const own = accounts.map(({ id }) => id).filter((id) => prefs.accounts.includes(id))
  const wanted = closed && enabled && permission === 'granted' && own.length > 0 && !lapsed
  const chosen = JSON.stringify([closed, enabled, prefs.accounts])
  return { scope, lapsed, shown, wanted, accounts: own, previews, sound, chosen }
}

interface PushState {
  wish: Wish
  /** Absent while nobody could tell. */
  status?: PushStatus
  busy: boolean
  /** The mail server confirms no more for now. */
  waiting: boolean
  error: string
}

type PushAction = 'enable' | 'disable'

/** What has to be done for the status to be as wished. */
export function pushAction(status: PushStatus, wish: Pick<Wish, 'wanted' | 'accounts'>, now: number) {
  if (!wish.wanted) return status.enabled ? 'disable' : undefined
  const sameAccounts = JSON.stringify(status.accounts?.toSorted()) === JSON.stringify(wish.accounts.toSorted())
  return status.enabled && sameAccounts && !pushNeedsRenewal(status, now) ? undefined : 'enable'
}

export function pushNeedsRenewal({ enabled, expires }: PushStatus, now: number): boolean {
  return enabled && expires !== undefined && Date.parse(expires) - now < PUSH_RENEW_WINDOW_MS
}

/** Subscribes, renews and ends, one after another. What failed is not tried again until the user changes something. */
export class PushSubscriptionStore extends Store<PushState> {
  readonly #session: PublicSession
  readonly #clock: Clock
  #attempted = ''
  #retries = 0
  /** The push service has dropped what the browser still holds. */
  #isDead = false
  #stopWaiting = () => {}

  constructor(session: PublicSession, wish: Wish, clock = pageClock) {
    super({ wish, busy: false, waiting: false, error: '' })
    this.#session = session
    this.#clock = clock
    this.effect(
      () => [this.state.wish.lapsed, this.state.wish.shown],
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
      () => void this.#decide(),
    )
  }

  /** Asks the server what it knows: at first, and whenever the settings are opened. */
  async #look(): Promise<void> {
    const { wish, status: before, busy } = this.state
    if (wish.lapsed) return this.set({ status: undefined })
    if (busy || (before && !wish.shown)) return
    const status = await this.#read()
    if (!status || this.state.busy || this.state.wish.lapsed || this.state.status !== before) return
    if (pushNeedsRenewal(status, Date.now())) this.#attempted = ''
    const hasEnded = before?.enabled && !status.enabled && Date.parse(before.expires!) > Date.now()
    if (!hasEnded || !this.state.wish.wanted) return this.set({ status })
    this.#isDead = true
    this.#attempted = this.#attempt('enable', status)
    this.set({ status, error: ENDED })
  }

  async #read(): Promise<PushStatus | undefined> {
    if (!pushSupported()) return undefined
    const subscription = await currentPushSubscription()
    const status = await fetchPushStatus(this.#session, subscription?.endpoint ?? '').catch(() => undefined)
    return status && { ...status, enabled: status.enabled && subscription !== null }
  }

  #decide(): void {
    const { wish, status, busy, waiting } = this.state
    if (busy || wish.lapsed || !wish.scope || !status?.available || !status.publicKey) return
    const { scope, wanted, previews, sound } = wish
    const { connectionId } = this.#session
    storePushDisplayPrefs(scope, wanted ? { previews, sound, connectionId: connectionId || 'default' } : null)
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
    const { accounts } = this.state.wish
    const publicKey = before.publicKey!
    this.set({ busy: true, error: '' })
    try {
      if (action === 'enable' && this.#isDead) await (await currentPushSubscription())?.unsubscribe()
      const work = action === 'enable' ? enablePush(this.#session, accounts, publicKey) : disablePush(this.#session)
      const status = await work
      if (action === 'enable') this.#isDead = false
      this.set({ busy: false, status: { publicKey, ...status } })
    } catch (error) {
      // The server ends what there was before it subscribes anew: nothing may be left.
      const status = (await this.#read()) ?? { ...before, enabled: false }
      const waiting = this.#retries < MOST_RETRIES && isUnverified(error)
      this.set({ busy: false, status, waiting, error: waiting ? '' : failureWords(action, error) })
      if (waiting) this.#tryLater()
    }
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
