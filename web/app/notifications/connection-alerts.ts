import type { PublicSession } from '../../../shared/session.ts'
import { type CalendarReminderNotice, calendarNoticeOf } from '../../api/reminder-notices.ts'
import { messageOf } from '../../lib/message-of.ts'
import {
  closeScopeNotifications,
  ensureNotificationWorker,
  notificationIcon,
  notificationsSupported,
  notificationTag,
} from '../../lib/notification-target.ts'
import { Store } from '../../lib/store.ts'
import { WINDOW_NOTIFICATION } from '../../lib/window-notifications.ts'
import { onPreferenceChange } from '../../ui/stored-preference.ts'
import { playAlertSound } from './alert-sounds.ts'
import { holdNotificationFocus } from './focus-lock.ts'
import { type MailNotice, mailNoticeOf } from './mail-notice.ts'
import {
  type NotificationPrefs,
  notificationPrefsKey,
  PREFERENCES_CHANGED,
  pushScope,
  readNotificationPrefs,
  writeNotificationPrefs,
} from './preferences.ts'
import type { ClosedAlerts } from './push-subscription.ts'
import { watchCalendarReminders } from './watch-calendar-reminders.ts'
import { type Watch, watchNewMail } from './watch-new-mail.ts'

export type ClickedNotice = MailNotice | CalendarReminderNotice

interface AlertsState {
  session: PublicSession
  /** The sign-in has ended: nothing is told until there is a new one. */
  expired: boolean
  /** The name of the mailbox identity; empty until it is computed. */
  scope: string
  prefs: NotificationPrefs
  permission: NotificationPermission
  mailStatus: string
  calendarStatus: string
  error: string
  busy: boolean
  /** Somebody looks at the settings of this mailbox. */
  shown: boolean
  /** How the alerts fare that come while no page is open. */
  closedAlerts: ClosedAlerts
}

const NOTICE_IN_ADDRESS = '#tavro-notice='
const DENIED =
  'Notification permission was not granted. Check site or system settings if the prompt stays blocked, then try again.'

/** Tells of the new mail and the reminders of one sign-in, as its user chose in this browser. */
export class ConnectionAlerts extends Store<AlertsState> {
  readonly supported = notificationsSupported()
  readonly #open: (session: PublicSession, notice: ClickedNotice) => void

  constructor(session: PublicSession, open: (session: PublicSession, notice: ClickedNotice) => void) {
    super({
      ...{ session, expired: false, scope: '', prefs: readNotificationPrefs(''), permission: permissionNow() },
      ...{ mailStatus: '', calendarStatus: '', error: '', busy: false, shown: false },
      closedAlerts: { available: false, busy: false, status: '', error: '' },
    })
    this.#open = open
    if (!this.supported) return
    this.effect(
      () => [],
      () => this.#followPreferences(),
    )
    this.effect(
      () => [this.state.scope],
      () => {
        const { scope } = this.state
        if (!scope) return undefined
        const release = holdNotificationFocus(scope)
        return () => {
          release()
          closeScopeNotifications(scope)
        }
      },
    )
    this.effect(
      () => [this.state.scope, this.state.expired],
      () => (this.state.scope && !this.state.expired ? this.#followClicks() : undefined),
    )
    // What they depend on is compared by value: a new run misses what comes while it begins.
    this.effect(
      () => [this.state.scope, this.state.expired, this.#tellsMail, this.#sounds, this.#mailAccounts.join('\n')],
      () => this.#watchMail(),
    )
    this.effect(
      () => [
        ...[this.state.scope, this.state.expired, this.#tellsReminders, this.#sounds],
        this.#reminderAccounts.join('\n'),
      ],
      () => this.#watchReminders(),
    )
  }

  /** Keeps a choice of the user. */
  change = (change: Partial<NotificationPrefs>): void => {
    const { scope } = this.state
    const prefs = { ...this.state.prefs, ...change }
    if (!writeNotificationPrefs(scope, prefs)) {
      this.set({ error: 'This browser could not save your notification preferences.' })
      return
    }
    this.set({ prefs, error: '' })
    if (change.previews === false || change.enabled === false) closeScopeNotifications(scope)
    else if (change.calendars) closeScopeNotifications(scope, 'calendar')
  }

  toggleAccount(list: 'accounts' | 'calendars', id: string): void {
    const chosen = this.state.prefs[list] ?? []
    this.change({ [list]: chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id] })
  }

  setSound = (sound: boolean): void => this.change({ sound, soundSet: true })

  setClosed = (closed: boolean): void => this.change({ closed: closed || undefined })

  turnOn = (): Promise<void> =>
    this.#alone(async () => {
      const permission = await Notification.requestPermission()
      this.set({ permission })
      if (permission !== 'granted')
        throw new Error(permission === 'denied' ? DENIED : 'Permission was not granted. Notifications remain off.')
      await ensureNotificationWorker()
      const { accounts } = this.state.prefs
      const all = this.state.session.accounts.map(({ id }) => id)
      this.change({ enabled: true, accounts: accounts.length > 0 ? accounts : all })
    }, 'Notifications could not start.')

