import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { addDays, formatLongDate } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { SnapScroller } from '../snap-scroller.ts'
import { SIDEWAYS, stepOfKey } from '../step-of-key.ts'
import { useCalendar } from '../use-calendar.ts'
import './day-pager.css'

interface DayPagerProps {
  /** The events are there. */
  ready: boolean
  children(day: string): ReactNode
}

/** A page for each day, to be swiped through. */
export function DayPager({ ready, children }: DayPagerProps) {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ place }) => place.date)
  const pager = useRef<HTMLElement>(null)
  const [snap] = useState(
    () =>
      new SnapScroller({
        axis: 'x',
        visible: 1,
        beyond: 1,
        onSettle: (days) => calendar.show({ date: addDays(calendar.state.place.date, days) }),
      }),
  )
  useLayoutEffect(() => snap.attach(pager.current!), [snap])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another date stands in the middle
  useLayoutEffect(() => snap.center(), [snap, date])

  const keyDown = (event: KeyboardEvent) => {
    const days = stepOfKey(event, SIDEWAYS)
    if (days) snap.go(days)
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
        return (
          <TodayDayPage key={day} day={day} active={days === 0} ready={ready}>
            {children(day)}
          </TodayDayPage>
        )
      })}
    </section>
  )
}

interface TodayDayPageProps {
  day: string
  /** It is the one in sight. */
  active: boolean
  ready: boolean
  children: ReactNode
}

function TodayDayPage({ day, active, ready, children }: TodayDayPageProps) {
  const calendar = useCalendar()
  const page = useRef<HTMLElement>(null)
  const key = JSON.stringify([calendar.positionKey, day])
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
