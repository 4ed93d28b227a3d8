import type { AlertDetail } from '../../../shared/calendar/reminders.ts'
import { fetchCalendarAlertDetail } from '../../api/reminder-detail.ts'
import { type CalendarReminderNotice, calendarNoticeOf, reminderKey, broadcastReminder } from '../../api/reminder-notices.ts'
import { ApiError } from '../../api/request.ts'
import { pageClock, pause } from '../../lib/clock.ts'
import {
  newNotificationOptions,
  closeScopeNotifications,
  ensureNotificationWorker,
  type NotificationTarget,
  notificationIcon,
  notificationTagPrefix,
} from '../../lib/notification-target.ts'
import { sha256 } from '../../lib/sha256.ts'
import { playAlertSound } from './alert-sounds.ts'
import { inOneTab, Seen } from './background-job.ts'
import { subscribeCalendarAlerts } from './calendar-alerts.ts'
import { hasNotificationFocus } from './focus-lock.ts'
import type { NoticeText } from './mail-notice.ts'
import type { Watch } from './watch-new-mail.ts'

const REFRESH_PAUSE = 60_000
const MOST_REFRESHED = 50
const MOST_WAITING = 100
/** A stream and the next one tell the same reminder; that of an event which was moved comes later. */
const SAME_REMINDER = 2 * 60_000
const LONGEST_TEXT = 240
/** Each reminder comes once: a mail server that is away for a minute must not cost it. */
const RETRY_PAUSES = [2000, 8000, 20_000, 40_000]

/** Tells of reminders that are due until the signal fires, in one tab for all. */
export function watchCalendarReminders(watch: Watch): Promise<void> {
  const { scope, show, signal } = watch
  return inOneTab(`tavro-calendar-notifications:${scope}`, signal, async () => {
    const target = show ? await ensureNotificationWorker() : undefined
    if (!signal.aborted) await new Reminders(watch, target).run()
  })
}

class Reminders {
  readonly #watch: Watch
  readonly #target: NotificationTarget | undefined
  readonly #seen = new Seen(SAME_REMINDER)
  /** They are shown one after the other. */
  #last = Promise.resolve()
  #waiting = 0
  #ready = false
  #refreshFailed = false

  constructor(watch: Watch, target: NotificationTarget | undefined) {
    this.#watch = watch
    this.#target = target
  }

