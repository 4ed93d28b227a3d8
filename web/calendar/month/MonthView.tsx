import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { addDays, dateOf, formatLongDate, monthGridDays } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { DayIndex } from '../loading/day-index.ts'
import { isComplete, monthWindows } from '../loading/event-windows.ts'
import type { LoadedEvents } from '../loading/loaded-events.ts'
import { SnapScroller } from '../snap-scroller.ts'
import { useCalendar, useToday } from '../use-calendar.ts'
import { MonthDay } from './MonthDay.tsx'

interface MonthViewProps {
  firstWeek: string
  events: LoadedEvents
  index: DayIndex
  /** Called with the first visible week. */
  onWeekChange(week: string): void
}

const DAYS_PER_WEEK = 7
const VISIBLE_WEEKS = 6
const HIDDEN_WEEKS = 3
/** The displayed month is that of the day this many days after the first visible one. */
const MONTH_DAY_OFFSET = 17
const KEYS: Record<string, number> = { ArrowUp: -1, PageUp: -HIDDEN_WEEKS, ArrowDown: 1, PageDown: HIDDEN_WEEKS }

const MAX_WEEKDAY_LENGTH = 6

/** In some languages, such as Portuguese, even the short names are too long for a phone. */
function weekdayNames(week: string, isWide: boolean): string[] {
  const namesOf = (weekday: 'short' | 'narrow') => daysOfWeek(week).map((day) => formatLongDate(day, { weekday }))
  const names = namesOf('short')
  return isWide || names.every(({ length }) => length <= MAX_WEEKDAY_LENGTH) ? names : namesOf('narrow')
}

/** An endless list of weeks. It always renders twelve of them, and shows other dates when the user has scrolled. */
export function MonthView({ firstWeek, events, index, onWeekChange }: MonthViewProps) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ selection }) => selection.date)
  const resets = useStore(calendar, (state) => state.scrollResetCount)
  const isWide = useStore(calendar, (state) => state.isWide)
  const today = useToday()
  const [week, setWeek] = useState(firstWeek)
  const [offset, setOffset] = useState(0)
  const scroller = useRef<HTMLElement>(null)
  const [snap] = useState(
    () =>
      new SnapScroller({
        axis: 'y',
        visibleSteps: VISIBLE_WEEKS,
        hiddenSteps: HIDDEN_WEEKS,
        onScroll: setOffset,
        onSettle(weeks) {
          setOffset(0)
          setWeek((week) => addDays(week, weeks * DAYS_PER_WEEK))
        },
      }),
  )
  useLayoutEffect(() => snap.attach(scroller.current!), [snap])

  const target = JSON.stringify([date.slice(0, 7), resets])
  const [lastTarget, setLastTarget] = useState(target)
  if (lastTarget !== target) {
    setLastTarget(target)
    setOffset(0)
    setWeek(monthGridDays(date)[0]!)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: center it when the weeks change or a button resets the position
  useLayoutEffect(() => snap.center(), [snap, week, resets])
  useEffect(() => {
    const windows = monthWindows(week)
    if (events.state.plan.windows[0]!.after !== windows[0]!.after) events.showWhenLoaded(windows)
  }, [events, week])
  const monthDay = addDays(week, offset * DAYS_PER_WEEK + MONTH_DAY_OFFSET)
  const reportWeek = useEffectEvent(() => onWeekChange(addDays(monthDay, -MONTH_DAY_OFFSET)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: the position is also saved when the date changes
  useEffect(() => {
    calendar.set({ displayedMonth: monthDay })
    reportWeek()
  }, [calendar, monthDay, date])

  const keyDown = (event: KeyboardEvent) => {
    const weeks = KEYS[event.key]
    if (!weeks) return
    event.preventDefault()
    snap.scrollBy(weeks)
  }
  // When the week of the focused day is scrolled away, it can't keep the focus. The keys must go on scrolling.
  useLayoutEffect(() => {
    if (document.activeElement?.closest('.month-week[inert]')) scroller.current!.focus({ preventScroll: true })
  })
  const dayDescription = useDayDescription(events, index, week)
  const rows = Array.from({ length: VISIBLE_WEEKS + 2 * HIDDEN_WEEKS }, (_, row) =>
    addDays(week, (row - HIDDEN_WEEKS) * DAYS_PER_WEEK),
  )
  return (
    <div className="month-sheet">
      <div className="month-weekdays" aria-hidden="true">
        {weekdayNames(week, isWide).map((name, column) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: several names can be the same letter
          <span key={column}>{name}</span>
        ))}
      </div>
      <section
        ref={scroller}
        className="month-weeks"
        aria-label="Month weeks"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it
        tabIndex={0}
        onKeyDown={keyDown}
      >
        {rows.map((first, row) => (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: the rows stay and show other days
            key={row}
            className="month-week"
            inert={row < offset + HIDDEN_WEEKS || row >= offset + HIDDEN_WEEKS + VISIBLE_WEEKS}
          >
            {daysOfWeek(first).map((day, column) => (
              <MonthDay
                // biome-ignore lint/suspicious/noArrayIndexKey: the columns stay and show other days
                key={column}
                day={day}
                index={index}
                description={dayDescription(day)}
                isSelected={day === date}
                isToday={day === today}
                isOutside={day.slice(0, 7) !== monthDay.slice(0, 7)}
              />
            ))}
          </div>
        ))}
      </section>
      <MonthStatus events={events} week={week} />
    </div>
  )
}

function daysOfWeek(week: string): string[] {
  return Array.from({ length: DAYS_PER_WEEK }, (_, day) => addDays(week, day))
}

/** Returns a function that describes how many events and tasks a day has, or why that is unknown. */
function useDayDescription(events: LoadedEvents, index: DayIndex, week: string): (day: string) => string {
  const calendar = useCalendar()
  const { calendarsReady, calendarsError } = useStore(calendar, (state) => state)
  const { windows, loading, error } = useStore(events, (state) => state)
  const isCurrent = windows[0]!.after === monthWindows(week)[0]!.after
  return (day) => {
    if (error || calendarsError) return 'Event counts unavailable'
    const isLoaded = windows.some(
      (window) => isComplete(window) && dateOf(window.after) <= day && day < dateOf(window.before),
    )
    if (isCurrent && calendarsReady && isLoaded) {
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
  const isSilent = useStore(events, () => events.isAutoRefreshed)
  const isCurrent = windows[0]!.after === monthWindows(week)[0]!.after
  const text = () => {
    if (!calendarsReady) return 'Loading calendars...'
    if (loading || !isCurrent) return 'Updating dates...'
    return events.isComplete
      ? 'Scroll weeks to explore. Select a day for details.'
      : 'Some event counts are incomplete.'
  }
  return (
    <div className="month-status">
      <StatusLine error={error || calendarsError} isSilent={isSilent}>
        {text()}
      </StatusLine>
      {error && (
        <button type="button" className="link" onClick={events.refresh}>
          Retry month
        </button>
      )}
      {!error && !loading && !events.isComplete && (
        <button type="button" className="link" onClick={events.loadMore}>
          Load more month events
        </button>
      )}
    </div>
  )
}
