import type { PushStatus } from '../../../../shared/accounts/push.ts'
import { ApiError } from '../../../api/request.ts'
import { type Clock, pageClock } from '../../../lib/clock.ts'
import { Store } from '../../../lib/store.ts'
import type { PushDisplayPrefs } from './push-display-prefs.ts'

const DAY_MS = 86_400_000
/** Subscriptions last for at most seven days. */
const PUSH_RENEW_WINDOW_MS = 3 * DAY_MS
/**
 * Some mail servers confirm only one subscription per minute and account, e.g. when two devices are set up at the same
 * time.
 */
const RETRY_DELAY_MS = 70_000
const MAX_RETRIES = 3

const BLOCKED = 'This browser blocked background alerts. Check site settings, then try again.'
const START_FAILED = 'Alerts while Tavro is closed could not start. Try again later.'
const STOP_FAILED = 'Alerts while Tavro is closed could not be turned off here. They stop on their own within a week.'
const SUBSCRIPTION_DROPPED =
  'Alerts while Tavro is closed have stopped working in this browser. Turn them off and on again.'

/** The functions of the browser and the server that the store needs for one mailbox. */
export interface PushDevice {
  /** Whether the browser has a push subscription, for any mailbox. */
  isSubscribed(): Promise<boolean>
  /** Returns undefined if push messages aren't supported. */
  status(): Promise<PushStatus | undefined>
  enable(accounts: string[], publicKey: string): Promise<PushStatus>
  disable(): Promise<PushStatus>
  /** Runs a task for a mailbox while no other tab does. */
  runExclusively<T>(scope: string, task: () => Promise<T>): Promise<T>
  /** Removes the browser's subscription, so that a new one can be created. */
  unsubscribe(): Promise<void>
  /** Stores how alerts are displayed. Null if they are turned off. */
  storeDisplayPrefs(scope: string, prefs: Pick<PushDisplayPrefs, 'previews' | 'sound'> | null): void
}

/** The user's settings for alerts while Tavro is closed. */
export interface PushSettings {
  scope: string
  expired: boolean
  isSettingsOpen: boolean
  /** Whether the user has turned on the alerts and they can be delivered. */
  isWanted: boolean
  accounts: string[]
  previews: boolean
  sound: boolean
  /** Changes with the user's settings. After a change, failed actions are tried again. */
  choiceKey: string
}

interface PushState {
  settings: PushSettings
  /** Undefined until the server has returned it. */
  status?: PushStatus
  busy: boolean
  /** Whether the mail server is limiting confirmations and a retry is scheduled. */
  isRetrying: boolean
  error: string
}

type PushAction = 'enable' | 'disable'

/** Returns the action that is needed to bring the subscription in line with the settings. */
export function pushAction(status: PushStatus, settings: Pick<PushSettings, 'isWanted' | 'accounts'>, now: number) {
  if (!settings.isWanted) return status.enabled ? 'disable' : undefined
  const sameAccounts = JSON.stringify(status.accounts?.toSorted()) === JSON.stringify(settings.accounts.toSorted())
  return status.enabled && sameAccounts && !pushNeedsRenewal(status, now) ? undefined : 'enable'
}

function pushNeedsRenewal({ enabled, expires }: PushStatus, now: number): boolean {
  return enabled && expires !== undefined && Date.parse(expires) - now < PUSH_RENEW_WINDOW_MS
}

/**
 * Keeps the push subscription of a mailbox in line with the user's settings. Failed actions aren't repeated until the
 * settings change.
 */
export class PushSubscriptionStore extends Store<PushState> {
  readonly #device: PushDevice
  readonly #clock: Clock
  #lastAttempt = ''
  #retries = 0
  /** Whether the push service has dropped the subscription that the browser still has. */
  #isDropped = false
  #cancelRetry = () => {}

  constructor(device: PushDevice, settings: PushSettings, clock = pageClock) {
    super({ settings, busy: false, isRetrying: false, error: '' })
    this.#device = device
    this.#clock = clock
    this.effect(
      () => [
        this.state.settings.expired,
        this.state.settings.isSettingsOpen,
        this.state.settings.isWanted && !this.state.status,
      ],
      () => void this.#loadStatus(),
    )
    this.effect(
      () => [this.state.settings.choiceKey],
      () => {
        this.#lastAttempt = ''
        this.#retries = 0
        this.set({ error: '' })
        return () => this.#cancelRetry()
      },
    )
    this.effect(
      () => [this.state.settings, this.state.status, this.state.busy, this.state.isRetrying],
      () => this.#sync(),
    )
  }

