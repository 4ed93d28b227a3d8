import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { addDays, formatLongDate, todayInZone, visibleDays } from '../../lib/calendar-dates.ts'
import { timeZoneName } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { gridWindows } from '../loading/event-windows.ts'
import { TaskRows } from '../rows/TaskRows.tsx'
import { UndatedItems } from '../rows/UndatedItems.tsx'
import { LoadError, ScheduleFooter } from '../ScheduleFooter.tsx'
import { SnapScroller } from '../snap-scroller.ts'
import { HORIZONTAL_STEPS, stepForKey } from '../step-for-key.ts'
import { useCalendar, useDayIndex, useEventWindows, useNow } from '../use-calendar.ts'
import { DayWeatherChip } from '../weather/DayWeatherChip.tsx'
import { AllDayShelf } from './AllDayShelf.tsx'
import { DayColumn, INITIAL_MINUTE } from './DayColumn.tsx'
import { EventMoves } from './event-moves.ts'
import { type FindEvent, GridDrag } from './grid-drag.ts'
import './time-grid.css'

type GridView = 'week' | 'three-day'

/** The remembered scroll position. */
interface GridPosition {
  key: string
  top: number
}

const DAY_COUNT = { week: 7, 'three-day': 3 }
const HOURS = Array.from({ length: 24 }, (_, hour) => hour)
/** The number of batches to load per range until the user asks for more. */
const MAX_BATCHES = 5

/**
 * The week and the 3-day view. The days before and after the visible ones are rendered as well, so that the user can
 * swipe to them.
 */
export function TimeGridView({ view }: { view: GridView }) {
  const calendar = useCalendar()
  const { date, zone } = useStore(calendar, ({ selection }) => selection)
  const events = useEventWindows(gridWindows(date, view), MAX_BATCHES)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))
  const now = Temporal.Instant.fromEpochMilliseconds(useNow()).toZonedDateTimeISO(zone)
  const today = todayInZone(zone)

  const visible = visibleDays(date, view)
  const [first = date] = visible
  const span = DAY_COUNT[view]
  const columns = Array.from({ length: 3 * span }, (_, column) => addDays(first, column - span))
  const isOffScreen = (day: string) => !visible.includes(day)
  const firstInteractiveDay = useFirstInteractiveDay(first, span)
  const isInert = (day: string) => day < firstInteractiveDay || day >= addDays(firstInteractiveDay, span)
  // The id isn't enough: at Stalwart, each reply to a series can give its occurrences other ids, and weeks that were loaded
  // before and after it are shown together.
  const findEvent = (day: string, id: string) => index.events.get(day)?.find((event) => event.id === id)
  const { scroller, drag, moves, keyDown } = useGridScroller(view, first, findEvent)
  return (
    <>
      <LoadError events={events} />
      <section
        ref={scroller}
        className="calendar-time-scroll"
        aria-label={view === 'week' ? 'Week time grid' : '3-day time grid'}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it
        tabIndex={0}
        onKeyDown={keyDown}
      >
        <div className="time-grid" style={{ '--day-count': columns.length } as CSSProperties}>
          <div className="calendar-time-head">
            <small className="time-zone">{timeZoneName(zone).split('/').at(-1)!.replaceAll('_', ' ')}</small>
            {columns.map((day) => (
              <button
                key={day}
                type="button"
                className="time-date"
                data-grid-day={day}
                aria-description={formatLongDate(day)}
                aria-current={day === today ? 'date' : undefined}
                inert={isOffScreen(day)}
                onClick={() => calendar.select({ date: day })}
              >
                {formatLongDate(day, { weekday: 'short' })}
                <strong>{Number(day.slice(8))}</strong>
                <DayWeatherChip date={day} />
              </button>
            ))}
            <AllDayShelf view={view} days={visible} events={index.events} />
            {visible.some((day) => index.tasks.has(day)) && (
              <>
                <small className="time-zone">Tasks</small>
                {columns.map((day) => (
                  <div key={day} className="time-tasks" inert={isOffScreen(day)}>
                    <TaskRows tasks={index.tasks.get(day) ?? []} />
                  </div>
                ))}
              </>
            )}
          </div>
          <HourLabels />
          {columns.map((day, column) => (
            <DayColumn
              key={day}
              day={day}
              isSnapTarget={span === 3 || column % span === 0}
              events={index.events.get(day)}
              drag={drag}
              moves={moves}
              isInert={isInert(day)}
              currentMinute={day === today ? now.hour * 60 + now.minute : undefined}
            />
          ))}
        </div>
      </section>
      <UndatedItems index={index} />
      <ScheduleFooter events={events} index={index} visibleDays={visible} />
    </>
  )
}

