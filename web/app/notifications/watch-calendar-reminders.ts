/*
 * Turns the calendar alerts of a stream into broadcasts to the page, system notifications and
 * sounds. One tab per scope holds the watch: each alert is validated, checked against recent ones
 * and put in a queue, which loads its details before showing it. Alongside, a loop keeps the
 * notifications that are already visible in line with their events. Aborting the signal ends both,
 * and the watch finishes only after the queue has drained.
 */
import type { AlertDetail } from '../../../shared/calendar/reminders.ts'
import { fetchCalendarAlertDetail } from '../../api/reminder-detail.ts'
import {
  broadcastReminder,
  type CalendarReminderNotice,
  calendarNoticeOf,
  reminderKey,
} from '../../api/reminder-notices.ts'
import { ApiError } from '../../api/request.ts'
import { pageClock, pause } from '../../lib/clock.ts'
import {
  closeScopeNotifications,
  ensureNotificationWorker,
  type NotificationTarget,
  newNotificationOptions,
  notificationIcon,
  notificationTagPrefix,
} from '../../lib/notification-target.ts'
import { sha256 } from '../../lib/sha256.ts'
import { playAlertSound } from './alert-sounds.ts'
import { subscribeCalendarAlerts } from './calendar-alerts.ts'
import { hasNotificationFocus } from './focus-lock.ts'
import type { NotificationText } from './mail-notice.ts'
import { RecentKeys } from './recent-keys.ts'
import { restoreShownReminders } from './reminders-before-reload.ts'
import { runInOneTab } from './run-in-one-tab.ts'
import type { WatchOptions } from './watch-new-mail.ts'

const REFRESH_INTERVAL_MS = 60_000
const REFRESH_BATCH_SIZE = 50
/**
 * Includes the reminder that is being shown, not just the waiting ones.
 */
const MAX_QUEUED = 100
/**
 * Consecutive streams can report the same reminder twice. If an event was moved, its reminder comes again, but later
 * than this.
 */
const DUPLICATE_WINDOW_MS = 2 * 60_000
const MAX_TEXT_LENGTH = 240
/**
 * The server sends each reminder only once, so it must not get lost while the mail server is unavailable for a minute.
 */
const RETRY_DELAYS_MS = [2000, 8000, 20_000, 40_000]

/** Shows due reminders until the signal is aborted. Only one tab does this at a time. */
export function watchCalendarReminders(options: WatchOptions): Promise<void> {
  const { scope, show, signal } = options
  const showAgain = async (notice: CalendarReminderNotice) => {
    const about = await loadReminderDetail(notice, options)
    if (about.item) broadcastReminder({ due: { notice, about } })
  }
  // Runs beside the watch and outside the one-tab limit. A failure here must not stop new
  // reminders, so it is ignored.
  void restoreShownReminders(options, showAgain).catch(() => {})
  return runInOneTab(`tavro-calendar-notifications:${scope}`, signal, async () => {
    const target = show ? await ensureNotificationWorker() : undefined
    // The signal can be aborted while the worker is being prepared. `run` relies on this check,
    // because an abort event that has already fired would never reach its listener.
    if (!signal.aborted) await new ReminderWatcher(options, target).run()
  })
}

class ReminderWatcher {
  readonly #options: WatchOptions
  readonly #target: NotificationTarget | undefined
  readonly #recentReminders = new RecentKeys(DUPLICATE_WINDOW_MS)
  /** With the times at which they were due. After an interruption, the server sends some of them again. */
  readonly #received = new RecentKeys()
  /** Reminders are shown one after the other. */
  #queue = Promise.resolve()
  #queuedCount = 0
  #ready = false
  #refreshFailed = false

  constructor(options: WatchOptions, target: NotificationTarget | undefined) {
    this.#options = options
    this.#target = target
  }