  /**
   * Loads the status from the server: initially, if there may be a subscription, and whenever the settings are opened.
   */
  async #loadStatus(): Promise<void> {
    const { settings, status: previous, busy } = this.state
    if (settings.expired) return this.set({ status: undefined })
    if (busy || (previous && !settings.isSettingsOpen)) return
    if (!settings.isWanted && !settings.isSettingsOpen && !(await this.#device.isSubscribed())) return
    const status = await this.#device.status().catch(() => undefined)
    if (!status || this.state.busy || this.state.settings.expired || this.state.status !== previous) return
    if (pushNeedsRenewal(status, Date.now())) this.#lastAttempt = ''
    const wasDropped = previous?.enabled && !status.enabled && Date.parse(previous.expires!) > Date.now()
    if (!wasDropped || !this.state.settings.isWanted) return this.set({ status })
    this.#isDropped = true
    this.#lastAttempt = this.#attemptKey('enable', status)
    this.set({ status, error: SUBSCRIPTION_DROPPED })
  }

  #sync(): void {
    const { settings, status, busy, isRetrying } = this.state
    if (busy || settings.expired || !settings.scope || !status?.available || !status.publicKey) return
    const { scope, isWanted, previews, sound } = settings
    this.#device.storeDisplayPrefs(scope, isWanted ? { previews, sound } : null)
    const action = pushAction(status, settings, Date.now())
    const attempt = action && this.#attemptKey(action, status)
    if (attempt === this.#lastAttempt) return
    this.#cancelRetry()
    if (isRetrying) this.set({ isRetrying: false })
    if (!attempt) return
    this.#lastAttempt = attempt
    this.#perform(action, status)
  }

  #attemptKey(action: PushAction, { publicKey }: PushStatus): string {
    const { isWanted, accounts, scope } = this.state.settings
    return JSON.stringify([isWanted, accounts, publicKey, scope, action])
  }

  async #perform(action: PushAction, previous: PushStatus): Promise<void> {
    const { settings } = this.state
    const publicKey = previous.publicKey!
    this.set({ busy: true, error: '' })
    try {
      const status = await this.#device.runExclusively(settings.scope, () => this.#execute(action, settings, publicKey))
      this.set({ busy: false, status: { publicKey, ...status } })
    } catch (error) {
      // The server removes the previous subscription before it creates a new one, so there may be none now.
      const status = (await this.#device.status().catch(() => undefined)) ?? { ...previous, enabled: false }
      const isRetrying = this.#retries < MAX_RETRIES && isUnverified(error)
      this.set({ busy: false, status, isRetrying, error: isRetrying ? '' : failureMessage(action, error) })
      if (isRetrying) this.#scheduleRetry()
    }
  }

  async #execute(action: PushAction, settings: PushSettings, publicKey: string): Promise<PushStatus> {
    const current = await this.#device.status().catch(() => undefined)
    // All open tabs react to a change of the settings. Another one may already have applied it.
    if (current && !pushAction(current, settings, Date.now())) return current
    if (action === 'disable') return this.#device.disable()
    if (this.#isDropped) await this.#device.unsubscribe()
    const status = await this.#device.enable(settings.accounts, publicKey)
    this.#isDropped = false
    return status
  }

  #scheduleRetry(): void {
    this.#retries++
    this.#cancelRetry = this.#clock.after(RETRY_DELAY_MS, () => {
      this.#lastAttempt = ''
      this.set({ isRetrying: false })
    })
  }
}

function isUnverified(error: unknown): boolean {
  return error instanceof ApiError && error.code === 'PUSH_NOT_VERIFIED'
}

function failureMessage(action: PushAction, error: unknown): string {
  if (action === 'disable') return STOP_FAILED
  return error instanceof DOMException && error.name === 'NotAllowedError' ? BLOCKED : START_FAILED
}