  async run(): Promise<void> {
    const { accounts, signal } = this.#watch
    const { connectionId, connectionVersion } = this.#watch.connection
    const ready = (isReady: boolean) => {
      this.#ready = isReady
      this.#report()
    }
    const unsubscribe = subscribeCalendarAlerts({
      ...{ accounts, connectionId, connectionVersion },
      ready: () => ready(true),
      error: () => ready(false),
      notice: (told) => this.#take(told),
    })
    const ended = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    await Promise.all([ended.then(unsubscribe), this.#target && this.#keepFresh(this.#target)])
    await this.#last
  }

  #report(): void {
    if (this.#watch.signal.aborted) return
    const status = this.#refreshFailed
      ? 'Some reminder updates could not load. Retrying automatically.'
      : 'Listening for calendar reminders while Tavro is open.'
    this.#watch.report(this.#ready ? status : 'Calendar reminder connection interrupted. Reconnecting automatically.')
  }

  #take(told: Record<string, unknown>): void {
    const { scope, accounts, signal } = this.#watch
    const notice = calendarNoticeOf({ ...told, kind: 'calendar', scope }, scope, accounts)
    if (!notice || signal.aborted || this.#waiting >= MOST_WAITING) return
    const key = reminderKey(notice)
    if (this.#seen.has(key)) return
    this.#seen.add(key)
    this.#waiting++
    this.#last = this.#last
      .then(() => this.#tell(notice, key))
      .catch(() => {
        if (signal.aborted) return
        this.#seen.forget(key)
        this.#watch.report('A calendar reminder could not be opened. Check your connection.')
      })
      .finally(() => this.#waiting--)
  }

  async #tell(notice: CalendarReminderNotice, key: string): Promise<void> {
    const { scope, signal } = this.#watch
    if (signal.aborted) return
    const detail = await loadReminderDetail(notice, this.#watch)
    if (signal.aborted || !detail.item) return
    const { previews, sound, whileActive, enabled, calendars } = this.#watch.prefs()
    const allowed = Notification.permission === 'granted' ? this.#target : undefined
    const isInUse = await hasNotificationFocus(scope)
    const isUnwanted = enabled && calendars !== undefined && !calendars.includes(notice.accountId)
    if ((isInUse || !allowed) && !isUnwanted) broadcastReminder({ due: { notice, about: detail } })
    const target = whileActive || !isInUse ? allowed : undefined
    const played = sound && (await playAlertSound('calendar'))
    if (!target) return
    const { title, body } = calendarReminderText(detail, previews)
    await target.showNotification(title, {
      body,
      tag: notificationTagPrefix(scope, 'calendar') + (await sha256(key)),
      ...newNotificationOptions(),
      data: notice,
      silent: !sound || played,
    })
    if (signal.aborted) await closeScopeNotifications(scope, 'calendar')
  }

  /** What is shown follows its event, and goes when there is nothing to remind of any more. */
  async #keepFresh(target: NotificationTarget): Promise<void> {
    const { signal } = this.#watch
    let cursor = 0
    while (!signal.aborted) {
      const refreshed = await refreshShownReminders(target, this.#watch, cursor).catch(() => ({ cursor, failed: 1 }))
      cursor = refreshed.cursor
      const failed = refreshed.failed > 0
      if (failed !== this.#refreshFailed) {
        this.#refreshFailed = failed
        this.#report()
      }
      await pause(pageClock, REFRESH_PAUSE, signal).catch(() => {})
    }
  }
}

function calendarReminderText(detail: AlertDetail, previews: boolean): NoticeText {
  if (!previews || !detail.item) return { title: 'Calendar reminder', body: 'Open Tavro to view your schedule.' }
  const title = detail.item.title.slice(0, LONGEST_TEXT)
  if (detail.kind === 'task') return { title, body: 'Task reminder' }
  return { title, body: detail.item.location.slice(0, LONGEST_TEXT) || 'Event reminder' }
}

/** Looks at some of the reminders that are shown; the cursor tells where the next look begins. */
async function refreshShownReminders(
  target: NotificationTarget,
  watch: Pick<Watch, 'scope' | 'accounts' | 'connection' | 'prefs' | 'signal'>,
  cursor: number,
): Promise<{ cursor: number; failed: number }> {
  const { scope, signal } = watch
  const all = await target.getNotifications()
  const shown = all.filter(({ tag }) => tag.startsWith(notificationTagPrefix(scope, 'calendar')))
  if (shown.length === 0 || signal.aborted) return { cursor: 0, failed: 0 }
  const from = cursor % shown.length
  const looked = [...shown.slice(from), ...shown.slice(0, from)].slice(0, MOST_REFRESHED)
  let failed = 0
  for (const notification of looked) {
    if (signal.aborted) break
    await refresh(target, notification, watch).catch(() => {
      if (!signal.aborted) failed++
    })
  }
  return { cursor: (from + looked.length) % shown.length, failed }
}

async function refresh(
  target: NotificationTarget,
  notification: Notification,
  { scope, accounts, connection, prefs, signal }: Parameters<typeof refreshShownReminders>[1],
): Promise<void> {
  const notice = calendarNoticeOf(notification.data, scope, accounts)
  const detail = notice && (await reminderDetail(notice, { connection, signal }))
  if (!detail?.item) return notification.close()
  const { title, body } = calendarReminderText(detail, prefs().previews)
  if (title === notification.title && body === notification.body) return
  const { tag } = notification
  await target.showNotification(title, { body, tag, icon: notificationIcon(), data: notice, silent: true })
}

type Asking = Pick<Watch, 'connection' | 'signal'>

/** No item when there is nothing to remind of any more, or nobody may see it. */
export async function reminderDetail(
  notice: CalendarReminderNotice,
  { connection, signal }: Asking,
): Promise<AlertDetail> {
  const { connectionId, connectionVersion } = connection
  try {
    return await fetchCalendarAlertDetail(notice, 'notify', signal, connectionId, connectionVersion)
  } catch (error) {
    if (error instanceof ApiError && [403, 404].includes(error.status)) return { item: null }
    throw error
  }
}

async function loadReminderDetail(notice: CalendarReminderNotice, asking: Asking): Promise<AlertDetail> {
  for (const wait of RETRY_PAUSES) {
    try {
      return await reminderDetail(notice, asking)
    } catch {
      await pause(pageClock, wait, asking.signal)
    }
  }
  return reminderDetail(notice, asking)
}
