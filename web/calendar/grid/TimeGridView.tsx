import { type CSSProperties, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { addDays, formatLongDate, gridWindowRange, todayInZone, visibleDays } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useNavigationMemory } from '../../ui/navigation-memory.ts'
import { TaskRows } from '../rows/TaskRows.tsx'
import { LoadFailure, ScheduleFooter } from '../ScheduleFooter.tsx'
import { SnapScroller } from '../snap-scroller.ts'
import { SIDEWAYS, stepOfKey } from '../step-of-key.ts'
import { useCalendar, useDayIndex, useEventRange, useNow } from '../use-calendar.ts'
import { AllDayShelf } from './AllDayShelf.tsx'
import { DayColumn } from './DayColumn.tsx'
import './time-grid.css'

type GridView = 'week' | 'three-day'

/** Where the hours stood. */
interface GridPosition {
  key: string
  top: number
}

const MORNING = 420
const HOURS = Array.from({ length: 24 }, (_, hour) => hour)
/** Three weeks are read at once: so many portions of a hundred entries before somebody is asked. */
const PORTIONS = 5

/** Days side by side, hour by hour. The days before and after are there to be swiped to. */
export function TimeGridView({ view }: { view: GridView }) {
  const calendar = useCalendar()
  const { date, zone } = useStore(calendar, ({ place }) => place)
  const events = useEventRange(gridWindowRange(date, view), PORTIONS)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))
  const now = Temporal.Instant.fromEpochMilliseconds(useNow()).toZonedDateTimeISO(zone)
  const today = todayInZone(zone)

  const shown = visibleDays(date, view)
  const [first = date] = shown
  const span = shown.length
  const columns = Array.from({ length: 3 * span }, (_, column) => addDays(first, column - span))
  const isHidden = (day: string) => !shown.includes(day)
  const { scroller, keyDown } = useGridScroller(view, first, span)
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
                aria-label={`Select ${formatLongDate(day)}`}
                aria-current={day === today ? 'date' : undefined}
                inert={isHidden(day)}
                onClick={() => calendar.show({ date: day })}
              >
                {formatLongDate(day, { weekday: 'short' })}
                <strong>{Number(day.slice(8))}</strong>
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
          <div className="time-hours" aria-hidden="true">
            {HOURS.map((hour) => (
              <span key={hour}>{new Temporal.PlainTime(hour).toLocaleString(undefined, { hour: 'numeric' })}</span>
            ))}
          </div>
          {columns.map((day) => (
            <DayColumn
              key={day}
              day={day}
              events={index.events.get(day)}
              hidden={isHidden(day)}
              currentMinute={day === today ? now.hour * 60 + now.minute : undefined}
            />
          ))}
        </div>
      </section>
      <ScheduleFooter events={events} index={index} />
    </>
  )
}

/** Sideways it moves the date, up and down it is remembered. */
function useGridScroller(view: GridView, first: string, span: number) {
  const calendar = useCalendar()
  const scroller = useRef<HTMLElement>(null)
  const anchor = useRef(first)
  const [snap] = useState(
    () =>
      new SnapScroller({
        axis: 'x',
        visible: span,
        beyond: span,
        onSettle: (days) => calendar.show({ date: addDays(anchor.current, days) }),
      }),
  )
  useLayoutEffect(() => snap.attach(scroller.current!), [snap])
  useLayoutEffect(() => {
    anchor.current = first
    snap.center()
  }, [snap, first])

  useLayoutEffect(() => {
    const head = scroller.current!.querySelector<HTMLElement>('.calendar-time-head')!
    // What takes the focus must not lie under the dates.
    const sizes = new ResizeObserver(() => {
      scroller.current!.style.scrollPaddingTop = `${head.offsetHeight + 8}px`
    })
    sizes.observe(head)
    return () => sizes.disconnect()
  }, [])

  const memory = useNavigationMemory<GridPosition>(calendar.scope, `calendar-${view}-position`)
  useLayoutEffect(() => {
    const element = scroller.current!
    const key = calendar.positionKey
    element.scrollTop = memory.saved?.key === key ? memory.saved.top : MORNING
    const save = () => element.clientHeight && memory.save({ key, top: element.scrollTop })
    element.addEventListener('scroll', save, { passive: true })
    return () => element.removeEventListener('scroll', save)
  }, [calendar, memory])

  const keyDown = (event: KeyboardEvent) => {
    const step = stepOfKey(event, SIDEWAYS)
    if (step) calendar.show({ date: addDays(first, view === 'week' ? step * span : step) })
  }
  return { scroller, keyDown }
}