/**
 * Returns the first day whose events can be focused. A day can have hundreds of events, and making them accessible
 * takes time. So the range of these days moves by one day per frame.
 */
function useFirstInteractiveDay(first: string, span: number): string {
  const [firstInteractive, setFirstInteractive] = useState(first)
  useEffect(() => {
    if (firstInteractive === first) return undefined
    const isNear = first >= addDays(firstInteractive, -span) && first <= addDays(firstInteractive, span)
    const next = isNear ? addDays(firstInteractive, first > firstInteractive ? 1 : -1) : first
    const frame = requestAnimationFrame(() => setFirstInteractive(next))
    return () => cancelAnimationFrame(frame)
  }, [firstInteractive, first, span])
  return firstInteractive
}

const HourLabels = memo(function HourLabels() {
  return (
    <div className="time-hours" aria-hidden="true">
      {HOURS.map((hour) => (
        <span key={hour}>{new Temporal.PlainTime(hour).toLocaleString(undefined, { hour: 'numeric' })}</span>
      ))}
    </div>
  )
})

/** Scrolling sideways changes the date, the vertical position is remembered, and events can be dragged. */
function useGridScroller(view: GridView, first: string, findEvent: FindEvent) {
  const calendar = useCalendar()
  const scroller = useRef<HTMLElement>(null)
  const firstDay = useRef(first)
  const [moves] = useState(() => new EventMoves(calendar))
  const [drag] = useState(() => new GridDrag(calendar, moves))
  const [snap] = useState(() => {
    // The week view scrolls by whole weeks.
    const stepsPerView = view === 'week' ? 1 : DAY_COUNT[view]
    return new SnapScroller({
      axis: 'x',
      visibleSteps: stepsPerView,
      hiddenSteps: stepsPerView,
      onSettle: (steps) =>
        calendar.select({ date: addDays(firstDay.current, (steps * DAY_COUNT[view]) / stepsPerView) }),
      isBusy: () => drag.active,
    })
  })
  useLayoutEffect(() => snap.attach(scroller.current!), [snap])
  useLayoutEffect(() => {
    firstDay.current = first
    snap.center()
  }, [snap, first])

  const findCurrentEvent = useEffectEvent(findEvent)
  // biome-ignore lint/correctness/useExhaustiveDependencies: changing the days ends a drag
  useLayoutEffect(() => drag.attach(scroller.current!, (day, id) => findCurrentEvent(day, id)), [drag, first])
  // A drag may have scrolled the grid sideways.
  useEffect(() => drag.subscribe(() => drag.active || snap.center()), [drag, snap])

  const moved = useStore(calendar, (state) => state.savedMove)
  useLayoutEffect(() => {
    if (moved) moves.follow(moved)
  }, [moves, moved])
  // Runs after each render, because the moved event may become focusable only later.
  useLayoutEffect(() => {
    if (moved) moves.restoreFocus(moved)
  })

  const memory = useNavigationMemory<GridPosition>(calendar.scope, `calendar-${view}-position`)
  useLayoutEffect(() => {
    const element = scroller.current!
    const head = element.querySelector<HTMLElement>('.calendar-time-head')!
    const key = calendar.positionKey
    let isRestored = false
    const resizeObserver = new ResizeObserver(() => {
      // Keeps focused events from being hidden behind the header.
      element.style.setProperty('--grid-header-height', `${head.offsetHeight + 8}px`)
      restore()
    })
    const restore = () => {
      if (isRestored || !isScrollable(element)) return
      element.scrollTop = memory.saved?.key === key ? memory.saved.top : INITIAL_MINUTE
      isRestored = true
    }
    const save = () => isRestored && isScrollable(element) && memory.save({ key, top: element.scrollTop })
    restore()
    resizeObserver.observe(head)
    resizeObserver.observe(element)
    element.addEventListener('scroll', save, { passive: true })
    return () => {
      resizeObserver.disconnect()
      element.removeEventListener('scroll', save)
    }
  }, [calendar, memory])

  const keyDown = (event: KeyboardEvent) => {
    const step = stepForKey(event, HORIZONTAL_STEPS)
    if (step) calendar.select({ date: addDays(first, view === 'week' ? step * DAY_COUNT[view] : step) })
  }
  return { scroller, drag, moves, keyDown }
}

function isScrollable({ clientHeight, scrollHeight }: HTMLElement): boolean {
  return clientHeight > 0 && scrollHeight > clientHeight
}
