import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { addDays, dateOf, formatLongDate, monthGridDays } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { DayIndex } from '../loading/day-index.ts'
import { isComplete, monthWindows } from '../loading/event-windows.ts'
import type { LoadedEvents } from '../loading/loaded-events.ts'
import { SnapScroller } from '../snap-scroller.ts'
import { stepOfKey } from '../step-of-key.ts'
import { useCalendar, useToday } from '../use-calendar.ts'
import { MonthDay } from './MonthDay.tsx'

interface MonthViewProps {
  firstWeek: string
  events: LoadedEvents
  index: DayIndex
  /** Tells the first week in sight. */
  onWeek(week: string): void
}

const WEEK = 7
const VISIBLE = 6
const BEYOND = 3
/** From the first day in sight to the one that says which month it is. */
const FOCUS = 17
const KEYS: Record<string, number> = { ArrowUp: -1, PageUp: -BEYOND, ArrowDown: 1, PageDown: BEYOND }

/** Weeks without end: twelve rows that show other days whenever somebody has scrolled. */
export function MonthView({ firstWeek, events, index, onWeek }: MonthViewProps) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ place }) => place.date)
  const resets = useStore(calendar, (state) => state.resets)
  const today = useToday()
  const [week, setWeek] = useState(firstWeek)
  const [offset, setOffset] = useState(0)
  const area = useRef<HTMLElement>(null)
  const [snap] = useState(
    () =>
      new SnapScroller({
        axis: 'y',
        visible: VISIBLE,
        beyond: BEYOND,
        onMove: setOffset,
        onSettle(weeks) {
          setOffset(0)
          setWeek((now) => addDays(now, weeks * WEEK))
        },
      }),
  )
  useLayoutEffect(() => snap.attach(area.current!), [snap])

  const chosen = JSON.stringify([date.slice(0, 7), resets])
  const [followed, setFollowed] = useState(chosen)
  if (followed !== chosen) {
    setFollowed(chosen)
    setOffset(0)
    setWeek(monthGridDays(date)[0]!)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: other weeks, or a button, bring it back to its middle
  useLayoutEffect(() => snap.center(), [snap, week, resets])
  useEffect(() => {
    const windows = monthWindows(week)
    if (events.state.reading.windows[0]!.after !== windows[0]!.after) events.follow(windows)
  }, [events, week])
  const focus = addDays(week, offset * WEEK + FOCUS)
  const moved = useEffectEvent(() => onWeek(addDays(focus, -FOCUS)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another date is remembered with its weeks, too
  useEffect(() => {
    calendar.set({ month: focus })
    moved()
  }, [calendar, focus, date])

  const keyDown = (event: KeyboardEvent) => {
    const weeks = stepOfKey(event, KEYS)
    if (weeks) snap.go(weeks)
  }
  const describe = useCounts(events, index, week)
  const rows = Array.from({ length: VISIBLE + 2 * BEYOND }, (_, row) => addDays(week, (row - BEYOND) * WEEK))
  return (
    <div className="month-sheet">
      <div className="month-weekdays" aria-hidden="true">
        {daysOf(week).map((day) => (
          <span key={day}>{formatLongDate(day, { weekday: 'short' })}</span>
        ))}
      </div>
      <section
        ref={area}
        className="month-weeks"
        aria-label="Month weeks"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it
        tabIndex={0}
        onKeyDown={keyDown}
      >
        {rows.map((first, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows stay and show other days
          <div key={row} className="month-week" inert={row < offset + BEYOND || row >= offset + BEYOND + VISIBLE}>
            {daysOf(first).map((day, column) => (
              <MonthDay
                // biome-ignore lint/suspicious/noArrayIndexKey: the same
                key={column}
                day={day}
                index={index}
                description={describe(day)}
                selected={day === date}
                today={day === today}
                outside={day.slice(0, 7) !== focus.slice(0, 7)}
              />
            ))}
          </div>
        ))}
      </section>
      <MonthStatus events={events} week={week} />
    </div>
  )
}

function daysOf(week: string): string[] {
  return Array.from({ length: WEEK }, (_, day) => addDays(week, day))
}

/** Tells how much there is on a day, or why that is not known. */
function useCounts(events: LoadedEvents, index: DayIndex, week: string): (day: string) => string {
  const calendar = useCalendar()
  const { calendarsReady, calendarsError } = useStore(calendar, (state) => state)
  const { windows, loading, error } = useStore(events, (state) => state)
  const isCurrent = windows[0]!.after === monthWindows(week)[0]!.after
  return (day) => {
    if (error || calendarsError) return 'Event counts unavailable'
    const isKnown = windows.some((one) => isComplete(one) && dateOf(one.after) <= day && day < dateOf(one.before))
    if (isCurrent && calendarsReady && isKnown) {
      const count = (number: number, name: string) => `${number} ${name}${number === 1 ? '' : 's'}`
      return `${count(index.events.get(day)?.length ?? 0, 'event')}, ${count(index.tasks.get(day)?.length ?? 0, 'task')}`
    }
    return loading || !isCurrent || !calendarsReady ? 'Updating event counts' : 'More events have not loaded yet'
  }
}

function MonthStatus({ events, week }: { events: LoadedEvents; week: string }) {
  const calendar = useCalendar()
  const { calendarsReady, calendarsError } = useStore(calendar, (state) => state)
  const { windows, loading, error } = useStore(events, (state) => state)
  const isCurrent = windows[0]!.after === monthWindows(week)[0]!.after
  const text = () => {
    if (!calendarsReady) return 'Loading calendars...'
    if (loading || !isCurrent) return 'Updating dates...'
    return events.complete ? 'Scroll weeks to explore. Select a day for details.' : 'Some event counts are incomplete.'
  }
  return (
    <div className="month-status">
      <StatusLine error={error || calendarsError}>{text()}</StatusLine>
      {error && (
        <button type="button" className="link" onClick={events.refresh}>
          Retry month
        </button>
      )}
      {!error && !loading && !events.complete && (
        <button type="button" className="link" onClick={events.more}>
          Load more month events
        </button>
      )}
    </div>
  )
}
