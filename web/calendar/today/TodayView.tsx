/*
 * Builds the page for one calendar day: its date, all-day events, weather and next event, then a
 * short run of day cards. TodayView loads the events for the selected date and derives the
 * schedule status, the day index and the clock from them. It passes these down as props, so the
 * hero and the cards work from the same data and the same moment. TodayPage picks the next event
 * from the index. If there is none, NothingNext uses the schedule status to tell an empty calendar
 * from one that is still loading or has failed.
 */
import type { ReactNode } from 'react'
import { addDays, agendaRange, formatLongDate, todayInZone } from '../../lib/calendar-dates.ts'
import { useStore } from '../../lib/use-store.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { UndatedItems } from '../rows/UndatedItems.tsx'
import { LoadError, ScheduleFooter } from '../ScheduleFooter.tsx'
import {
  type ScheduleStatus,
  useCalendar,
  useDayIndex,
  useEventContextMenu,
  useEventRange,
  useNow,
  useScheduleStatus,
} from '../use-calendar.ts'
import { DayWeatherHero } from '../weather/DayWeatherHero.tsx'
import { AllDayBanner } from './AllDayBanner.tsx'
import { DayCard, isUncertain, scheduleText } from './DayCard.tsx'
import { DayPager } from './DayPager.tsx'
import { eventIsOver, pickUpNext, upNextTime } from './up-next.ts'
import './today.css'

/**
 * Includes the shown day itself, so 3 means that day and the two after it.
 */
const CARD_COUNT = 3

/** Shows the selected day, the next event and the following two days. */
export function TodayView() {
  const calendar = useCalendar()
  const date = useStore(calendar, ({ selection }) => selection.date)
  // Also passed to useScheduleStatus, which compares its start with the first loaded window. After
  // a change of date the old events stay visible, and that comparison is what marks them as not
  // yet loaded for the new date.
  const range = agendaRange(date)
  const events = useEventRange(range)
  const schedule = useScheduleStatus(events, range)
  // The index is memoized on the windows, the filter and the zone, so a tick of the clock alone
  // doesn't rebuild it.
  const index = useDayIndex(useStore(events, ({ windows }) => windows))
  const now = useNow()
  return (
    <>
      <LoadError events={events} />
      <DayPager isReady={!schedule.busy && !schedule.failed}>
        {(day) => (
          <>
            <TodayPage day={day} now={now} index={index} schedule={schedule} />
            <UndatedItems index={index} />
          </>
        )}
      </DayPager>
      <ScheduleFooter events={events} index={index} visibleDays={cardDays(date)} />
    </>
  )
}

/**
 * For 2024-05-06 this gives 2024-05-06, 2024-05-07 and 2024-05-08. The footer and the cards both
 * use it, so they agree on which days are visible.
 */
function cardDays(day: string): string[] {
  return Array.from({ length: CARD_COUNT }, (_, ahead) => addDays(day, ahead))
}

interface TodayPageProps {
  day: string
  now: number
  index: DayIndex
  schedule: ScheduleStatus
}

function TodayPage({ day, now, index, schedule }: TodayPageProps) {
  const calendar = useCalendar()
  const openMenu = useEventContextMenu()
  const zone = useStore(calendar, ({ selection }) => selection.zone)
  // Worked out on each render instead of being stored, so the regular change of now also carries
  // the page past midnight.
  const today = todayInZone(zone)
  const allDay = index.events.get(day)?.filter(({ showWithoutTime }) => showWithoutTime) ?? []
  // The current time counts only on today's page. On the page of a past day it would skip that
  // day's own events, so 0 is passed and the search begins at the start of the day.
  const next = pickUpNext(index.allEvents, day, zone, day === today ? now : 0)
  const days = cardDays(day)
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
            onClick={() => calendar.openEvent(next)}
            onContextMenu={(clicked) => openMenu(clicked, next)}
          >
            <small>{schedule.incomplete ? 'UP NEXT · LOADED EVENTS' : 'UP NEXT'}</small>
            <strong dir="auto">{next.title}</strong>
            <span>
              <bdi>{upNextTime(next, day, today, zone, now)}</bdi>
              {next.location && (
                <>
                  {' · '}
                  <bdi>{next.location}</bdi>
                </>
              )}
            </span>
          </button>
        ) : (
          <NothingNext day={day} schedule={schedule} />
        )}
      </section>
      <div className="today-runway">
        {days.map((cardDay) => (
          <DayCard
            key={cardDay}
            day={cardDay}
            today={today}
            index={index}
            schedule={schedule}
            includes={({ showWithoutTime }) => cardDay !== day || !showWithoutTime}
            isPast={(event) => cardDay === today && eventIsOver(event, zone, now)}
          />
        ))}
        <button type="button" className="link" onClick={() => calendar.select({ view: 'agenda' })}>
          See the full agenda <span aria-hidden="true">→</span>
        </button>
      </div>
    </div>
  )
}

/**
 * The uncertain case comes first, because an empty result proves nothing until the events have
 * loaded.
 */
function NothingNext({ day, schedule }: { day: string; schedule: ScheduleStatus }): ReactNode {
  const calendar = useCalendar()
  const canAdd = useStore(calendar, () => calendar.canWriteEvents)
  // A query that consists only of spaces doesn't count as a search.
  const isSearch = useStore(calendar, ({ selection }) => selection.query.trim() !== '')
  if (isUncertain(schedule)) {
    return (
      <div className="up-next">
        <small>UP NEXT</small>
        <strong>{schedule.busy ? 'Finding your next event...' : 'Your schedule is incomplete'}</strong>
        <span>{scheduleText(schedule)}</span>
      </div>
    )
  }
  const content = (
    <>
      <small>UP NEXT</small>
      <strong>{isSearch ? 'No upcoming matches' : 'Nothing ahead'}</strong>
      <span>{canAdd ? 'Add something to your day.' : 'No upcoming events in this 31-day view.'}</span>
    </>
  )
  // Without the right to add events there is nothing to click, so the same content goes into a
  // plain box. Otherwise the dialog opens with the day of this page, which needn't be today.
  if (!canAdd) return <div className="up-next">{content}</div>
  return (
    <button type="button" className="up-next" onClick={() => calendar.openDialog({ kind: 'edit-event', date: day })}>
      {content}
    </button>
  )
}
