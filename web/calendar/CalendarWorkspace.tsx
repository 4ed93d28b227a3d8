/*
 * Creates the calendar store and builds the calendar page around it. `CalendarWorkspace` owns the
 * store, starts it, runs commands from other sections on it and provides it through the context.
 * The components below subscribe to the parts they show and change them only through the store's
 * methods, so a click in the header reaches the views by way of the store. Without a source, an
 * explanation replaces the whole page. The page puts some of its controls into slots of the shell,
 * and shows one view at a time.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { onCalendarChanged } from '../events/calendar-changed.ts'
import { formatLongDate } from '../lib/calendar-dates.ts'
import { useStore } from '../lib/use-store.ts'
import { Alert } from '../ui/Alert.tsx'
import { CLASS } from '../ui/class-names.ts'
import { EmptyState } from '../ui/EmptyState.tsx'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { SegmentedControl } from '../ui/SegmentedControl.tsx'
import { ShellSlot, useShellSlots } from '../ui/ShellSlot.tsx'
import { useCloseOnBack } from '../ui/use-close-on-back.ts'
import { OtherAccountNote, OtherMailboxNote } from '../workspace/OtherAccountNote.tsx'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import { AgendaView } from './agenda/AgendaView.tsx'
import { CalendarDialogs } from './CalendarDialogs.tsx'
import { CalendarFilters } from './CalendarFilters.tsx'
import { Calendar, type CalendarView } from './calendar-store.ts'
import { FeedNotices } from './feeds/FeedNotices.tsx'
import { TimeGridView } from './grid/TimeGridView.tsx'
import { MonthLayout } from './month/MonthLayout.tsx'
import { TaskList } from './tasks/TaskList.tsx'
import { TodayView } from './today/TodayView.tsx'
import { CalendarContext, useCalendar, useToday } from './use-calendar.ts'
import '../ui/panel.css'
import '../ui/sidebar-note.css'
import './calendar-workspace.css'

/**
 * The order here is the order of the buttons. The values also appear in labels such as "Next
 * month".
 */
const VIEWS: { value: CalendarView; label: string }[] = [
  { value: 'today', label: 'Today' },
  { value: 'month', label: 'Month' },
  { value: 'three-day', label: '3-day' },
  { value: 'week', label: 'Week' },
  { value: 'agenda', label: 'Agenda' },
  { value: 'tasks', label: 'Tasks' },
]

interface CalendarWorkspaceProps {
  /** A command from another section, for example to show an event. */
  pendingCommand?: (calendar: Calendar) => void
}

export function CalendarWorkspace({ pendingCommand }: CalendarWorkspaceProps) {
  const workspace = useWorkspace()
  // The initializer keeps one store for as long as the component is mounted. A later render
  // doesn't replace it, even if `workspace` is another object.
  const [calendar] = useState(() => new Calendar(workspace))
  // Effects run in the order in which they are declared, so the store is started before a pending
  // command uses it.
  useEffect(() => calendar.start(), [calendar])
  // The command runs again only if it is another function. Rendering again with the same one
  // doesn't repeat it.
  useEffect(() => {
    pendingCommand?.(calendar)
  }, [calendar, pendingCommand])
  useEffect(() => onCalendarChanged(calendar.refresh), [calendar])
  const isAvailable = useStore(calendar, () => calendar.source !== undefined)
  return <CalendarContext value={calendar}>{isAvailable ? <CalendarPage /> : <CalendarUnavailable />}</CalendarContext>
}

function CalendarUnavailable() {
  const isLive = useSource().mode === 'live'
  return (
    <section className={`${CLASS.calendarWorkspace} panel`}>
      <EmptyState icon="calendar-days" title="Calendar">
        <p>
          {isLive
            ? 'This connection does not advertise an accessible calendar account.'
            : 'Connect an account to browse its calendars.'}
        </p>
        <p>Mail is still available.</p>
        <OtherMailboxNote section="calendar" />
      </EmptyState>
    </section>
  )
}

function CalendarPage() {
  const calendar = useCalendar()
  const isVisible = useSection() === 'calendar'
  const hasSidebar = useShellSlots() !== null
  const view = useStore(calendar, ({ selection }) => selection.view)
  const accountId = useStore(calendar, ({ selection }) => selection.accountId)
  // This is part of the React key of the today, month and time grid views. A new value mounts the
  // view again and drops its local state, such as a scroll position. The agenda and the tasks
  // don't use it.
  const positionKey = useStore(calendar, () => calendar.positionKey)
  const isWide = useStore(calendar, (state) => state.isWide)
  const page = useRef<HTMLElement>(null)
  // The observer also reports the size once after it starts, so the store learns the width without
  // any resizing. It measures the page and not the window, as other parts of the shell can take up
  // space.
  useLayoutEffect(() => {
    const resizeObserver = new ResizeObserver(([entry]) => calendar.adaptToWidth(entry!.contentRect.width))
    resizeObserver.observe(page.current!)
    return () => resizeObserver.disconnect()
  }, [calendar])
  const error = useStore(calendar, (state) => state.calendarsError)
  // A narrow page doesn't offer the week. This only removes the button; the selected view is left
  // to the store.
  const views = (
    <SegmentedControl
      label="Calendar view"
      options={isWide ? VIEWS : VIEWS.filter(({ value }) => value !== 'week')}
      value={view}
      onChange={(next) => calendar.selectView(next)}
    />
  )
  // The page stays mounted while another section is open, so `active` tells the slots when the
  // calendar's controls belong in the shell. The key of the time grid includes the view, since
  // both grid views use the same component and would otherwise share state when the user switches
  // between them.
  return (
    <section ref={page} className={`${CLASS.calendarWorkspace} panel`} aria-label="Calendar workspace">
      <header className="calendar-header">
        <CalendarTitle />
        <ShellSlot area="action" active={isVisible}>
          <NewItemButton />
        </ShellSlot>
        <NavigationButtons />
        <ShellSlot area="tools" active={isVisible}>
          {views}
        </ShellSlot>
        <ShellSlot area="navigation" active={isVisible}>
          <CalendarFilters isCollapsible={!hasSidebar} />
        </ShellSlot>
      </header>
      <OtherAccountNote section="calendar" accountId={accountId} onShowOwn={(id) => calendar.selectAccount(id)} />
      <ActiveFilters />
      <ReminderBanner />
      {error && <Alert onRetry={calendar.refresh}>{error}</Alert>}
      {view === 'today' && <TodayView key={positionKey} />}
      {view === 'month' && <MonthLayout key={positionKey} />}
      {(view === 'three-day' || view === 'week') && <TimeGridView key={view + positionKey} view={view} />}
      {view === 'agenda' && <AgendaView />}
      {view === 'tasks' && <TaskList />}
      <FeedNotices />
      <CalendarDialogs />
    </section>
  )
}

