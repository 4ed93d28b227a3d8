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
import { inOneTab, Seen } from './background-job.ts'
import { hasNotificationFocus } from './focus-lock.ts'
import { showMailNotification } from './mail-notice.ts'
import type { NotificationPrefs } from './preferences.ts'

/** What a watch for one mailbox needs to know. */
export interface Watch {
  scope: string
  accounts: string[]
  connection: Pick<PublicSession, 'connectionId' | 'connectionVersion'>
  /** Read whenever they count: a changed choice must not cost what comes meanwhile. */
  prefs(): NotificationPrefs
  /** Without notifications only the sound is played. */
  show: boolean
  signal: AbortSignal
  report(status: string): void
}

const PAUSE = 30_000
const PAUSE_FOR_MORE = 1000
/** Clocks differ a little. */
const EARLY = 60_000
/** For so long a tab goes on where another one has ended. What came before that is no news. */
const HANDED_ON = 5 * 60_000

/** Tells of new mail until the signal fires, in one tab for all. What is there already is never told. */
export function watchNewMail(watch: Watch): Promise<void> {
  const { scope, show, signal, report } = watch
  const isAllowed = () => !show || Notification.permission === 'granted'
  return inOneTab(`tavro-notifications:${scope}`, signal, async () => {
    let target: NotificationTarget | undefined
    try {
      target = show ? await ensureNotificationWorker() : undefined
    } catch (error) {
      if (!signal.aborted) report(errorMessage(error, 'Notification delivery is unavailable.'))
      return
    }
    const news = new NewMail(watch, target)
    while (!signal.aborted && isAllowed()) {
      const { failed, hasMore } = await news.look()
      if (signal.aborted) break
      report(
        failed
          ? 'Some mail updates could not load. Retrying automatically.'
          : 'Watching for new inbox mail while Tavro is open.',
      )
      await pause(pageClock, hasMore && !failed ? PAUSE_FOR_MORE : PAUSE, signal).catch(() => {})
    }
    if (signal.aborted) news.end()
    else report('Notifications are blocked in your browser settings.')
  })
}

class NewMail {
  readonly #watch: Watch
  readonly #target: NotificationTarget | undefined
  readonly #api
  readonly #start: number
  /** How far each account was read. */
  readonly #states: Map<string, string>
  readonly #seen = new Seen()

  constructor(watch: Watch, target: NotificationTarget | undefined) {
    const { connectionId, connectionVersion } = watch.connection
    this.#watch = watch
    this.#target = target
    this.#api = connectionApi(connectionId, connectionVersion)
    const { time, states } = readStoredObject(this.#key)
    const isRecent = typeof time === 'number' && Date.now() - time < HANDED_ON
    this.#start = isRecent ? time : Date.now()
    const known = Object.entries(isRecent && isObject(states) ? states : {})
    this.#states = new Map(known.filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
  }

  /** Where the next tab finds how far this one has read. */
  get #key(): string {
    return `tavro:mail-watch:v1:${this.#watch.scope}`
  }

  /** Nobody wants to hear of new mail any more: what comes from now on is no news later. */
  end(): void {
    writeStored(this.#key, null)
  }

  /** Asks each account once, one after the other. */
  async look(): Promise<{ failed: boolean; hasMore: boolean }> {
    const { accounts, signal } = this.#watch
    let failed = false
    let hasMore = false
    for (const accountId of accounts) {
      if (signal.aborted) break
      try {
        hasMore = (await this.#lookInto(accountId)) || hasMore
      } catch (error) {
        // It is asked again from where it was read to. Of an account with shared files alone there is no mail to tell.
        failed ||= !(error instanceof ApiError && error.status === 403)
      }
    }
    return { failed, hasMore }
  }

  /** Whether more waits there. */
  async #lookInto(accountId: string): Promise<boolean> {
    const { signal } = this.#watch
    const asked = withParameters('mail-notifications', { accountId, state: this.#states.get(accountId) })
    const batch = await this.#api.api(asked, { signal })
    const fresh = this.#fresh(accountId, batch)
    if (fresh.length > 0) await this.#tell(accountId, fresh)
    for (const { id } of batch.items) this.#seen.add(`${accountId}:${id}`)
    this.#states.set(accountId, batch.state)
    if (!signal.aborted)
      writeStored(this.#key, JSON.stringify({ time: Date.now(), states: Object.fromEntries(this.#states) }))
    return batch.hasMore
  }

  #fresh(accountId: string, { reset, items }: MailNotificationBatch): NewMailItem[] {
    if (reset) return []
    return items.filter(
      ({ id, receivedAt }) =>
        !this.#seen.has(`${accountId}:${id}`) && Date.parse(receivedAt ?? '') >= this.#start - EARLY,
    )
  }

  async #tell(accountId: string, items: NewMailItem[]): Promise<void> {
    const { scope, signal } = this.#watch
    const prefs = this.#watch.prefs()
    if (this.#target && (prefs.whileActive || !(await hasNotificationFocus(scope)))) {
      await showMailNotification(this.#target, scope, accountId, items, prefs)
      if (signal.aborted) await closeScopeNotifications(scope, 'mail')
    } else if (prefs.sound) await playAlertSound('mail')
  }
}
