/*
 * Shows the loaded date windows as a scrolling list of rows and loads further windows at either
 * end. The event store supplies the windows, which are turned into an index, then days, then rows.
 * `AgendaScroll` lives outside React's state: it reports when the user nears an edge, and after
 * each render it puts the visible row back in place. A date is pinned to the top until loading has
 * settled, and a search without matches moves the list to the nearest one.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { addDays, dateOf } from '../../lib/calendar-dates.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { Outage } from '../../workspace/Outage.tsx'
import { LeftOutSeries } from '../LeftOutSeries.tsx'
import { extendAgendaWindows, initialAgendaWindows } from '../loading/event-windows.ts'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import { useCalendar, useDayIndex, useLoadedEvents, useToday } from '../use-calendar.ts'
import { AgendaRowView, rangeText } from './AgendaRowView.tsx'
import { agendaDays, agendaRows, nearestMatch } from './agenda-rows.ts'
import { type AgendaPosition, AgendaScroll } from './agenda-scroll.ts'
import './agenda.css'

/** A list of days that grows while the user scrolls. */
export function AgendaView() {
  const calendar = useCalendar()
  // Another date or position key mounts a new `Agenda`, so that its scroll position, windows and
  // search jump start afresh. The same string tells whether a remembered position belongs to this
  // list.
  const key = useStore(calendar, ({ selection }) => JSON.stringify([calendar.positionKey, selection.date]))
  return <Agenda key={key} positionKey={key} />
}

