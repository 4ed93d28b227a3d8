/*
 * Keeps three pages mounted, for the selected day and its two neighbors, and lets the user swipe
 * or press keys to move between them. When the scroller settles, the selected date changes, the
 * pages are rendered around the new date and the scroller is centered again. The selection is
 * therefore the only record of the current day, and a date chosen elsewhere takes the same path.
 */
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { SnapScroller } from '../snap-scroller.ts'
import { HORIZONTAL_STEPS, stepForKey } from '../step-for-key.ts'
import { useCalendar } from '../use-calendar.ts'
import './day-pager.css'

interface DayPagerProps {
  /** Whether the events have loaded. */
  isReady: boolean
  children(day: string): ReactNode
}

/** Shows one page per day. The user can swipe through them. */
export function DayPager({ isReady, children }: DayPagerProps) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ selection }) => selection.date)
  const pager = useRef<HTMLElement>(null)
  // Created once through the state initializer, so that new renders keep the same scroller and its
  // attachment.
  const [snap] = useState(
    () =>
      new SnapScroller({
        axis: 'x',
        visibleSteps: 1,
        hiddenSteps: 1,
        // Reads the date when the scroller settles. A date captured on creation would go stale
        // after the first page turn. From March 5, a step of 1 selects March 6.
        onSettle: (days) => calendar.select({ date: addDays(calendar.state.selection.date, days) }),
      }),
  )
  // Must stay before the effect that centers, since React runs effects in order and centering
  // needs the attached element. Both run before the browser paints.
  useLayoutEffect(() => snap.attach(pager.current!), [snap])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page of the selected date is always in the middle
  useLayoutEffect(() => snap.center(), [snap, date])

  const keyDown = (event: KeyboardEvent) => {
    const days = stepForKey(event, HORIZONTAL_STEPS)
    // Other keys give no step and keep their usual effect. The date isn't set here but follows
    // once the scroller settles.
    if (days) snap.scrollBy(days)
  }
  return (
    <section
      ref={pager}
      className="calendar-day-pager"
      aria-label="Day pages"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys turn its pages
      tabIndex={0}
      onKeyDown={keyDown}
    >
      {[-1, 0, 1].map((days) => {
        const day = addDays(date, days)
        // Keyed by day, so going from March 5 to 6 keeps the pages of both days, drops March 4 and
        // adds March 7.
        return (
          <TodayDayPage key={day} day={day} active={days === 0} ready={isReady}>
            {children(day)}
          </TodayDayPage>
        )
      })}
    </section>
  )
}

interface TodayDayPageProps {
  day: string
  /** Whether this is the visible page. */
  active: boolean
  ready: boolean
  children: ReactNode
}

function TodayDayPage({ day, active, ready, children }: TodayDayPageProps) {
  const calendar = useCalendar()
  const page = useRef<HTMLElement>(null)
  // Includes the day, so each day has its own scroll position.
  const key = JSON.stringify([calendar.positionKey, day])
  // Only the visible page passes the scope of the calendar. Its neighbors are also inert, so they
  // can't take the focus while out of view.
  useScrollMemory(page, active ? calendar.scope : '', 'calendar-today-scroll', key, { ready })
  return (
    <section
      ref={page}
      className="calendar-day-page scroller"
      data-day={day}
      aria-label={formatLongDate(day)}
      inert={!active}
    >
      {children}
    </section>
  )
}
