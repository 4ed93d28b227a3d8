/*
 * Runs the notifications of one sign-in as a store whose effects follow its state. Preferences
 * come first: once the scope of the mailbox is computed, the stored choices are read for it, and
 * the effects that need a scope can begin. Choices of the user go through `change`, which stores
 * them and then puts them into the state; the accounts to follow are derived from there, and a
 * watch is replaced when they differ. Clicked notices are matched against the session and handed
 * to the callback given to the constructor.
 */
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { type CalendarReminderNotice, calendarNoticeOf } from '../../api/reminder-notices.ts'
import { errorMessage } from '../../lib/error-message.ts'
import {
  newNotificationOptions,
  closeScopeNotifications,
  ensureNotificationWorker,
  type NotificationKind,
  notificationsSupported,
  notificationTagPrefix,
} from '../../lib/notification-target.ts'
import { Store } from '../../lib/store.ts'
import { onPreferenceChange } from '../../ui/stored-preference.ts'
import { playAlertSound } from './alert-sounds.ts'
import { followClickedNotices } from './clicked-notices.ts'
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
  /** Accounts that tell this user no sharing updates. */
  untold: ReadonlySet<string>
  /** How the alerts fare that come while no page is open. */
  closedAlerts: ClosedAlerts
}

type Followed = Pick<Watch, 'show' | 'accounts'>

/**
 * `begins` is told before `start` is called, and a watch that shows notifications can replace it
 * through `report`. `stopped` is told when the promise of `start` rejects although the watch was
 * not ended.
 */
const WATCHES = {
  mail: {
    start: watchNewMail,
    begins: 'Notifications are on. One open Tavro tab handles delivery.',
    stopped: 'Notification delivery stopped. Turn notifications off and on to retry.',
  },
  calendar: {
    start: watchCalendarReminders,
    begins: 'Connecting calendar reminders...',
    stopped: 'Calendar reminder delivery stopped. Turn notifications off and on to retry.',
  },
}

const DENIED =
  'Notification permission was not granted. Check site or system settings if the prompt stays blocked, then try again.'

/** Tells of the new mail and the reminders of one sign-in, as its user chose in this browser. */
export class ConnectionAlerts extends Store<AlertsState> {
  readonly supported = notificationsSupported()
  readonly #open: (session: PublicSession, notice: ClickedNotice) => void

