import type { CalendarItem, CalendarRights, EventSummary } from '../../shared/calendar/calendar.ts'
import { initialAccount } from '../api/initial-account.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { fetchCalendarAlertDetail } from '../api/reminder-detail.ts'
import type { ClickedReminder } from '../api/reminder-notices.ts'
import { allowsEvent, canWriteAccount, hasOwnReminders, isCalendarWritable } from '../events/calendar-rights.ts'
import { shiftDateByView, stepMonthKeepingDay, todayInZone, visibleDays } from '../lib/calendar-dates.ts'
import { eventTiming } from '../lib/event-timing.ts'
import { reuseIfEqual } from '../lib/reuse-if-equal.ts'
import { localTimeZone } from '../lib/local-date-time.ts'
import { errorMessage } from '../lib/error-message.ts'
import { pollWhileVisible } from '../lib/poll-while-visible.ts'
import { memoizeLast } from '../lib/memoize-last.ts'
import { Store } from '../lib/store.ts'
import { openNavigationMemory } from '../ui/navigation-memory.ts'
import { workspaceScope } from '../workspace/account.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { isAddedCalendarId } from './added-calendars.ts'
import { ContactBirthdays } from './birthdays/contact-birthdays.ts'
import { withContactBirthdays } from './birthdays/with-contact-birthdays.ts'
import type { CalendarDialog } from './calendar-dialog.ts'
import type { EventMoveDraft } from './event-move.ts'
import { type FeedNotice, withSubscribedFeeds } from './feeds/subscribed-feeds.ts'
import { type ItemFilter, itemFilter } from './loading/day-index.ts'

export type CalendarView = 'today' | 'month' | 'three-day' | 'week' | 'agenda' | 'tasks'

/** What is shown of the calendars. */
export interface CalendarPlace {
  accountId: string
  /** Its clock is the one that all times are told on. */
  zone: string
  date: string
  /** What day it was when it was shown last. */
  today: string
  view: CalendarView
  /** Empty for all that are visible. */
  calendarId: string
  query: string
  showCompleted: boolean
}

interface CalendarState {
  place: CalendarPlace
  /** A day of the month that the month sheet has in view. */
  month: string
  /** Of the shown account, in their order. */
  calendars: CalendarItem[]
  calendarsReady: boolean
  calendarsError: string
  /** Rises when there is something new: what is shown is read again. */
  refreshes: number
  /** Rises when events were changed here, which concerns nothing else. */
  changes: number
  /** Rises when subscribed calendars, too, are to be asked again. */
  rounds: number
  /** What is to be said of subscribed calendars, by account. */
  feedNotices: Record<string, FeedNotice[]>
  /** Rises when a button has led to a date, also to the one that was chosen before. */
  resets: number
  /** There is room for a week. */
  wide: boolean
  /** What lies over the calendar. */
  dialog: CalendarDialog | null
  /** The last event that was dragged, once it is saved: it is drawn there before it is read again. */
  moved?: EventMoveDraft
  /** A clicked one, until what it is about is shown. */
  reminder: ClickedReminder | null
  /** Why that cannot be shown. */
  reminderError: string
}

const WEEK_WIDTH = 600
const MINUTE = 60_000
const UNKNOWN_COLOR = '#9cccf1'

