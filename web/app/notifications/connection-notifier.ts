/*
 * Turns the stored settings and the session of one connection into running watches for new mail
 * and calendar reminders. Everything waits for the scope, which is computed asynchronously: until
 * it is set, the effects for the focus lock, clicks and watches do nothing. `changePrefs` stores a
 * setting and puts it into the state, from which `#watchedAccounts` derives the accounts of each
 * kind; a different result restarts the watch of that kind. Settings are also reloaded when a
 * change is announced or the window gets the focus. Each effect returns the function that ends
 * what it started.
 */
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { type CalendarReminderNotice, calendarNoticeOf } from '../../api/reminder-notices.ts'
import { errorMessage } from '../../lib/error-message.ts'
import {
  closeScopeNotifications,
  ensureNotificationWorker,
  type NotificationKind,
  newNotificationOptions,
  notificationsSupported,
  notificationTagPrefix,
} from '../../lib/notification-target.ts'
import { Store } from '../../lib/store.ts'
import { onPreferenceChange } from '../../ui/stored-preference.ts'
import { playAlertSound } from './alert-sounds.ts'
import { onClickedNotice } from './clicked-notices.ts'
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
import type { ClosedAlerts } from './push/push-subscription.ts'
import { watchCalendarReminders } from './watch-calendar-reminders.ts'
import { type WatchOptions, watchNewMail } from './watch-new-mail.ts'

export type ClickedNotice = MailNotice | CalendarReminderNotice

interface NotifierState {
  session: PublicSession
  /** Whether the session has expired. There are no notifications until the user signs in again. */
  expired: boolean
  /** The id of the mailbox in notifications, see `pushScope`. Empty until it is computed. */
  scope: string
  prefs: NotificationPrefs
  permission: NotificationPermission
  mailStatus: string
  calendarStatus: string
  error: string
  busy: boolean
  /** Whether the notification settings of this mailbox are open. */
  isSettingsOpen: boolean
  /** Accounts for which the server doesn't provide sharing updates. */
  accountsWithoutUpdates: ReadonlySet<string>
  /** The state of alerts while Tavro is closed. */
  closedAlerts: ClosedAlerts
}

type WatchedAccounts = Pick<WatchOptions, 'show' | 'accounts'>

/**
 * `startStatus` is reported before `start` is called, and `stoppedStatus` when its promise
 * rejects, unless the watch was aborted by then.
 */
const WATCHES = {
  mail: {
    start: watchNewMail,
    startStatus: 'Notifications are on. One open Tavro tab handles delivery.',
    stoppedStatus: 'Notification delivery stopped. Turn notifications off and on to retry.',
  },
  calendar: {
    start: watchCalendarReminders,
    startStatus: 'Connecting calendar reminders...',
    stoppedStatus: 'Calendar reminder delivery stopped. Turn notifications off and on to retry.',
  },
}

const PERMISSION_DENIED =
  'Notification permission was not granted. Check site or system settings if the prompt stays blocked, then try again.'

/**
 * Shows notifications for new mail and reminders of one connection, according to the user's settings in this browser.
 */
export class ConnectionNotifier extends Store<NotifierState> {
  readonly supported = notificationsSupported()
  readonly #onOpen: (session: PublicSession, notice: ClickedNotice) => void

