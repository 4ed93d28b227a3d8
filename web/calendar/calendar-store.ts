import type { CalendarItem, CalendarRights, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { initialAccount } from '../api/initial-account.ts'
import type { ClickedReminder } from '../api/reminder-notices.ts'
import { allowsEvent, canWriteAccount, hasOwnReminders, isCalendarWritable } from '../events/calendar-rights.ts'
import { shiftDateByView, stepMonthKeepingDay, todayInZone, visibleDays } from '../lib/calendar-dates.ts'
import { errorMessage } from '../lib/error-message.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { localTimeZone } from '../lib/local-date-time.ts'
import { memoizeLast } from '../lib/memoize-last.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { reuseIfEqual } from '../lib/reuse-if-equal.ts'
import { Store } from '../lib/store.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'
import { workspaceScope } from '../workspace/account.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { ContactBirthdays } from './birthdays/contact-birthdays.ts'
import { withContactBirthdays } from './birthdays/with-contact-birthdays.ts'
import type { CalendarDialog } from './calendar-dialog.ts'
import { openClickedReminder } from './clicked-reminder.ts'
import type { EventMoveDraft } from './event-move.ts'
import { type FeedNotice, withSubscribedFeeds } from './feeds/subscribed-feeds.ts'
import { type ItemFilter, itemFilter } from './loading/day-index.ts'
import { isVirtualCalendarId } from './virtual-calendars.ts'

export type CalendarView = 'today' | 'month' | 'three-day' | 'week' | 'agenda' | 'tasks'

/** What the user has selected to see. */
export interface CalendarSelection {
  accountId: string
  /** The time zone in which all times are displayed. */
  zone: string
  date: string
  /** The current date when the selection was last updated. It shows when a new day has begun. */
  today: string
  /** The device's time zone when the selection was last updated. It shows when the user has travelled. */
  deviceZone: string
  view: CalendarView
  /** Empty to show all visible calendars. */
  calendarId: string
  query: string
  showCompleted: boolean
}

interface CalendarState {
  selection: CalendarSelection
  /** A date in the month that the month view shows. */
  displayedMonth: string
  /** The calendars of the selected account, sorted. */
  calendars: CalendarItem[]
  calendarsReady: boolean
  calendarsError: string
  /** Incremented to reload the calendars and all displayed events. */
  reloadCount: number
  /** Incremented when the user has changed events or tasks, to reload only those. */
  changeCount: number
  /** Incremented to refresh subscribed calendars as well. */
  refreshCount: number
  /** Whether the last refresh was automatic. */
  isAutoRefreshed: boolean
  /** Messages about subscribed calendars, by account. */
  feedNotices: Record<string, FeedNotice[]>
  /** Incremented when the views have to scroll to the selected date, even if it hasn't changed. */
  scrollResetCount: number
  /** Whether there is room for the week view. */
  isWide: boolean
  dialog: CalendarDialog | null
  /** The last saved drag. The event is shown at its new time until the events have been reloaded. */
  savedMove?: EventMoveDraft
  /** The clicked reminder, until its event or task is shown. */
  pendingReminder: ClickedReminder | null
  reminderError: string
}

const MIN_WEEK_WIDTH = 600
const MINUTE_MS = 60_000
const UNKNOWN_COLOR = '#9cccf1'

/** The state of the calendar section: what is selected, loaded and open. */
export class Calendar extends Store<CalendarState> {
  readonly workspace: Workspace
  readonly scope: string
  readonly #filter = memoizeLast(itemFilter)
  readonly birthdays: ContactBirthdays
  readonly #withVirtualCalendars = memoizeLast((source: CalendarSource) => {
    const withFeeds = withSubscribedFeeds(source, {
      clock: this.workspace.environment.clock,
      refreshCount: () => this.state.refreshCount,
      setNotices: (accountId, notices) =>
        this.set({ feedNotices: { ...this.state.feedNotices, [accountId]: notices } }),
      onLateEvents: this.#reload,
    })
    return withContactBirthdays(withFeeds, () => this.birthdays.visible)
  })

  constructor(workspace: Workspace) {
    const { source } = workspace.account.state
    const scope = workspaceScope(source)
    const memory = openNavigationMemory<CalendarSelection>(scope, 'calendar')
    const selection = initialSelection(memory.saved, source.calendar)
    super(
      {
        selection,
        displayedMonth: selection.date,
        calendars: [],
        calendarsReady: false,
        calendarsError: '',
        reloadCount: 0,
        changeCount: 0,
        refreshCount: 0,
        isAutoRefreshed: false,
        feedNotices: {},
        scrollResetCount: 0,
        isWide: true,
        dialog: null,
        pendingReminder: null,
        reminderError: '',
      },
      workspace.account,
      workspace.navigation,
    )
    this.workspace = workspace
    this.scope = scope
    this.birthdays = new ContactBirthdays(workspace, this.#reload)
    this.effect(
      () => [this.state.selection],
      (place) => memory.save(place),
    )
    this.effect(
      () => [],
      () => this.birthdays.start(),
    )
    this.#followToday()
    this.#followSource()
    this.#refreshRegularly()
    openClickedReminder(this)
  }

  /**
   * The calendars of the mail server together with Tavro's virtual calendars. The object stays the same when virtual
   * calendars change. Undefined in the sample mailbox and for accounts without calendars.
   */
  get source(): CalendarSource | undefined {
    const { calendar } = this.workspace.account.state.source
    return calendar?.accounts.length ? this.#withVirtualCalendars(calendar) : undefined
  }

  /** Identifies the selection except for its date. Scroll positions are remembered under this key. */
  get positionKey(): string {
    const { accountId, zone, calendarId, query, showCompleted } = this.state.selection
    return JSON.stringify([accountId, zone, calendarId, query, showCompleted])
  }

  /** Decides which of the loaded events and tasks are shown. */
  get filter(): ItemFilter {
    const { calendars, selection } = this.state
    return this.#filter(calendars, selection.calendarId, selection.showCompleted)
  }

  get today(): string {
    return todayInZone(this.state.selection.zone)
  }

  colorOf({ calendarIds }: EventSummary): string {
    return this.state.calendars.find(({ id }) => calendarIds.includes(id))?.color ?? UNKNOWN_COLOR
  }

  calendarNamesOf({ calendarIds }: EventSummary): string[] {
    return this.state.calendars.filter(({ id }) => calendarIds.includes(id)).map(({ name }) => name)
  }

  select(changes: Partial<CalendarSelection>): void {
    this.set({ selection: { ...this.state.selection, ...changes } })
  }

  /**
   * Selecting "Today" also selects today's date. If the week or 3-day view shows other days, it stays open and only
   * moves to today.
   */
  selectView(view: CalendarView): void {
    if (view !== 'today') this.select({ view })
    else this.select(this.isAwayFromToday ? { date: this.today } : { view, date: this.today })
  }

  /** Whether the week or 3-day view is open and doesn't include today. */
  get isAwayFromToday(): boolean {
    const { date, view } = this.state.selection
    return (view === 'week' || view === 'three-day') && !visibleDays(date, view).includes(this.today)
  }

  /** Replaces the week view by the 3-day view if there isn't enough room. */
  adaptToWidth(width: number): void {
    // A hidden section has no width. It keeps its view.
    if (!width) return
    const isWide = width >= MIN_WEEK_WIDTH
    if (isWide !== this.state.isWide) this.set({ isWide })
    if (!isWide && this.state.selection.view === 'week') this.select({ view: 'three-day' })
  }

  /** Checks every minute whether a new day has begun, or the user has travelled. */
  #followToday(): void {
    this.effect(
      () => [this.state.selection.zone],
      () => {
        this.#updateToday()
        return pollWhileVisible(this.workspace.environment, MINUTE_MS, this.#updateToday)
      },
    )
  }

  /** Loads the calendars of the selected account, again after signing in. */
  #followSource(): void {
    let lastSource = this.source
    this.effect(
      () => [this.source],
      (source) => {
        if (source !== lastSource) this.#handleSessionChange()
        lastSource = source
      },
    )
    this.effect(
      () => [this.source, this.state.selection.accountId, this.state.reloadCount],
      (source, accountId) => (source ? this.#loadCalendars(source, accountId) : undefined),
    )
  }

  /** Refreshes the calendars while they are visible, and when the user returns to them. */
  #refreshRegularly(): void {
    const { environment, navigation } = this.workspace
    this.effect(
      () => [this.source !== undefined, this.state.dialog !== null],
      // The page isn't notified when a calendar has changed.
      (isAvailable, hasDialog) => {
        if (!isAvailable) return
        if (hasDialog) return environment.onReturn(this.#refreshIfConnected)
        return pollWhileVisible(environment, MINUTE_MS, this.#refreshIfConnected)
      },
    )
    let wasShown = true
    this.effect(
      () => [navigation.state.section === 'calendar'],
      (isShown) => {
        const isReopened = isShown && !wasShown
        wasShown = isShown
        // People often open the calendar right after reading that a meeting was moved.
        return isReopened ? this.#refreshIfConnected() : undefined
      },
    )
  }

  /**
   * Moves to the new day at midnight, and to the device's new time zone after a journey. Keeps a date or time zone that
   * the user has selected.
   */
  #updateToday = (): void => {
    const { zone, deviceZone: previousZone } = this.state.selection
    const deviceZone = localTimeZone()
    if (deviceZone !== previousZone) this.select({ deviceZone, ...(zone === previousZone && { zone: deviceZone }) })
    const { today } = this
    const { selection } = this.state
    if (selection.today !== today) this.select({ today, ...(selection.date === selection.today && { date: today }) })
  }

  selectAccount(accountId: string): void {
    const isShown = accountId === this.state.selection.accountId
    this.batch(() => {
      this.set({ calendars: [], calendarsReady: false, calendarsError: '' })
      this.select({ accountId, calendarId: '' })
      // For example when one more of its calendars was shared. The events of another account are loaded anyway.
      if (isShown) this.#reload()
    })
  }

  /** The new session may have access to other accounts, and may load what failed before. */
  #handleSessionChange(): void {
    const { source } = this
    const { accountId } = this.state.selection
    if (!source?.accounts.some(({ id }) => id === accountId)) this.selectAccount(initialAccount(source)?.id ?? '')
    this.#reload()
  }

  step(direction: 1 | -1): void {
    const { date, view } = this.state.selection
    if (view === 'tasks') return
    this.goTo(
      view === 'month'
        ? stepMonthKeepingDay(date, this.state.displayedMonth, direction)
        : shiftDateByView(date, view === 'today' ? 'day' : view, direction),
    )
  }

  goTo(date: string): void {
    this.batch(() => {
      this.select({ date })
      this.set({ scrollResetCount: this.state.scrollResetCount + 1 })
    })
  }

  refresh = (): void => {
    this.batch(() => {
      this.set({ refreshCount: this.state.refreshCount + 1, isAutoRefreshed: false })
      this.#reload()
      this.birthdays.list.refresh()
    })
  }

  #autoRefresh = (): void => {
    this.batch(() => {
      this.refresh()
      this.set({ isAutoRefreshed: true })
    })
  }

  /** Without a connection, the events stay visible, instead of being covered by errors. */
  #refreshIfConnected = (): (() => void) | undefined => {
    const { calendar } = this.workspace.account.state.source
    const { accountId } = this.state.selection
    return (
      calendar &&
      this.request(
        (signal) => calendar.calendars(accountId, signal),
        this.#autoRefresh,
        () => {},
      )
    )
  }

  #reload = (): void => this.set({ reloadCount: this.state.reloadCount + 1 })

  openEvent = (event: EventSummary): void => this.openDialog({ kind: 'event', event })

  openDialog(dialog: CalendarDialog): void {
    this.set({ dialog })
  }

  closeDialog = (): void => this.set({ dialog: null })

  /** Closes the dialog after it has saved a change. */
  closeAfterSaving(notice: string, savedMove?: EventMoveDraft): void {
    this.batch(() => {
      this.closeDialog()
      this.set({ savedMove, changeCount: this.state.changeCount + 1 })
    })
    this.workspace.notices.notify(notice, 'nav')
  }

  handleCalendarChange = (id: string, deleted: boolean): void => {
    if (deleted && id === this.state.selection.calendarId) this.select({ calendarId: '' })
    this.refresh()
  }

  get canWriteAccount(): boolean {
    return canWriteAccount(this.source, this.state.selection.accountId)
  }

  /** Whether the user can create events and tasks in the selected account. */
  get canWriteEvents(): boolean {
    const { calendars, selection } = this.state
    return !isVirtualCalendarId(selection.calendarId) && this.canWriteAccount && calendars.some(isCalendarWritable)
  }

  canEdit(event: EventSummary): boolean {
    const allows = ({ mayWriteAll, mayWriteOwn }: CalendarRights) => mayWriteAll || mayWriteOwn
    return this.canWriteEvents && allowsEvent(event, this.state.calendars, allows)
  }

  canChangeReminders(event: EventSummary): boolean {
    const allows = ({ mayUpdatePrivate, mayWriteAll }: CalendarRights) => mayUpdatePrivate || mayWriteAll
    const isOwn = this.source !== undefined && hasOwnReminders(this.source, this.state.selection.accountId)
    return isOwn && this.canWriteAccount && allowsEvent(event, this.state.calendars, allows)
  }

  /** Opens the form for a new event, or for a new task in the task view. */
  addItem = (): void => this.openDialog({ kind: this.state.selection.view === 'tasks' ? 'edit-task' : 'edit-event' })

  /** Shows an event and its day, whatever is selected. */
  showEvent(accountId: string, event: EventSummary): void {
    this.showItem(accountId, 'today', event, { kind: 'event', event })
  }

  /** Shows the event or task of a reminder as soon as no dialog is open. */
  showReminder(reminder: ClickedReminder): void {
    this.set({ pendingReminder: reminder, reminderError: '' })
  }

  retryReminder = (): void => {
    const { pendingReminder } = this.state
    if (pendingReminder) this.showReminder({ ...pendingReminder })
  }

  dismissReminder = (): void => this.set({ pendingReminder: null, reminderError: '' })

  /** Shows a dialog for an event or task, and behind it its day. */
  showItem(accountId: string, view: CalendarView, item: EventSummary, dialog: CalendarDialog): void {
    const { selection } = this.state
    const date = eventTiming(item, selection.zone)?.firstDay ?? this.today
    this.batch(() => {
      if (accountId !== selection.accountId) this.selectAccount(accountId)
      this.select({ view, calendarId: '', query: '' })
      this.goTo(date)
      this.openDialog(dialog)
    })
  }

  #loadCalendars(source: CalendarSource, accountId: string): () => void {
    return this.request(
      (signal) => source.calendars(accountId, signal),
      (items) => this.#setCalendars(items),
      (error) => this.set({ calendarsError: errorMessage(error, 'Calendars could not load.') }),
    )
  }

  #setCalendars(items: CalendarItem[]): void {
    const sorted = items.toSorted((a, b) => a.sortOrder - b.sortOrder || a.name.localeCompare(b.name))
    const calendars = reuseIfEqual(this.state.calendars, sorted)
    const { calendarId } = this.state.selection
    const isReadable = calendars.some(({ id, myRights }) => id === calendarId && myRights.mayReadItems)
    this.batch(() => {
      this.set({ calendars, calendarsReady: true, calendarsError: '' })
      if (calendarId && !isReadable) this.select({ calendarId: '' })
    })
  }
}

/** Restores the last selection if its account is still available. */
function initialSelection(saved: CalendarSelection | undefined, source: CalendarSource | undefined): CalendarSelection {
  if (saved && source?.accounts.some(({ id }) => id === saved.accountId)) return saved
  const zone = localTimeZone()
  const today = todayInZone(zone)
  return {
    accountId: initialAccount(source)?.id ?? '',
    zone,
    date: today,
    today,
    deviceZone: zone,
    view: 'today',
    calendarId: '',
    query: '',
    showCompleted: false,
  }
}
