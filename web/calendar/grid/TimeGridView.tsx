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
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays, formatLongDate, todayInZone, visibleDays } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { gridWindows } from '../loading/event-windows.ts'
import { TaskRows } from '../rows/TaskRows.tsx'
import { LoadFailure, ScheduleFooter } from '../ScheduleFooter.tsx'
import { SnapScroller } from '../snap-scroller.ts'
import { SIDEWAYS, stepOfKey } from '../step-of-key.ts'
import { useCalendar, useDayIndex, useEventWindows, useNow } from '../use-calendar.ts'
import { DayWeatherChip } from '../weather/DayWeatherChip.tsx'
import { AllDayShelf } from './AllDayShelf.tsx'
import { DayColumn, MORNING } from './DayColumn.tsx'
import { GridDrag } from './grid-drag.ts'
import './time-grid.css'

type GridView = 'week' | 'three-day'

/** Where the hours stood. */
interface GridPosition {
  key: string
  top: number
}

const SPAN = { week: 7, 'three-day': 3 }
const HOURS = Array.from({ length: 24 }, (_, hour) => hour)
/** So many portions of a hundred entries are read of the days in sight, and of those beside them, before somebody is asked. */
const PORTIONS = 5

/** Days side by side, hour by hour. The days before and after are there to be swiped to. */
export function TimeGridView({ view }: { view: GridView }) {
  const calendar = useCalendar()
  const { date, zone } = useStore(calendar, ({ place }) => place)
  const events = useEventWindows(gridWindows(date, view), PORTIONS)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))
  const now = Temporal.Instant.fromEpochMilliseconds(useNow()).toZonedDateTimeISO(zone)
  const today = todayInZone(zone)

  const shown = visibleDays(date, view)
  const [first = date] = shown
  const span = SPAN[view]
  const columns = Array.from({ length: 3 * span }, (_, column) => addDays(first, column - span))
  const isHidden = (day: string) => !shown.includes(day)
  const reachable = useReachable(first, span)
  const isOutOfReach = (day: string) => day < reachable || day >= addDays(reachable, span)
  const eventOf = (id: string) => index.allEvents.find((event) => event.id === id)
  const { scroller, drag, keyDown } = useGridScroller(view, first, eventOf)
  return (
    <>
      <LoadFailure events={events} />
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
            <small className="time-zone">{zone.split('/').at(-1)!.replaceAll('_', ' ')}</small>
            {columns.map((day, column) => (
              <button
                key={day}
                type="button"
                className={span === 3 || column % span === 0 ? 'time-date snap' : 'time-date'}
                data-grid-day={day}
                aria-description={formatLongDate(day)}
                aria-current={day === today ? 'date' : undefined}
                inert={isHidden(day)}
                onClick={() => calendar.show({ date: day })}
              >
                {formatLongDate(day, { weekday: 'short' })}
                <strong>{Number(day.slice(8))}</strong>
                <DayWeatherChip date={day} />
              </button>
            ))}
            <AllDayShelf view={view} days={shown} events={index.events} />
            {shown.some((day) => index.tasks.has(day)) && (
              <>
                <small className="time-zone">Tasks</small>
                {columns.map((day) => (
                  <div key={day} className="time-tasks" inert={isHidden(day)}>
                    <TaskRows tasks={index.tasks.get(day) ?? []} />
                  </div>
                ))}
              </>
            )}
          </div>
          <HourLabels />
          {columns.map((day) => (
            <DayColumn
              key={day}
              day={day}
              events={index.events.get(day)}
              drag={drag}
              hidden={isOutOfReach(day)}
              currentMinute={day === today ? now.hour * 60 + now.minute : undefined}
            />
          ))}
        </div>
      </section>
      <ScheduleFooter events={events} index={index} days={shown} />
    </>
  )
}

/** The first of the days that can be reached. A day can have hundreds of events to tell: each takes a frame of its own. */
function useReachable(first: string, span: number): string {
  const [reachable, setReachable] = useState(first)
  useEffect(() => {
    if (reachable === first) return undefined
    const isNear = first >= addDays(reachable, -span) && first <= addDays(reachable, span)
    const next = isNear ? addDays(reachable, first > reachable ? 1 : -1) : first
    const frame = requestAnimationFrame(() => setReachable(next))
    return () => cancelAnimationFrame(frame)
  }, [reachable, first, span])
  return reachable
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

/** Sideways it moves the date, up and down it is remembered, and events are dragged on it. */
function useGridScroller(view: GridView, first: string, eventOf: (id: string) => EventSummary | undefined) {
  const calendar = useCalendar()
  const scroller = useRef<HTMLElement>(null)
  const anchor = useRef(first)
  const [drag] = useState(() => new GridDrag(calendar))
  const [snap] = useState(() => {
    // A week turns as a whole.
    const steps = view === 'week' ? 1 : SPAN[view]
    return new SnapScroller({
      axis: 'x',
      visible: steps,
      beyond: steps,
      onSettle: (away) => calendar.show({ date: addDays(anchor.current, (away * SPAN[view]) / steps) }),
      isBusy: () => drag.active,
    })
  })
  useLayoutEffect(() => snap.attach(scroller.current!), [snap])
  useLayoutEffect(() => {
    anchor.current = first
    snap.center()
  }, [snap, first])

  const findEvent = useEffectEvent(eventOf)
  // biome-ignore lint/correctness/useExhaustiveDependencies: other days end a drag
  useLayoutEffect(() => drag.attach(scroller.current!, (id) => findEvent(id)), [drag, first])
  // It may have been pushed aside meanwhile.
  useEffect(() => drag.subscribe(() => drag.active || snap.center()), [drag, snap])

  const moved = useStore(calendar, (state) => state.moved)
  useLayoutEffect(() => {
    if (moved) drag.follow(moved)
  }, [drag, moved])
  // Other days come into reach, and their events with them, only some time later.
  useLayoutEffect(() => {
    if (moved) drag.keepFocus(moved)
  })

  const memory = useNavigationMemory<GridPosition>(calendar.scope, `calendar-${view}-position`)
  useLayoutEffect(() => {
    const element = scroller.current!
    const head = element.querySelector<HTMLElement>('.calendar-time-head')!
    const key = calendar.positionKey
    let placed = false
    const sizes = new ResizeObserver(() => {
      // What takes the focus must not lie under the dates.
      element.style.setProperty('--grid-header-height', `${head.offsetHeight + 8}px`)
      place()
    })
    const place = () => {
      if (placed || !scrolls(element)) return
      element.scrollTop = memory.saved?.key === key ? memory.saved.top : MORNING
      placed = true
    }
    const save = () => placed && scrolls(element) && memory.save({ key, top: element.scrollTop })
    place()
    sizes.observe(head)
    sizes.observe(element)
    element.addEventListener('scroll', save, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', save)
    }
  }, [calendar, memory])

  const keyDown = (event: KeyboardEvent) => {
    const step = stepOfKey(event, SIDEWAYS)
    if (step) calendar.show({ date: addDays(first, view === 'week' ? step * SPAN[view] : step) })
  }
  return { scroller, drag, keyDown }
}

function scrolls({ clientHeight, scrollHeight }: HTMLElement): boolean {
  return clientHeight > 0 && scrollHeight > clientHeight
}