function CalendarTitle() {
  const calendar = useCalendar()
  const { view, date } = useStore(calendar, ({ selection }) => selection)
  const month = useStore(calendar, (state) => state.displayedMonth)
  // The month view has its own `displayedMonth`, which can differ from the month of the selected
  // date. The today, three-day and week views all reach the last line and show the selected date.
  const title = () => {
    if (view === 'agenda') return 'Agenda'
    if (view === 'tasks') return 'Tasks'
    if (view === 'month') return formatLongDate(month, { month: 'long', year: 'numeric' })
    return formatLongDate(date, { weekday: 'short', month: 'short', day: 'numeric' })
  }
  return (
    <h1>
      <small>YOUR SCHEDULE</small>
      <span aria-live="polite">{title()}</span>
    </h1>
  )
}

function NewItemButton() {
  const calendar = useCalendar()
  // Without this permission the button is left out, not disabled.
  const isAllowed = useStore(calendar, () => calendar.canWriteEvents)
  const view = useStore(calendar, ({ selection }) => selection.view)
  if (!isAllowed) return null
  return (
    <button
      type="button"
      className={`${CLASS.compose} ${CLASS.workbenchPrimary} ${CLASS.calendarNewEvent}`}
      onClick={calendar.addItem}
    >
      <Icon name="plus" />
      {view === 'tasks' ? 'New Task' : 'New Event'}
    </button>
  )
}

/**
 * On phones, the search field and the calendar filter are in the sidebar, which is usually closed. Without this, the
 * other events would seem to be missing.
 */
function ActiveFilters() {
  const calendar = useCalendar()
  const isVisible = useSection() === 'calendar'
  // A query of spaces only is trimmed to nothing and doesn't count as a filter.
  const query = useStore(calendar, ({ selection }) => selection.query.trim())
  // Undefined for the empty ID of "Visible calendars", and also for an ID that isn't in the list.
  const calendarName = useStore(calendar, ({ calendars, selection }) => {
    return calendars.find(({ id }) => id === selection.calendarId)?.name
  })
  // This clears the search but keeps the chosen calendar. The visibility is checked because the
  // component stays mounted while another section is open.
  useCloseOnBack(query !== '' && isVisible, () => calendar.select({ query: '' }))
  if (!query && calendarName === undefined) return null
  // A search for "tea" in the calendar "Work" reads: Only matches of “tea” in “Work” are shown.
  // Without a search it reads: Only entries in “Work” are shown. The button resets both filters at
  // once.
  return (
    <p className="sidebar-note">
      Only {query ? `matches of “${query}”` : 'entries'}
      {calendarName !== undefined && ` in “${calendarName}”`} are shown.{' '}
      <button type="button" className="link" onClick={() => calendar.select({ query: '', calendarId: '' })}>
        Show all
      </button>
    </p>
  )
}

/** Shown if the event or task of a clicked reminder couldn't be opened. */
function ReminderBanner() {
  const calendar = useCalendar()
  const error = useStore(calendar, ({ reminderError }) => reminderError)
  if (!error) return null
  // The store's methods are passed on without a wrapper, here and for `refresh` and `addItem`.
  // They must therefore work without `this` being set by the call, and cope with a click event as
  // their argument.
  return (
    <Alert
      action={
        <>
          <button type="button" onClick={calendar.retryReminder}>
            Retry reminder
          </button>
          <button type="button" onClick={calendar.dismissReminder}>
            Dismiss reminder
          </button>
        </>
      }
    >
      {error}
    </Alert>
  )
}

function NavigationButtons() {
  const calendar = useCalendar()
  const { view, date } = useStore(calendar, ({ selection }) => selection)
  // The label compares the selected date with this value from the last render, while a click reads
  // `calendar.today` at that moment.
  const today = useToday()
  // The task list has no position in time, so only the refresh button is left there. `step` gets
  // just the direction, 1 or -1, and the distance is up to the store.
  return (
    <div className="calendar-steps">
      {view !== 'tasks' && (
        <>
          <IconButton name="chevron-left" label={`Previous ${view}`} onClick={() => calendar.step(-1)} />
          <button type="button" className="button" onClick={() => calendar.goTo(calendar.today)}>
            {date === today ? 'Today' : 'Back to today'}
          </button>
          <IconButton name="chevron-right" label={`Next ${view}`} onClick={() => calendar.step(1)} />
        </>
      )}
      <IconButton name="rotate-cw" label="Refresh calendar" onClick={calendar.refresh} />
    </div>
  )
}
