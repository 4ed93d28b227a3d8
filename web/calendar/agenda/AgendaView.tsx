import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { addDays, dateOf } from '../../lib/calendar-dates.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { useRestoreFocus } from '../../ui/use-restore-focus.ts'
import { LeftOutSeries } from '../LeftOutSeries.tsx'
import { extendAgendaWindows, initialAgendaWindows } from '../loading/event-windows.ts'
import { EventRow } from '../rows/EventRow.tsx'
import { TaskRows } from '../rows/TaskRows.tsx'
import { useCalendar, useDayIndex, useLoadedEvents, useToday } from '../use-calendar.ts'
import { AgendaRowView, rangeText } from './AgendaRowView.tsx'
import { agendaDays, agendaRows, nearestMatch } from './agenda-model.ts'
import { type AgendaPosition, AgendaScroll } from './agenda-scroll.ts'
import './agenda.css'

/** The days one below the other, as far as somebody scrolls. */
export function AgendaView() {
  const calendar = useCalendar()
  const key = useStore(calendar, ({ place }) => JSON.stringify([calendar.positionKey, place.date]))
  return <Agenda key={key} positionKey={key} />
}

function Agenda({ positionKey }: { positionKey: string }) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ place }) => place.date)
  const calendarsReady = useStore(calendar, (state) => state.calendarsReady)
  const calendarsError = useStore(calendar, (state) => state.calendarsError)
  const resets = useStore(calendar, (state) => state.resets)

  const memory = useNavigationMemory<AgendaPosition>(calendar.scope, 'calendar-agenda-position')
  const [scroll] = useState(() => new AgendaScroll(positionKey, date, memory))
  const [begin] = useState(() => scroll.day)
  const events = useLoadedEvents(() => initialAgendaWindows(begin), 'Agenda could not load.')
  const { windows, loading, error } = useStore(events, (state) => state)

  const today = useToday()
  const index = useDayIndex(windows)
  const failed = Boolean(error || calendarsError)
  const rows = useMemo(() => {
    const days = agendaDays(windows, index, { failed, ready: calendarsReady, loading })
    return agendaRows(days, new Set([date, today, begin]))
  }, [windows, index, failed, calendarsReady, loading, date, today, begin])

  const settled = !loading && !failed && calendarsReady
  const mayExtend = settled && events.complete
  const extend = (direction: 1 | -1) => {
    if (mayExtend && !events.state.loading) events.show(extendAgendaWindows(events.state.windows, direction))
  }
  // A search that finds nothing around its day goes where there is something, once.
  const [sought, setSought] = useState(false)
  const nearest = mayExtend && !sought ? nearestMatch(windows, index, date) : undefined
  useEffect(() => {
    if (!nearest) return
    setSought(true)
    scroll.pin(nearest)
    events.show(initialAgendaWindows(nearest))
  }, [nearest, events, scroll])
  const scroller = useRef<HTMLElement>(null)
  useLayoutEffect(() => scroll.attach(scroller.current!), [scroll])
  const seenResets = useRef(resets)
  useLayoutEffect(() => {
    if (seenResets.current === resets) return
    seenResets.current = resets
    scroll.pin(date)
    const { windows: shown } = events.state
    const isThere = dateOf(shown[0]!.after) <= date && date < dateOf(shown.at(-1)!.before)
    if (!isThere) events.show(initialAgendaWindows(date))
  }, [resets, date, events, scroll])
  useLayoutEffect(() => {
    scroll.onEdge = extend
    scroll.place(settled)
  })

  const view = useRef<HTMLDivElement>(null)
  useRestoreFocus(view, loading, () => () => view.current?.querySelector('footer button') ?? scroller.current)

  const goBeyond = (direction: 1 | -1) => {
    scroll.release()
    extend(direction)
  }
  const undated = index.undatedEvents.length + index.undatedTasks.length
  return (
    <div ref={view} className="agenda">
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
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls is reached with the keyboard
        tabIndex={0}
      >
        {undated > 0 && (
          <details className="agenda-undated">
            <summary>Dates unavailable ({undated})</summary>
            {index.undatedEvents.map((event) => (
              <EventRow key={event.id} event={event} />
            ))}
            <TaskRows tasks={index.undatedTasks} />
          </details>
        )}
        <button type="button" className="agenda-beyond" disabled={!mayExtend} onClick={() => goBeyond(-1)}>
          Earlier dates ↑
        </button>
        {rows.map((row) => (
          <AgendaRowView key={`${row.kind}:${row.day}`} row={row} index={index} today={today} />
        ))}
        <button type="button" className="agenda-beyond" disabled={!mayExtend} onClick={() => goBeyond(1)}>
          Later dates ↓
        </button>
      </section>
      <BackToToday scroller={scroller} today={today} rows={rows.length} onBack={() => scroll.scrollTo(today)} />
      <footer className="list-footer">
        <span role="status">
          {loading ? 'Loading agenda...' : countText(index.allEvents.length, index.allTasks.length)}
          {!loading && !events.complete && ' · More events have not loaded yet'}
        </span>
        {!events.complete && !loading && !error && (
          <button type="button" className="link" onClick={events.more}>
            Load more agenda events
          </button>
        )}
        <span>{rangeText(dateOf(windows[0]!.after), addDays(dateOf(windows.at(-1)!.before), -1))}</span>
      </footer>
    </div>
  )
}

function countText(events: number, tasks: number): string {
  return pluralize(events, 'event') + (tasks ? ` · ${pluralize(tasks, 'task')}` : '')
}

interface BackToTodayProps {
  scroller: { current: HTMLElement | null }
  today: string
  /** Another number of rows may have brought today's. */
  rows: number
  onBack(): void
}

/** There while today is out of sight. */
function BackToToday({ scroller, today, rows, onBack }: BackToTodayProps) {
  const [away, setAway] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: new rows need another look
  useEffect(() => {
    const root = scroller.current
    const row = root?.querySelector(`[data-day="${today}"]`)
    if (!row) {
      setAway(false)
      return
    }
    const observer = new IntersectionObserver((moments) => setAway(!moments.at(-1)!.isIntersecting), { root })
    observer.observe(row)
    return () => observer.disconnect()
  }, [scroller, today, rows])
  if (!away) return null
  return (
    <button type="button" className="button agenda-back" onClick={onBack}>
      Back to today
    </button>
  )
}
