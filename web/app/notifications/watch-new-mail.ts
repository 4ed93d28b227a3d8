import type { PublicSession } from '../../../shared/accounts/session.ts'
import { isObject } from '../../../shared/lib/json.ts'
import type { MailNotificationBatch, NewMailItem } from '../../../shared/mail/notifications.ts'
import { ApiError, connectionApi, withParameters } from '../../api/request.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { pageClock, pause } from '../../lib/clock.ts'
import { errorMessage } from '../../lib/error-message.ts'
import {
  closeScopeNotifications,
  ensureNotificationWorker,
  type NotificationTarget,
} from '../../lib/notification-target.ts'
import { playAlertSound } from './alert-sounds.ts'
import { hasNotificationFocus } from './focus-lock.ts'
import { showMailNotification } from './mail-notice.ts'
import type { NotificationPrefs } from './preferences.ts'
import { RecentKeys } from './recent-keys.ts'
import { runInOneTab } from './run-in-one-tab.ts'

/** The options for watching one mailbox. */
export interface WatchOptions {
  scope: string
  accounts: string[]
  connection: Pick<PublicSession, 'connectionId' | 'connectionVersion'>
  /** A function, so that a changed setting applies without restarting the watch, which could miss new items. */
  prefs(): NotificationPrefs
  /** Whether to show notifications. Otherwise only the sound is played. */
  show: boolean
  signal: AbortSignal
  report(status: string): void
}

const POLL_INTERVAL_MS = 30_000
const NEXT_BATCH_DELAY_MS = 1000
/** Allows for differences between the clocks. */
const CLOCK_TOLERANCE_MS = 60_000
/**
 * How long another tab can continue where the previous one stopped. After that, mail that has arrived in between isn't
 * reported.
 */
const HANDOVER_MS = 5 * 60_000

/**
 * Reports new mail until the signal is aborted. Only one tab does this at a time. Mail that has already arrived isn't
 * reported.
 */
export function watchNewMail(options: WatchOptions): Promise<void> {
  const { scope, show, signal, report } = options
  const isAllowed = () => !show || Notification.permission === 'granted'
  return runInOneTab(`tavro-notifications:${scope}`, signal, async () => {
    let target: NotificationTarget | undefined
    try {
      target = show ? await ensureNotificationWorker() : undefined
    } catch (error) {
      if (!signal.aborted) report(errorMessage(error, 'Notification delivery is unavailable.'))
      return
    }
    const watcher = new MailWatcher(options, target)
    while (!signal.aborted && isAllowed()) {
      const { failed, hasMore } = await watcher.checkAccounts()
      if (signal.aborted) break
      report(
        failed
          ? 'Some mail updates could not load. Retrying automatically.'
          : 'Watching for new inbox mail while Tavro is open.',
      )
      await pause(pageClock, hasMore && !failed ? NEXT_BATCH_DELAY_MS : POLL_INTERVAL_MS, signal).catch(() => {})
    }
    if (signal.aborted) watcher.stop()
    else report('Notifications are blocked in your browser settings.')
  })
}

class MailWatcher {
  readonly #options: WatchOptions
  readonly #target: NotificationTarget | undefined
  readonly #api
  readonly #start: number
  /** The last known state of each account. */
  readonly #states: Map<string, string>
  readonly #recentMessages = new RecentKeys()

  constructor(options: WatchOptions, target: NotificationTarget | undefined) {
    const { connectionId, connectionVersion } = options.connection
    this.#options = options
    this.#target = target
    this.#api = connectionApi(connectionId, connectionVersion)
    const { time, states } = readStoredObject(this.#key)
    const isRecent = typeof time === 'number' && Date.now() - time < HANDOVER_MS
    this.#start = isRecent ? time : Date.now()
    const savedStates = Object.entries(isRecent && isObject(states) ? states : {})
    this.#states = new Map(savedStates.filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
  }

  /** The storage key of the states, with which the next tab continues. */
  get #key(): string {
    return `tavro:mail-watch:v1:${this.#options.scope}`
  }

  /** Removes the stored states, so that mail arriving from now on isn't reported later. */
  stop(): void {
    writeStored(this.#key, null)
  }

  /** Checks all accounts once, one after the other. */
  async checkAccounts(): Promise<{ failed: boolean; hasMore: boolean }> {
    const { accounts, signal } = this.#options
    let failed = false
    let hasMore = false
    for (const accountId of accounts) {
      if (signal.aborted) break
      try {
        hasMore = (await this.#checkAccount(accountId)) || hasMore
      } catch (error) {
        // The next check continues from the same state. 403 means that the account only shares files.
        failed ||= !(error instanceof ApiError && error.status === 403)
      }
    }
    return { failed, hasMore }
  }

  /** Returns whether there are more changes to load. */
  async #checkAccount(accountId: string): Promise<boolean> {
    const { signal } = this.#options
    const path = withParameters('mail-notifications', { accountId, state: this.#states.get(accountId) })
    const batch = await this.#api.api(path, { signal })
    const newItems = this.#filterNew(accountId, batch)
    if (newItems.length > 0) await this.#notify(accountId, newItems)
    for (const { id } of batch.items) this.#recentMessages.add(`${accountId}:${id}`)
    this.#states.set(accountId, batch.state)
    if (!signal.aborted)
      writeStored(this.#key, JSON.stringify({ time: Date.now(), states: Object.fromEntries(this.#states) }))
    return batch.hasMore
  }

  #filterNew(accountId: string, { reset, items }: MailNotificationBatch): NewMailItem[] {
    if (reset) return []
    return items.filter(
      ({ id, receivedAt }) =>
        !this.#recentMessages.has(`${accountId}:${id}`) &&
        Date.parse(receivedAt ?? '') >= this.#start - CLOCK_TOLERANCE_MS,
    )
  }

  async #notify(accountId: string, items: NewMailItem[]): Promise<void> {
    const { scope, signal } = this.#options
    const prefs = this.#options.prefs()
    if (this.#target && (prefs.whileActive || !(await hasNotificationFocus(scope)))) {
      await showMailNotification(this.#target, scope, accountId, items, prefs)
      if (signal.aborted) await closeScopeNotifications(scope, 'mail')
    } else if (prefs.sound) await playAlertSound('mail')
  }
}