  constructor(session: PublicSession, onOpen: (session: PublicSession, notice: ClickedNotice) => void) {
    // The settings read for the empty scope are placeholders. `#syncPreferences` replaces them in
    // the same update that sets the real scope.
    super({
      session,
      expired: false,
      scope: '',
      prefs: readNotificationPrefs(''),
      permission: currentPermission(),
      mailStatus: '',
      calendarStatus: '',
      error: '',
      busy: false,
      isSettingsOpen: false,
      accountsWithoutUpdates: new Set(),
      closedAlerts: { available: false, busy: false, status: '', error: '' },
    })
    this.#onOpen = onOpen
    // The effects are what computes the scope and starts the watches, so in an unsupported browser
    // the state keeps its initial values unless something else sets them.
    if (!this.supported) return
    this.effect(
      () => [],
      () => this.#syncPreferences(),
    )
    // Depends on the scope alone, so the lock is kept when settings change. The cleanup uses the
    // scope it was started with, not the current one.
    this.effect(
      () => [this.state.scope],
      (scope) => {
        if (!scope) return
        const release = holdNotificationFocus(scope)
        return () => {
          release()
          closeScopeNotifications(scope)
        }
      },
    )
    // `onClickedNotice` checks the URL as soon as it is called, so it must not run before the
    // scope is known: a mail notice for this mailbox would be refused. A refused notice stays in
    // the URL and is checked again when listening restarts.
    this.effect(
      () => [this.state.scope, this.state.expired],
      (scope, expired) => (scope && !expired ? onClickedNotice(this.openNotice) : undefined),
    )
    for (const kind of ['mail', 'calendar'] as const)
      this.effect(
        // Compared by value, because restarting a watch can miss new items.
        () => [this.state.scope, JSON.stringify(this.#watchedAccounts(kind))],
        () => this.#watch(kind, this.#watchedAccounts(kind)),
      )
  }

  /** Changes and stores the user's settings. */
  changePrefs = (change: Partial<NotificationPrefs>): void => {
    const { scope } = this.state
    const prefs = { ...this.state.prefs, ...change }
    // If storing fails, the state is left unchanged, so the settings on screen match what a reload
    // would bring.
    if (!writeNotificationPrefs(scope, prefs)) {
      this.set({ error: 'This browser could not save your notification preferences.' })
      return
    }
    this.set({ prefs, error: '' })
    // Closes what the new settings no longer allow. Turning off previews or notifications closes
    // both kinds, since a visible one may contain a sender and subject. For calendars it is enough
    // that a list was passed, even an empty one.
    if (change.previews === false || change.enabled === false) closeScopeNotifications(scope)
    else if (change.calendars) closeScopeNotifications(scope, 'calendar')
  }

  /**
   * Works on the stored list, not on the available accounts. With 'a' and 'b' selected, toggling
   * 'a' leaves 'b', and toggling 'c' adds it at the end. A missing `calendars` counts as empty.
   */
  toggleAccount(list: 'accounts' | 'calendars', id: string): void {
    const selected = this.state.prefs[list] ?? []
    this.changePrefs({ [list]: selected.includes(id) ? selected.filter((other) => other !== id) : [...selected, id] })
  }

  setSound = (sound: boolean): void => this.changePrefs({ sound, soundSet: true })

  /**
   * Turning it off stores undefined instead of false, so `closed` is set to either true or
   * undefined here.
   */
  setClosed = (closed: boolean): void => this.changePrefs({ closed: closed || undefined })

  turnOn = (): Promise<void> =>
    this.#runTask(async () => {
      const permission = await Notification.requestPermission()
      // Set before the check, so that a refusal also reaches the state and `isOn` becomes false.
      this.set({ permission })
      if (permission !== 'granted')
        throw new Error(
          permission === 'denied' ? PERMISSION_DENIED : 'Permission was not granted. Notifications remain off.',
        )
      // Must succeed before the settings are changed: if it throws, `enabled` isn't turned on.
      await ensureNotificationWorker()
      const { accounts, calendars: selectedCalendars = [] } = this.state.prefs
      const calendars = selectedCalendars.length > 0 ? selectedCalendars : this.#availableAccounts('calendar')
      this.changePrefs({
        enabled: true,
        accounts: accounts.length > 0 ? accounts : this.#availableAccounts('mail'),
        // Stored only if there are any, so that calendars added later aren't treated as turned off.
        ...(calendars.length > 0 && { calendars }),
      })
    }, 'Notifications could not start.')