  constructor(session: PublicSession, open: (session: PublicSession, notice: ClickedNotice) => void) {
    super({
      ...{ session, expired: false, scope: '', prefs: readNotificationPrefs(''), permission: permissionNow() },
      ...{ mailStatus: '', calendarStatus: '', error: '', busy: false, shown: false, untold: new Set() },
      closedAlerts: { available: false, busy: false, status: '', error: '' },
    })
    this.#open = open
    // Without support no effect is registered, so nothing here computes a scope, takes the focus
    // lock, listens for clicks or starts a watch.
    if (!this.supported) return
    this.effect(
      () => [],
      () => this.#followPreferences(),
    )
    // The lock and the notifications belong to one scope. When that is replaced or the effect
    // ends, the lock is given up and what is still shown under the old name is closed.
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
    // `openNotice` compares the scope of a notice with the one in the state, so listening waits
    // until that is known. It stops when the sign-in ends.
    this.effect(
      () => [this.state.scope, this.state.expired],
      (scope, expired) => (scope && !expired ? followClickedNotices(this.openNotice) : undefined),
    )
    for (const kind of ['mail', 'calendar'] as const)
      this.effect(
        // By value: a new watch misses what comes while it begins.
        () => [this.state.scope, JSON.stringify(this.#followed(kind))],
        () => this.#watch(kind, this.#followed(kind)),
      )
  }

  /** Keeps a choice of the user. */
  change = (change: Partial<NotificationPrefs>): void => {
    const { scope } = this.state
    const prefs = { ...this.state.prefs, ...change }
    // Stored before the state is set: when the browser refuses, the page keeps the old choice
    // instead of showing one that a reload would lose.
    if (!writeNotificationPrefs(scope, prefs)) {
      this.set({ error: 'This browser could not save your notification preferences.' })
      return
    }
    this.set({ prefs, error: '' })
    // Notifications on the screen may still show a sender and subject, so turning previews off
    // closes them all. A new calendar list closes just the calendar ones; an empty array is
    // truthy, so dropping the last calendar counts too. Changing `accounts` or `sound` closes
    // nothing here.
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
      // Read after the awaits, so a choice made while the prompt was open counts. A selection with
      // entries is kept, an empty one becomes every account there is, and with no calendar account
      // `calendars` is left out of the change.
      const { accounts, calendars: chosen = [] } = this.state.prefs
      const calendars = chosen.length > 0 ? chosen : this.#accounts('calendar')
      this.change({
        enabled: true,
        accounts: accounts.length > 0 ? accounts : this.#accounts('mail'),
        // Those that come later are not refused yet.
        ...(calendars.length > 0 && { calendars }),
      })
    }, 'Notifications could not start.')

  sendTest = (): Promise<void> =>
    this.#alone(async () => {
      const { scope, prefs } = this.state
      try {
        const target = await ensureNotificationWorker()
        // The page tries its own sound first. With sound on, `silent` is true if that played, so
        // there is no second sound from the system, and false if it did not. With sound off it is
        // true.
        const played = prefs.sound && (await playAlertSound('mail'))
        await target.showNotification('Tavro notifications are ready', {
          body: 'New inbox mail will appear here.',
          tag: `${notificationTagPrefix(scope)}test`,
          ...newNotificationOptions(),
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
    return this.state.prefs.enabled && !this.#chosen('mail').length && !this.#chosen('calendar').length
  }

  /** The accounts that there are of a kind. */
  #accounts(kind: NotificationKind): string[] {
    const { accounts, calendarAlertsAvailable, calendarAccounts } = this.state.session
    if (kind === 'mail') return idsOf(accounts)
    return calendarAlertsAvailable ? idsOf(calendarAccounts) : []
  }

  /**
   * Filters the accounts of the session, so a stored id whose account is gone is ignored but stays
   * in the preferences. Accounts 'a' and 'b' with 'b' and 'x' chosen give 'b'.
   */
  #chosen(kind: NotificationKind): string[] {
    const { accounts, calendars = [] } = this.state.prefs
    const chosen = kind === 'mail' ? accounts : calendars
    return this.#accounts(kind).filter((id) => chosen.includes(id))
  }

  /** Whether the reminders of a calendar account are shown as notifications. */
  showsReminders(accountId: string): boolean {
    return this.isOn && this.#chosen('calendar').includes(accountId)
  }

  /** The chosen accounts are told of. For the sound, and for reminders in the page itself, there is no choice. */
  #followed(kind: NotificationKind): Followed {
    const { expired, prefs } = this.state
    const chosen = this.#chosen(kind)
    // With 'b' chosen and notifications on, this gives 'b' to show. With them off and sound on,
    // all mail accounts are followed without showing. With sound off too, the mail list is empty,
    // while calendars are still followed for reminders in the page. Once expired, both lists are
    // empty.
    if (!expired && this.isOn && chosen.length > 0) return { show: true, accounts: chosen }
    const isTold = !expired && (prefs.sound || kind === 'calendar')
    return { show: false, accounts: isTold ? this.#accounts(kind) : [] }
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
        // The effect may have ended while the scope was computed. Its cleanup has then already
        // called the empty `forget`, so a subscription made now would stay for good.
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

  /** Shows what it is about. False when it is none of this mailbox. */
  openNotice = (data: unknown): boolean => {
    const { session, scope } = this.state
    const notice =
      calendarNoticeOf(data, scope, idsOf(session.calendarAccounts)) ??
      mailNoticeOf(data, scope, idsOf(session.accounts))
    if (notice) this.#open(session, notice)
    return notice !== null
  }

  #watch(kind: NotificationKind, { show, accounts }: Followed): (() => void) | undefined {
    const { scope, session } = this.state
    if (!scope) return undefined
    const report = (text: string) => this.set(kind === 'mail' ? { mailStatus: text } : { calendarStatus: text })
    const { start, begins, stopped } = WATCHES[kind]
    report(show ? begins : '')
    // Comes before the check for accounts: when none are left to follow, the notifications of this
    // kind that were shown earlier still have to go.
    if (!show) closeScopeNotifications(scope, kind)
    if (accounts.length === 0) return undefined
    const end = new AbortController()
    const { signal } = end
    start({
      ...{ scope, accounts, connection: session, show, signal },
      // A function, so that a running watch can read the current preferences. Switching previews
      // does not change what `#followed` returns, and so does not start a new watch.
      prefs: () => this.state.prefs,
      // Once aborted, a watch can no longer overwrite the status of the one that replaced it.
      report: (text) => show && !signal.aborted && report(text),
    }).catch(() => signal.aborted || report(stopped))
    return () => end.abort()
  }

  /**
   * A failure of `work` ends up in the state, so callers get a promise that resolves either way.
   * An error that `work` sets without throwing, as `change` does when it cannot save, is kept.
   */
  async #alone(work: () => Promise<void>, otherwise: string): Promise<void> {
    this.set({ busy: true, error: '' })
    try {
      await work()
    } catch (error) {
      this.set({ error: errorMessage(error, otherwise) })
    } finally {
      this.set({ busy: false })
    }
  }
}

const idsOf = (accounts: { id: string }[]) => accounts.map(({ id }) => id)

function permissionNow(): NotificationPermission {
  return 'Notification' in window ? Notification.permission : 'default'
}
