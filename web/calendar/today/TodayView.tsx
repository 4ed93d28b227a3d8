import type { ReactNode } from 'react'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { addDays, agendaRange, formatLongDate, todayInZone } from '../../lib/calendar-dates.ts'
import { eventTimeLabel, eventTiming } from '../../lib/event-timing.ts'
import { useStore } from '../../lib/use-store.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { Undated } from '../rows/Undated.tsx'
import { LoadFailure, ScheduleFooter } from '../ScheduleFooter.tsx'
import {
  type Schedule,
  useCalendar,
  useDayIndex,
  useEventContextMenu,
  useEventRange,
  useNow,
  useSchedule,
} from '../use-calendar.ts'
import { DayWeatherHero } from '../weather/DayWeatherHero.tsx'
import { AllDayBanner } from './AllDayBanner.tsx'
import { DayCard, isOpen, scheduleText } from './DayCard.tsx'
import { DayPager } from './DayPager.tsx'
import { eventIsOver, pickUpNext } from './up-next.ts'
import './today.css'

const CARDS = 3
const MINUTE = 60_000

/** The day, what comes next, and the two days after it. */
export function TodayView() {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ place }) => place.date)
  const range = agendaRange(date)
  const events = useEventRange(range)
  const schedule = useSchedule(events, range)
  const index = useDayIndex(useStore(events, ({ windows }) => windows))
  const now = useNow()
  return (
    <>
      <LoadFailure events={events} />
      <DayPager ready={!schedule.busy && !schedule.failed}>
        {(day) => (
          <>
            <TodayPage day={day} now={now} index={index} schedule={schedule} />
            <Undated index={index} />
          </>
        )}
      </DayPager>
      <ScheduleFooter events={events} index={index} days={runway(date)} />
    </>
  )
}

function runway(day: string): string[] {
  return Array.from({ length: CARDS }, (_, ahead) => addDays(day, ahead))
}

interface TodayPageProps {
  day: string
  now: number
  index: DayIndex
  schedule: Schedule
}

function TodayPage({ day, now, index, schedule }: TodayPageProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const zone = useStore(calendar, ({ place }) => place.zone)
  const today = todayInZone(zone)
  const allDay = index.events.get(day)?.filter(({ showWithoutTime }) => showWithoutTime) ?? []
  const next = pickUpNext(index.allEvents, day, zone, day === today ? now : 0)
  const days = runway(day)
  return (
    <div className="today-page">
      <section className="today-hero" aria-label="Day overview">
        <p className="today-date">
          <strong>{Number(day.slice(8))}</strong>
          <span>{formatLongDate(day, { weekday: 'long' })}</span>
          <small>{formatLongDate(day, { month: 'long', year: 'numeric' })}</small>
        </p>
        <AllDayBanner events={allDay} />
        <DayWeatherHero date={day} />
        {next ? (
          <button
            type="button"
            className="up-next"
            onClick={() => calendar.open(next)}
            onContextMenu={(clicked) => openMenu(clicked, next)}
          >
            <small>{schedule.incomplete ? 'UP NEXT · LOADED EVENTS' : 'UP NEXT'}</small>
            <strong>{next.title}</strong>
            <span>{[whenText(next, day, zone, now), next.location].filter(Boolean).join(' · ')}</span>
          </button>
        ) : (
          <NothingNext day={day} schedule={schedule} />
        )}
      </section>
      <div className="today-runway">
        {days.map((shown) => (
          <DayCard
            key={shown}
            day={shown}
            today={today}
            index={index}
            schedule={schedule}
            shows={({ showWithoutTime }) => shown !== day || !showWithoutTime}
            isOver={(event) => shown === today && eventIsOver(event, zone, now)}
          />
        ))}
        <button type="button" className="link" onClick={() => calendar.show({ view: 'agenda' })}>
          See the full agenda <span aria-hidden="true">→</span>
        </button>
      </div>
    </div>
  )
}

function NothingNext({ day, schedule }: { day: string; schedule: Schedule }): ReactNode {
  const calendar = useCalendar()
  const mayAdd = useStore(calendar, () => calendar.canWriteEvents)
  const isSearch = useStore(calendar, ({ place }) => place.query.trim() !== '')
  if (isOpen(schedule)) {
    return (
      <div className="up-next">
        <small>UP NEXT</small>
        <strong>{schedule.busy ? 'Finding your next event...' : 'Your schedule is incomplete'}</strong>
        <span>{scheduleText(schedule)}</span>
      </div>
    )
  }
  const nothing = (
    <>
      <small>UP NEXT</small>
      <strong>{isSearch ? 'No match ahead' : 'Nothing ahead'}</strong>
      <span>{mayAdd ? 'Add something to your day.' : 'No upcoming events in this 31-day view.'}</span>
    </>
  )
  if (!mayAdd) return <div className="up-next">{nothing}</div>
  return (
    <button type="button" className="up-next" onClick={() => calendar.openDialog({ kind: 'edit-event', date: day })}>
      {nothing}
    </button>
  )
}

function whenText(event: EventSummary, day: string, zone: string, now: number): string {
  const { firstDay: date, startInstant = 0 } = eventTiming(event, zone)!
  const label = eventTimeLabel(event, zone)
  if (date === addDays(day, 1)) return `Tomorrow · ${label}`
  if (date !== day) return `${formatLongDate(date, { month: 'short', day: 'numeric' })} · ${label}`
  const minutes = Math.ceil((startInstant - now) / MINUTE)
  return day === todayInZone(zone) && minutes >= 0 && minutes <= 60 ? `In ${minutes} min` : `At ${label}`
}