  sendTest = (): Promise<void> =>
    this.#alone(async () => {
      const { scope, prefs } = this.state
      try {
        const target = await ensureNotificationWorker()
        const played = prefs.sound && (await playAlertSound('mail'))
        await target.showNotification('Tavro notifications are ready', {
          body: 'New inbox mail will appear here.',
          tag: `${notificationTag(scope)}test`,
          icon: notificationIcon(),
          silent: !prefs.sound || played,
        })
      } catch {
        throw new Error('The browser could not show a notification. Check site and system notification settings.')
      }
      this.set({ mailStatus: 'Test notification sent. Your system may place it in the notification center.' })
    }, '')

  /** Notifications are shown, of whatever was chosen. */
  get isOn(): boolean {
    return this.state.prefs.enabled && this.state.permission === 'granted'
  }

  /** They are on, and nothing was chosen to tell of. */
  get isWithoutAccount(): boolean {
    return this.state.prefs.enabled && this.#chosenMail.length === 0 && this.#chosenCalendars.length === 0
  }

  get #chosenMail(): string[] {
    return idsAmong(this.state.session.accounts, this.state.prefs.accounts)
  }

  get #chosenCalendars(): string[] {
    const { calendarAlertsAvailable, calendarAccounts } = this.state.session
    return calendarAlertsAvailable ? idsAmong(calendarAccounts, this.state.prefs.calendars ?? []) : []
  }

  get #tellsMail(): boolean {
    return !this.state.expired && this.isOn && this.#chosenMail.length > 0
  }

  get #tellsReminders(): boolean {
    return !this.state.expired && this.isOn && this.#chosenCalendars.length > 0
  }

  get #sounds(): boolean {
    return this.state.prefs.sound
  }

  /** The chosen ones, or all where there is only a sound. */
  get #mailAccounts(): string[] {
    return this.#tellsMail ? this.#chosenMail : this.state.session.accounts.map(({ id }) => id)
  }

  get #reminderAccounts(): string[] {
    const { calendarAlertsAvailable, calendarAccounts } = this.state.session
    if (!calendarAlertsAvailable) return []
    return this.#tellsReminders ? this.#chosenCalendars : calendarAccounts.map(({ id }) => id)
  }

  #followPreferences(): () => void {
    const { serverId, username } = this.state.session
    const end = new AbortController()
    let forget = () => {}
    const read = () => {
      const { scope } = this.state
      if (scope) this.set({ prefs: readNotificationPrefs(scope), permission: permissionNow() })
    }
    pushScope(serverId, username)
      .then((scope) => {
        if (end.signal.aborted) return
        this.set({ scope, prefs: readNotificationPrefs(scope) })
        forget = onPreferenceChange(PREFERENCES_CHANGED, notificationPrefsKey(scope), read)
      })
      .catch(() => this.set({ error: 'Notification preferences could not open.' }))
    window.addEventListener('focus', read, { signal: end.signal })
    return () => {
      end.abort()
      forget()
    }
  }

  /** A click reaches the page from the notification worker, from the desktop's window, or in its address. */
  #followClicks(): () => void {
    const end = new AbortController()
    const { signal } = end
    navigator.serviceWorker.addEventListener(
      'message',
      ({ data }) => {
        if (['tavro-open-mail', 'tavro-open-calendar'].includes(data?.type)) this.#route(data)
      },
      { signal },
    )
    const fromWindow = (event: Event) => this.#route((event as CustomEvent<unknown>).detail)
    window.addEventListener(WINDOW_NOTIFICATION, fromWindow, { signal })
    const fromAddress = () => {
      if (this.#route(noticeInAddress())) history.replaceState(history.state, '', location.pathname + location.search)
    }
    window.addEventListener('hashchange', fromAddress, { signal })
    fromAddress()
    return () => end.abort()
  }

  /** Whether it is one of this mailbox. */
  #route(data: unknown): boolean {
    const { session, scope } = this.state
    const notice =
      calendarNoticeOf(data, scope, idsOf(session.calendarAccounts)) ??
      mailNoticeOf(data, scope, idsOf(session.accounts))
    if (notice) this.#open(session, notice)
    return notice !== null
  }

  #watchMail(): (() => void) | undefined {
    const show = this.#tellsMail
    const status = 'Notifications are on. One open Tavro tab handles delivery.'
    return this.#watch('mail', { show, accounts: this.#mailAccounts, status, start: watchNewMail })
  }

  #watchReminders(): (() => void) | undefined {
    const show = this.#tellsReminders
    const status = 'Connecting calendar reminders...'
    return this.#watch('calendar', { show, accounts: this.#reminderAccounts, status, start: watchCalendarReminders })
  }

  #watch(
    kind: 'mail' | 'calendar',
    {
      show,
      accounts,
      status,
      start,
    }: Pick<Watch, 'show' | 'accounts'> & { status: string; start: typeof watchNewMail },
  ): (() => void) | undefined {
    const { scope, expired, session } = this.state
    if (!scope) return undefined
    const report = (text: string) => this.set(kind === 'mail' ? { mailStatus: text } : { calendarStatus: text })
    report(show ? status : '')
    if (!show) closeScopeNotifications(scope, kind)
    if (expired || accounts.length === 0 || !(show || this.#sounds)) return undefined
    const end = new AbortController()
    const { signal } = end
    start({
      ...{ scope, accounts, connection: session, show, signal },
      prefs: () => this.state.prefs,
      report: (text) => show && !signal.aborted && report(text),
    }).catch(() => {
      if (signal.aborted) return
      if (kind === 'mail') this.set({ error: 'Notification delivery stopped. Turn notifications off and on to retry.' })
      else report('Calendar reminder delivery stopped. Turn notifications off and on to retry.')
    })
    return () => end.abort()
  }

  async #alone(work: () => Promise<void>, otherwise: string): Promise<void> {
    this.set({ busy: true, error: '' })
    try {
      await work()
    } catch (error) {
      this.set({ error: messageOf(error, otherwise) })
    } finally {
      this.set({ busy: false })
    }
  }
}

const idsOf = (accounts: { id: string }[]) => accounts.map(({ id }) => id)

/** In the order of the accounts. */
function idsAmong(accounts: { id: string }[], chosen: string[]): string[] {
  return idsOf(accounts).filter((id) => chosen.includes(id))
}

function permissionNow(): NotificationPermission {
  return 'Notification' in window ? Notification.permission : 'default'
}

function noticeInAddress(): unknown {
  if (!location.hash.startsWith(NOTICE_IN_ADDRESS)) return undefined
  try {
    return JSON.parse(decodeURIComponent(location.hash.slice(NOTICE_IN_ADDRESS.length)))
  } catch {
    return undefined
  }
}