/** The calendars of the sign-in: which days of them are shown, and how. */
export class Calendar extends Store<CalendarState> {
  readonly workspace: Workspace
  readonly scope: string
  readonly #filter = memoizeLast(itemFilter)
  readonly birthdays: ContactBirthdays
  #deviceZone = localTimeZone()
  readonly #withAdded = memoizeLast((source: CalendarSource) => {
    const withFeeds = withSubscribedFeeds(source, {
      clock: this.workspace.environment.clock,
      round: () => this.state.rounds,
      tell: (accountId, notices) => this.set({ feedNotices: { ...this.state.feedNotices, [accountId]: notices } }),
      arrived: this.#reload,
    })
    return withContactBirthdays(withFeeds, () => this.birthdays.shown)
  })

  constructor(workspace: Workspace) {
    const { source } = workspace.account.state
    const scope = workspaceScope(source)
    const memory = openNavigationMemory<CalendarPlace>(scope, 'calendar')
    const place = placeOf(memory.saved, source.calendar)
    super(
      {
        place,
        month: place.date,
        calendars: [],
        calendarsReady: false,
        calendarsError: '',
        refreshes: 0,
        changes: 0,
        rounds: 0,
        feedNotices: {},
        resets: 0,
        wide: true,
        dialog: null,
        reminder: null,
        reminderError: '',
      },
      workspace.account,
    )
    this.workspace = workspace
    this.scope = scope
    this.birthdays = new ContactBirthdays(workspace, this.#reload)
    this.effect(
      () => [this.state.place],
      (place) => memory.save(place),
    )
    this.effect(
      () => [],
      () => this.birthdays.start(),
    )
    this.effect(
      () => [this.state.place.zone],
      () => {
        this.#keepDay()
        return pollWhileVisible(workspace.environment, MINUTE, this.#keepDay)
      },
    )
    let connected = this.source
    this.effect(
      () => [this.source],
      (source) => {
        if (source !== connected) this.#sessionChanged()
        connected = source
      },
    )
    this.effect(
      () => [this.source, this.state.place.accountId, this.state.refreshes],
      (source, accountId) => (source ? this.#loadCalendars(source, accountId) : undefined),
    )
    this.effect(
      () => [this.source !== undefined && !this.state.dialog],
      // Nobody tells when a calendar has changed.
      (canRefresh) => (canRefresh ? pollWhileVisible(workspace.environment, MINUTE, this.refresh) : undefined),
    )
    this.effect(
      () => [this.state.reminder, this.source?.connectionVersion, this.state.dialog === null],
      () => this.#openReminder(),
    )
  }

  /**
   * The user's calendars, and those that Tavro adds. The same object for as long as the sign-in lasts, whatever comes of
   * these. Absent in the sample mailbox and for accounts without calendars.
   */
  get source(): CalendarSource | undefined {
    const { calendar } = this.workspace.account.state.source
    return calendar?.accounts.length ? this.#withAdded(calendar) : undefined
  }

  /** Names what is shown but for its date: places in it are remembered under this name. */
  get positionKey(): string {
    const { accountId, zone, calendarId, query, showCompleted } = this.state.place
    return JSON.stringify([accountId, zone, calendarId, query, showCompleted])
  }

  /** Which events and tasks are shown of those that were read. */
  get filter(): ItemFilter {
    const { calendars, place } = this.state
    return this.#filter(calendars, place.calendarId, place.showCompleted)
  }

  get today(): string {
    return todayInZone(this.state.place.zone)
  }

  colorOf({ calendarIds }: EventSummary): string {
    return this.state.calendars.find(({ id }) => calendarIds.includes(id))?.color ?? UNKNOWN_COLOR
  }

  namesOf({ calendarIds }: EventSummary): string[] {
    return this.state.calendars.filter(({ id }) => calendarIds.includes(id)).map(({ name }) => name)
  }

  show(changes: Partial<CalendarPlace>): void {
    this.set({ place: { ...this.state.place, ...changes } })
  }

  /** "Today" leads to today, too; from other days of a grid it leads there within the grid. */
  showView(view: CalendarView): void {
    if (view !== 'today') this.show({ view })
    else this.show(this.isAway ? { date: this.today } : { view, date: this.today })
  }

  /** A grid shows other days than today. */
  get isAway(): boolean {
    const { date, view } = this.state.place
    return (view === 'week' || view === 'three-day') && !visibleDays(date, view).includes(this.today)
  }

  /** A week needs room. */
  fit(width: number): void {
    // A section that is hidden has no width, and comes back as it was.
    if (!width) return
    const wide = width >= WEEK_WIDTH
    if (wide !== this.state.wide) this.set({ wide })
    if (!wide && this.state.place.view === 'week') this.show({ view: 'three-day' })
  }

  /**
   * Whoever looks at today still does so when the day has turned, and on the clock of the device also after a journey.
   * Who chose another day or zone stays there.
   */
  #keepDay = (): void => {
    const before = this.#deviceZone
    this.#deviceZone = localTimeZone()
    if (this.#deviceZone !== before && this.state.place.zone === before) this.show({ zone: this.#deviceZone })
    const { today } = this
    const { place } = this.state
    if (place.today !== today) this.show({ today, ...(place.date === place.today && { date: today }) })
  }

  /** In another account there are other calendars. */
  showAccount(accountId: string): void {
    this.set({ calendars: [], calendarsReady: false, calendarsError: '' })
    this.show({ accountId, calendarId: '' })
  }

  /** It may reach other accounts, and read what the one before could not. */
  #sessionChanged(): void {
    const { source } = this
    const { accountId } = this.state.place
    if (!source?.accounts.some(({ id }) => id === accountId)) this.showAccount(initialAccount(source)?.id ?? '')
    this.#reload()
  }

  step(direction: 1 | -1): void {
    const { date, view } = this.state.place
    if (view === 'tasks') return
    this.goTo(
      view === 'month'
        ? stepMonthKeepingDay(date, this.state.month, direction)
        : shiftDateByView(date, view === 'today' ? 'day' : view, direction),
    )
  }

  goTo(date: string): void {
    this.batch(() => {
      this.show({ date })
      this.set({ resets: this.state.resets + 1 })
    })
  }

  refresh = (): void => {
    this.batch(() => {
      this.set({ rounds: this.state.rounds + 1 })
      this.#reload()
      this.birthdays.list.refresh()
    })
  }

  #reload = (): void => this.set({ refreshes: this.state.refreshes + 1 })

  open = (event: EventSummary): void => this.openDialog({ kind: 'event', event })

  openDialog(dialog: CalendarDialog): void {
    this.set({ dialog })
  }

  close = (): void => this.set({ dialog: null })

  /** The open dialog has written something, and is done. */
  saved(notice: string, moved?: EventMoveDraft): void {
    this.batch(() => {
      this.close()
      this.set({ moved, changes: this.state.changes + 1 })
    })
    this.workspace.notices.notify(notice, 'nav')
  }

  calendarChanged = (id: string, deleted: boolean): void => {
    if (deleted && id === this.state.place.calendarId) this.show({ calendarId: '' })
    this.refresh()
  }

  get canWriteAccount(): boolean {
    return canWriteAccount(this.source, this.state.place.accountId)
  }

  /** New events and tasks can be made here. */
  get canWriteEvents(): boolean {
    const { calendars, place } = this.state
    return !isAddedCalendarId(place.calendarId) && this.canWriteAccount && calendars.some(isCalendarWritable)
  }

  mayEdit(event: EventSummary): boolean {
    const allows = ({ mayWriteAll, mayWriteOwn }: CalendarRights) => mayWriteAll || mayWriteOwn
    return this.canWriteEvents && allowsEvent(event, this.state.calendars, allows)
  }

  mayRemind(event: EventSummary): boolean {
    const allows = ({ mayUpdatePrivate, mayWriteAll }: CalendarRights) => mayUpdatePrivate || mayWriteAll
    const isOwn = this.source !== undefined && hasOwnReminders(this.source, this.state.place.accountId)
    return isOwn && this.canWriteAccount && allowsEvent(event, this.state.calendars, allows)
  }

  /** Begins what the shown view is about. */
  addItem = (): void => this.openDialog({ kind: this.state.place.view === 'tasks' ? 'edit-task' : 'edit-event' })

  /** Shows an event on its day, whatever was shown before. */
  showEvent(accountId: string, event: EventSummary): void {
    this.#reveal(accountId, 'today', event, { kind: 'event', event })
  }

  /** The same for what a reminder is about, as soon as no dialog is open. */
  showReminder(reminder: ClickedReminder): void {
    this.set({ reminder, reminderError: '' })
  }

  retryReminder = (): void => {
    const { reminder } = this.state
    if (reminder) this.showReminder({ ...reminder })
  }

  dismissReminder = (): void => this.set({ reminder: null, reminderError: '' })

  #reveal(accountId: string, view: CalendarView, item: EventSummary, dialog: CalendarDialog): void {
    const { place } = this.state
    const date = eventTiming(item, place.zone)?.firstDay ?? this.today
    this.batch(() => {
      if (accountId !== place.accountId) this.showAccount(accountId)
      this.show({ view, calendarId: '', query: '' })
      this.goTo(date)
      this.openDialog(dialog)
    })
  }

  #openReminder(): (() => void) | undefined {
    const { source } = this
    const { reminder, dialog } = this.state
    if (!source || !reminder || dialog) return undefined
    this.set({ reminderError: '' })
    return this.request(
      (signal) => this.#findReminder(source, reminder, signal),
      (reveal) => reveal(),
      (error) => this.set({ reminderError: errorMessage(error, 'The reminder could not open.') }),
    )
  }

  /** Gives what shows it. */
  async #findReminder(source: CalendarSource, reminder: ClickedReminder, signal: AbortSignal): Promise<() => void> {
    const { accountId } = reminder
    const { zone } = this.state.place
    const { accounts, connectionId, connectionVersion } = source
    if (!accounts.some(({ id }) => id === accountId)) throw new Error('This calendar account is no longer available.')
    const about = await fetchCalendarAlertDetail(reminder, 'open', signal, connectionId, connectionVersion, zone)
    if (!about.item) throw new Error('This reminder no longer points to an available event.')
    return () =>
      this.batch(() => {
        this.dismissReminder()
        if (about.kind === 'task')
          this.#reveal(accountId, 'tasks', about.item, { kind: 'task', task: about.item, reminder })
        else this.#reveal(accountId, 'today', about.item, { kind: 'event', event: about.item, reminder })
      })
  }

  #loadCalendars(source: CalendarSource, accountId: string): () => void {
    return this.request(
      (signal) => source.calendars(accountId, signal),
      (items) => this.#calendarsCame(items),
      (error) => this.set({ calendarsError: errorMessage(error, 'Calendars could not load.') }),
    )
  }

  #calendarsCame(items: CalendarItem[]): void {
    const sorted = items.toSorted((a, b) => a.sortOrder - b.sortOrder || a.name.localeCompare(b.name))
    const calendars = reuseIfEqual(this.state.calendars, sorted)
    const { calendarId } = this.state.place
    const isReadable = calendars.some(({ id, myRights }) => id === calendarId && myRights.mayReadItems)
    this.batch(() => {
      this.set({ calendars, calendarsReady: true, calendarsError: '' })
      if (calendarId && !isReadable) this.show({ calendarId: '' })
    })
  }
}

/** Where the user was, unless that account has gone. */
function placeOf(saved: CalendarPlace | undefined, source: CalendarSource | undefined): CalendarPlace {
  if (saved && source?.accounts.some(({ id }) => id === saved.accountId)) return saved
  const zone = localTimeZone()
  const today = todayInZone(zone)
  return {
    accountId: initialAccount(source)?.id ?? '',
    zone,
    date: today,
    today,
    view: 'today',
    calendarId: '',
    query: '',
    showCompleted: false,
  }
}