function Agenda({ positionKey }: { positionKey: string }) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ selection }) => selection.date)
  const calendarsReady = useStore(calendar, (state) => state.calendarsReady)
  const calendarsError = useStore(calendar, (state) => state.calendarsError)
  const resets = useStore(calendar, (state) => state.scrollResetCount)

  const memory = useNavigationMemory<AgendaPosition>(calendar.scope, 'calendar-agenda-position')
  const [scroll] = useState(() => new AgendaScroll(positionKey, date, memory))
  // Read only once, because the getter follows the pin and the anchor, which change as the user
  // scrolls. The first windows are loaded around this day.
  const [initialDay] = useState(() => scroll.initialDay)
  const events = useLoadedEvents(() => initialAgendaWindows(initialDay), 'Agenda could not load.')
  const { windows, loading, error } = useStore(events, (state) => state)
  const isSilent = useStore(events, () => events.isAutoRefreshed)

  const today = useToday()
  const index = useDayIndex(windows)
  const failed = Boolean(error || calendarsError)
  const rows = useMemo(() => {
    const days = agendaDays(windows, index, { failed, ready: calendarsReady, loading })
    // These three days keep their own rows even without events. Inside a quiet run, today could
    // not be found by its `data-day`, which holds the first day of the run.
    return agendaRows(days, new Set([date, today, initialDay]))
  }, [windows, index, failed, calendarsReady, loading, date, today, initialDay])

  const isSettled = !loading && !failed && calendarsReady
  // Settled means that no request is running or has failed, which is enough to release the pin.
  // Extending also needs every loaded window to be complete.
  const canExtend = isSettled && events.isComplete
  const extend = (direction: 1 | -1) => {
    // The store is asked again at the time of the call, since a scroll event can come before the
    // next render.
    if (canExtend && !events.state.loading) events.show(extendAgendaWindows(events.state.windows, direction))
  }
  // If a search finds nothing near the selected date, the view jumps to the nearest match, but only once.
  const [hasJumpedToMatch, setHasJumpedToMatch] = useState(false)
  // Undefined as soon as the loaded windows hold any event or task.
  const nearestDay = canExtend && !hasJumpedToMatch ? nearestMatch(windows, index, date) : undefined
  // The flag is set first, so the list stays where it is if the new windows bring no match either.
  // The pin keeps the day at the top while they load.
  useEffect(() => {
    if (!nearestDay) return
    setHasJumpedToMatch(true)
    scroll.pinDate(nearestDay)
    events.show(initialAgendaWindows(nearestDay))
  }, [nearestDay, events, scroll])
  const scroller = useRef<HTMLElement>(null)
  // Has to stay before the effect that restores the position, which does nothing without an
  // element. The returned function removes the listeners on unmount.
  useLayoutEffect(() => scroll.attach(scroller.current!), [scroll])
  const lastScrollReset = useRef(resets)
  // Choosing the same date again leaves the key unchanged, so only the counter tells of it. The
  // ref starts at the current count, which makes the first run do nothing. If the date is loaded,
  // pinning is enough, because the effect below then scrolls to it.
  useLayoutEffect(() => {
    if (lastScrollReset.current === resets) return
    lastScrollReset.current = resets
    scroll.pinDate(date)
    const { windows: loaded } = events.state
    // The end is exclusive: if the last window ends before 2024-06-01, May 31 is loaded and June 1
    // is not.
    const isLoaded = dateOf(loaded[0]!.after) <= date && date < dateOf(loaded.at(-1)!.before)
    if (!isLoaded) events.show(initialAgendaWindows(date))
  }, [resets, date, events, scroll])
  // Runs after every render without a dependency list, because `extend` closes over the current
  // `canExtend` and any render may have moved the rows.
  useLayoutEffect(() => {
    scroll.onEdge = extend
    scroll.restorePosition(isSettled)
  })

  const extendTo = (direction: 1 | -1) => {
    // A date that is still pinned would be pulled back to the top when the new rows appear.
    scroll.unpin()
    extend(direction)
  }
  // Otherwise, Tab would lead to the first event of the last month, and people would need a hundred keys to reach today.
  const keyDown = (event: KeyboardEvent) => {
    const isTab = event.key === 'Tab' && !event.shiftKey
    // Applies only while the timeline itself has the focus. If no control is found, Tab keeps its
    // usual effect.
    if (isTab && event.target === event.currentTarget && scroll.focusVisibleControl()) event.preventDefault()
  }
  const undatedCount = index.undatedEvents.length + index.undatedTasks.length
  return (
    <div className="agenda">
      {error && (
        <Alert retryLabel="Refresh agenda" onRetry={events.refresh}>
          {error}
        </Alert>
      )}
      <LeftOutSeries events={events} />
      <section
        ref={scroller}
        className="agenda-timeline scroller"
        aria-label="Agenda timeline"
        aria-busy={loading}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: scrollable content has to be reachable with the keyboard
        tabIndex={0}
        onKeyDown={keyDown}
      >
        {undatedCount > 0 && (
          <details className="agenda-undated">
            <summary>Dates unavailable ({undatedCount})</summary>
            {index.undatedEvents.map((event) => (
              <EventRow key={event.id} event={event} />
            ))}
            <TaskRows tasks={index.undatedTasks} />
          </details>
        )}
        <button type="button" className="agenda-beyond" disabled={!canExtend} onClick={() => extendTo(-1)}>
          Earlier dates ↑
        </button>
        {rows.map((row) => (
          <AgendaRowView key={`${row.kind}:${row.day}`} row={row} index={index} today={today} />
        ))}
        <button type="button" className="agenda-beyond" disabled={!canExtend} onClick={() => extendTo(1)}>
          Later dates ↓
        </button>
      </section>
      <BackToToday scroller={scroller} today={today} rows={rows.length} onBack={() => scroll.scrollTo(today)} />
      <footer className="list-footer">
        <StatusLine isSilent={isSilent}>
          {loading ? 'Loading agenda...' : countText(index.allEvents.length, index.allTasks.length)}
          {!loading && !events.isComplete && ' · More events have not loaded yet'}
        </StatusLine>
        {!events.isComplete && !loading && !error && (
          <button type="button" className="link" onClick={events.loadMore}>
            Load more agenda events
          </button>
        )}
        <Outage>
          <bdi>{rangeText(dateOf(windows[0]!.after), addDays(dateOf(windows.at(-1)!.before), -1))}</bdi>
        </Outage>
      </footer>
    </div>
  )
}

function countText(events: number, tasks: number): string {
  // Tasks are left out when there are none, whereas events are counted even at zero.
  return pluralize(events, 'event') + (tasks ? ` · ${pluralize(tasks, 'task')}` : '')
}

interface BackToTodayProps {
  scroller: { current: HTMLElement | null }
  today: string
  /** The number of rows. If it changes, today's row may have been added. */
  rows: number
  onBack(): void
}

/** Visible while today is out of sight. */
function BackToToday({ scroller, today, rows, onBack }: BackToTodayProps) {
  const [isOutOfSight, setIsOutOfSight] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: today may be among the new rows
  useEffect(() => {
    // Without a row for today there is nothing to scroll to, so the button stays hidden.
    const root = scroller.current
    const row = root?.querySelector(`[data-day="${today}"]`)
    if (!row) {
      setIsOutOfSight(false)
      return
    }
    // Visibility is measured against the timeline, not the page. One call can deliver several
    // changes of the row, of which the last is current.
    const observer = new IntersectionObserver((entries) => setIsOutOfSight(!entries.at(-1)!.isIntersecting), { root })
    observer.observe(row)
    return () => observer.disconnect()
  }, [scroller, today, rows])
  if (!isOutOfSight) return null
  return (
    <button type="button" className="button agenda-back" onClick={onBack}>
      Back to today
    </button>
  )
}