  sendTest = (): Promise<void> =>
    this.#runTask(async () => {
      const { scope, prefs } = this.state
      try {
        const target = await ensureNotificationWorker()
        // Prevents a double sound: if the page has played the alert, the notification is silent.
        // If it couldn't, `silent` is false and the system may play its own sound.
        const hasPlayed = prefs.sound && (await playAlertSound('mail'))
        await target.showNotification('Tavro notifications are ready', {
          body: 'New inbox mail will appear here.',
          tag: `${notificationTagPrefix(scope)}test`,
          ...newNotificationOptions(),
          silent: !prefs.sound || hasPlayed,
        })
      } catch {
        throw new Error('The browser could not show a notification. Check site and system notification settings.')
      }
      this.set({ mailStatus: 'Test notification sent. Your system may place it in the notification center.' })
    }, '')

  /** Whether notifications are turned on and allowed by the browser. */
  get isOn(): boolean {
    // The user can withdraw the permission in the browser while `enabled` remains stored, so
    // neither value is enough alone.
    return this.state.prefs.enabled && this.state.permission === 'granted'
  }

  /** Whether notifications are turned on, but no account is selected. */
  get hasNoAccounts(): boolean {
    return (
      this.state.prefs.enabled && !this.#selectedAccounts('mail').length && !this.#selectedAccounts('calendar').length
    )
  }

  /** Returns all accounts that support this kind of notification. */
  #availableAccounts(kind: NotificationKind): string[] {
    const { accounts, calendarAlertsAvailable, calendarAccounts } = this.state.session
    if (kind === 'mail') return idsOf(accounts)
    return calendarAlertsAvailable ? idsOf(calendarAccounts) : []
  }

  #selectedAccounts(kind: NotificationKind): string[] {
    const { accounts, calendars = [] } = this.state.prefs
    const selected = kind === 'mail' ? accounts : calendars
    // Starts from the available accounts, so ids of removed accounts are skipped without being
    // deleted from the settings. If just those are selected, `hasNoAccounts` is true.
    return this.#availableAccounts(kind).filter((id) => selected.includes(id))
  }

  /** Whether reminders of a calendar account are shown as notifications. */
  showsReminders(accountId: string): boolean {
    return this.isOn && this.#selectedAccounts('calendar').includes(accountId)
  }

  /**
   * Returns the selected accounts if notifications are on. Otherwise returns all accounts that are watched for sounds
   * or for reminders within the page, which have no selection.
   */
  #watchedAccounts(kind: NotificationKind): WatchedAccounts {
    const { expired, prefs } = this.state
    const selected = this.#selectedAccounts(kind)
    // `show` needs a selection: with notifications on but no mail account selected, mail falls
    // through to the next lines and is watched for sounds if `sound` is set. Calendars are watched
    // there even without sound.
    if (!expired && this.isOn && selected.length > 0) return { show: true, accounts: selected }
    const isWatched = !expired && (prefs.sound || kind === 'calendar')
    return { show: false, accounts: isWatched ? this.#availableAccounts(kind) : [] }
  }

  #syncPreferences(): () => void {
    const { serverId, username } = this.state.session
    const controller = new AbortController()
    let unsubscribe = () => {}
    const reload = () => {
      const { scope } = this.state
      if (scope) this.set({ prefs: readNotificationPrefs(scope), permission: currentPermission() })
    }
    pushScope(serverId, username)
      .then((scope) => {
        // If the effect was cleaned up before the scope arrived, `unsubscribe` was still the empty
        // function when it was called. Subscribing now would leave a listener that nothing
        // removes.
        if (controller.signal.aborted) return
        // Scope and settings are set together, so that no watch starts for the real scope with the
        // placeholder settings.
        this.set({ scope, prefs: readNotificationPrefs(scope) })
        unsubscribe = onPreferenceChange(PREFERENCES_CHANGED, notificationPrefsKey(scope), reload)
      })
      .catch(() => this.set({ error: 'Notification preferences could not open.' }))
    // The permission can be changed outside the page, for example in the browser's settings, so it
    // is read again when the user returns.
    window.addEventListener('focus', reload, { signal: controller.signal })
    return () => {
      controller.abort()
      unsubscribe()
    }
  }

  /** Opens the item of a notification. Returns false if it doesn't belong to this mailbox. */
  openNotice = (data: unknown): boolean => {
    const { session, scope } = this.state
    // `mailNoticeOf` rejects calendar data itself, so a calendar notice that isn't for this
    // mailbox doesn't open as mail. Both get the account ids of the current session, which rules
    // out accounts that were removed since.
    const notice =
      calendarNoticeOf(data, scope, idsOf(session.calendarAccounts)) ??
      mailNoticeOf(data, scope, idsOf(session.accounts))
    if (notice) this.#onOpen(session, notice)
    return notice !== null
  }

  #watch(kind: NotificationKind, { show, accounts }: WatchedAccounts): (() => void) | undefined {
    const { scope, session } = this.state
    if (!scope) return undefined
    const report = (text: string) => this.set(kind === 'mail' ? { mailStatus: text } : { calendarStatus: text })
    const { start, startStatus, stoppedStatus } = WATCHES[kind]
    report(show ? startStatus : '')
    // Done before the return for an empty list, because turning notifications off with sound off
    // leaves no mail account to watch, but may leave notifications on screen.
    if (!show) closeScopeNotifications(scope, kind)
    if (accounts.length === 0) return undefined
    const controller = new AbortController()
    const { signal } = controller
    start({
      scope,
      accounts,
      connection: session,
      show,
      signal,
      // Passed as a function because a watch outlives changes to settings such as `previews`,
      // which don't restart it.
      prefs: () => this.state.prefs,
      // An aborted watch may still finish pending work. Its messages are dropped, so they don't
      // replace the status of its successor.
      report: (text) => show && !signal.aborted && report(text),
    }).catch(() => signal.aborted || report(stoppedStatus))
    return () => controller.abort()
  }

  /**
   * Doesn't pass on errors of the task: they are stored as `error`, and `busy` is reset in either
   * case. The previous error is cleared first, so one that is visible afterwards comes from this
   * run or later.
   */
  async #runTask(task: () => Promise<void>, fallback: string): Promise<void> {
    this.set({ busy: true, error: '' })
    try {
      await task()
    } catch (error) {
      this.set({ error: errorMessage(error, fallback) })
    } finally {
      this.set({ busy: false })
    }
  }
}

const idsOf = (accounts: { id: string }[]) => accounts.map(({ id }) => id)

/**
 * Where the API is missing, reading `Notification` would throw. 'default' is not 'granted', so
 * `isOn` stays false there.
 */
function currentPermission(): NotificationPermission {
  return 'Notification' in window ? Notification.permission : 'default'
}