  /**
   * Resolves only after an abort. Subscribing and adding the abort listener happen without an
   * await in between, so no abort is missed.
   */
  async run(): Promise<void> {
    const { accounts, show, signal } = this.#options
    const { connectionId, connectionVersion } = this.#options.connection
    const setReady = (isReady: boolean) => {
      this.#ready = isReady
      this.#report()
    }
    const unsubscribe = subscribeCalendarAlerts({
      ...{ accounts, connectionId, connectionVersion },
      // Without notifications, these are all accounts.
      selected: show,
      since: Date.now(),
      ready: () => setReady(true),
      error: () => setReady(false),
      notice: (data) => this.#enqueue(data),
    })
    const stopped = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    await Promise.all([stopped.then(unsubscribe), this.#target && this.#refreshRegularly(this.#target)])
    // Lets the reminder in progress finish its own cleanup before the watch counts as ended.
    await this.#queue
  }

  /**
   * A lost connection takes precedence over a failed refresh, since no new reminders arrive during
   * it.
   */
  #report(): void {
    if (this.#options.signal.aborted) return
    const status = this.#refreshFailed
      ? 'Some reminder updates could not load. Retrying automatically.'
      : 'Listening for calendar reminders while Tavro is open.'
    this.#options.report(this.#ready ? status : 'Calendar reminder connection interrupted. Reconnecting automatically.')
  }

  #enqueue(data: Record<string, unknown>): void {
    const { scope, accounts, signal } = this.#options
    const notice = calendarNoticeOf({ ...data, kind: 'calendar', scope }, scope, accounts)
    // Notices over the limit are dropped before their keys are recorded, so they can still be
    // shown if the server sends them again.
    if (!notice || signal.aborted || this.#queuedCount >= MAX_QUEUED) return
    const key = reminderKey(notice)
    // Without the occurrence, since a snoozed reminder of a series is sent for several at the same time.
    const keyWithTime = JSON.stringify([notice.accountId, notice.id, notice.alertId, data.time])
    // The first check catches the same reminder within two minutes, whatever its due time. The
    // second catches a later repeat with the same due time: sent again after ten minutes, it is
    // dropped, but with a new time it passes both.
    const isRepeated = this.#recentReminders.has(key) || this.#received.has(keyWithTime)
    // Without a time, the key would end in null and match later notices that have no time either.
    if (data.time !== undefined) this.#received.add(keyWithTime)
    if (isRepeated) return
    this.#recentReminders.add(key)
    this.#queuedCount++
    // The catch keeps the chain resolved, because a rejected queue would skip all reminders added
    // after it.
    this.#queue = this.#queue
      .then(() => this.#notify(notice, key))
      .catch(() => {
        if (signal.aborted) return
        // Forgetting both keys gives the reminder another chance if it is sent again.
        this.#recentReminders.delete(key)
        this.#received.delete(keyWithTime)
        this.#options.report('A calendar reminder could not be opened. Check your connection.')
      })
      .finally(() => this.#queuedCount--)
  }

  async #notify(notice: CalendarReminderNotice, key: string): Promise<void> {
    const { scope, signal } = this.#options
    if (signal.aborted) return
    const detail = await loadReminderDetail(notice, this.#options)
    if (signal.aborted || !detail.item) return
    // Read after the details have loaded, which can take over a minute with retries, so that the
    // current settings apply.
    const { previews, sound, whileActive, enabled, calendars } = this.#options.prefs()
    // Checked for each reminder, since the permission can be withdrawn during the watch.
    const allowedTarget = Notification.permission === 'granted' ? this.#target : undefined
    const isInUse = await hasNotificationFocus(scope)
    const isDisabled = enabled && calendars !== undefined && !calendars.includes(notice.accountId)
    // The page shows the reminder itself if it is in use or if no system notification is possible.
    // A list of calendars without this account prevents that, while an undefined list allows every
    // account.
    if ((isInUse || !allowedTarget) && !isDisabled) broadcastReminder({ due: { notice, about: detail } })
    const target = whileActive || !isInUse ? allowedTarget : undefined
    // Plays even if no notification follows. If it couldn't play, the notification below isn't
    // silent, so the system sound can take its place.
    const hasPlayed = sound && (await playAlertSound('calendar'))
    if (!target) return
    const { title, body } = calendarReminderText(detail, previews)
    await target.showNotification(title, {
      body,
      tag: notificationTagPrefix(scope, 'calendar') + (await sha256(key)),
      ...newNotificationOptions(),
      data: notice,
      silent: !sound || hasPlayed,
    })
    // An abort while the notification was being created would otherwise leave it on screen.
    if (signal.aborted) await closeScopeNotifications(scope, 'calendar')
  }

  /** Updates the visible reminders when their events change, and closes those that no longer apply. */
  async #refreshRegularly(target: NotificationTarget): Promise<void> {
    const { signal } = this.#options
    let cursor = 0
    while (!signal.aborted) {
      // After an error the cursor stays where it was, so the next round tries the same batch
      // again.
      const refreshed = await refreshShownReminders(target, this.#options, cursor).catch(() => ({ cursor, failed: 1 }))
      cursor = refreshed.cursor
      const failed = refreshed.failed > 0
      if (failed !== this.#refreshFailed) {
        this.#refreshFailed = failed
        this.#report()
      }
      // A rejected pause is ignored, so an abort ends the loop through its condition and `run`
      // doesn't fail.
      await pause(pageClock, REFRESH_INTERVAL_MS, signal).catch(() => {})
    }
  }
}

/**
 * With previews off, neither the title nor the location of the event appears in the notification.
 */
function calendarReminderText(detail: AlertDetail, previews: boolean): NotificationText {
  if (!previews || !detail.item) return { title: 'Calendar reminder', body: 'Open Tavro to view your schedule.' }
  const title = detail.item.title.slice(0, MAX_TEXT_LENGTH)
  if (detail.kind === 'task') return { title, body: 'Task reminder' }
  return { title, body: detail.item.location.slice(0, MAX_TEXT_LENGTH) || 'Event reminder' }
}

/** Updates a batch of the visible reminders. The cursor is the start of the next batch. */
async function refreshShownReminders(
  target: NotificationTarget,
  options: Pick<WatchOptions, 'scope' | 'accounts' | 'connection' | 'prefs' | 'signal'>,
  cursor: number,
): Promise<{ cursor: number; failed: number }> {
  const { scope, signal } = options
  const notifications = await target.getNotifications()
  const reminders = notifications.filter(({ tag }) => tag.startsWith(notificationTagPrefix(scope, 'calendar')))
  if (reminders.length === 0 || signal.aborted) return { cursor: 0, failed: 0 }
  // Reminders may have been closed since the last round: a cursor of 100 with 40 left starts at
  // 20.
  const from = cursor % reminders.length
  // Wraps around the end, so every reminder gets its turn. With 120 reminders, the batches start
  // at 0, 50 and 100, and the third covers 100 to 119 and then 0 to 29, which makes the next
  // cursor 30.
  const batch = [...reminders.slice(from), ...reminders.slice(0, from)].slice(0, REFRESH_BATCH_SIZE)
  let failed = 0
  for (const notification of batch) {
    if (signal.aborted) break
    // One failure doesn't keep the rest of the batch from being refreshed.
    await refreshReminder(target, notification, options).catch(() => {
      if (!signal.aborted) failed++
    })
  }
  return { cursor: (from + batch.length) % reminders.length, failed }
}

async function refreshReminder(
  target: NotificationTarget,
  notification: Notification,
  { scope, accounts, connection, prefs, signal }: Parameters<typeof refreshShownReminders>[1],
): Promise<void> {
  const notice = calendarNoticeOf(notification.data, scope, accounts)
  const detail = notice && (await reminderDetail(notice, { connection, signal }))
  // Also closes notifications whose data is no longer a valid notice for the watched accounts.
  // Errors other than 403 and 404 are thrown before this, so an outage doesn't close anything.
  if (!detail?.item) return notification.close()
  const { title, body } = calendarReminderText(detail, prefs().previews)
  // Showing an unchanged reminder again would only replace it with itself.
  if (title === notification.title && body === notification.body) return
  const { tag } = notification
  // The same tag replaces the visible notification instead of adding a second one.
  await target.showNotification(title, { body, tag, icon: notificationIcon(), data: notice, silent: true })
}

type RequestContext = Pick<WatchOptions, 'connection' | 'signal'>

/**
 * Loads the details of a reminder. `item` is null if the reminder no longer applies or the user can't see the event.
 */
export async function reminderDetail(
  notice: CalendarReminderNotice,
  { connection, signal }: RequestContext,
): Promise<AlertDetail> {
  const { connectionId, connectionVersion } = connection
  try {
    return await fetchCalendarAlertDetail(notice, 'notify', signal, connectionId, connectionVersion)
  } catch (error) {
    // Counts as an answer rather than a failure, so it isn't retried.
    if (error instanceof ApiError && [403, 404].includes(error.status)) return { item: null }
    throw error
  }
}

/**
 * Makes up to five attempts with 70 seconds of pauses in total. In the watcher's queue, later
 * reminders wait meanwhile.
 */
async function loadReminderDetail(notice: CalendarReminderNotice, context: RequestContext): Promise<AlertDetail> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await reminderDetail(notice, context)
    } catch {
      // A pause that rejects leaves the loop, which ends the retries.
      await pause(pageClock, delay, context.signal)
    }
  }
  // Outside the try block, so the error of the last attempt reaches the caller.
  return reminderDetail(notice, context)
}
