import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import {
  addDays,
  conceptDateKey,
  conceptLongDate,
  conceptTime,
  daysFrom,
  halfOfDay,
  noonOf,
  weekOf,
} from './formats.ts'
import { Guests } from './Guests.tsx'
import { type ConceptMeeting, PRESENT_DAY } from './sample-data.ts'
import { useConceptStudy } from './study-state.tsx'

const MONTH_GRID = 42
const FIRST_HOUR = 8
const HOURS = 12
const STEP = { Month: 0, Week: 7, Day: 1, Agenda: 1 }

export function ConceptCalendar() {
  const { calendarView, calendars, day, meetings, period, setDay, setPeriod } = useConceptStudy()
  const month = new Date(2026, 10 + period, 1)
  const shown = meetings.filter(({ calendar }) => calendars.includes(calendar))
  const move = (step: 1 | -1) => {
    if (calendarView === 'Month') setPeriod(period + step)
    else setDay(addDays(day, step * STEP[calendarView]))
  }
  const today = () => {
    setPeriod(0)
    setDay(PRESENT_DAY)
  }
  return (
    <section className="study-calendar panel" aria-label="Calendar workspace">
      <div className="study-calendar-top">
        <UpNext meetings={shown} />
        <p className="study-date">
          <small>SUNDAY</small>
          <strong>01</strong>
          <span>November 2026</span>
          <small>A fresh month. A little perspective.</small>
        </p>
      </div>
      <header className="study-bar">
        <IconButton name="chevron-left" label="Previous period" onClick={() => move(-1)} />
        <IconButton name="chevron-right" label="Next period" onClick={() => move(1)} />
        <h3>
          {calendarView === 'Month'
            ? month.toLocaleDateString('en-US', { month: 'long', year: 'numeric' })
            : conceptLongDate(day)}
        </h3>
        <button type="button" onClick={today}>
          Today
        </button>
      </header>
      <div className="study-board scroller">
        {calendarView === 'Month' && <MonthBoard month={month} meetings={shown} />}
        {calendarView === 'Week' && <WeekBoard meetings={shown} />}
        {calendarView === 'Day' && <DayBoard meetings={shown} />}
        {calendarView === 'Agenda' && <AgendaBoard meetings={shown} />}
      </div>
    </section>
  )
}

interface MeetingsProps {
  meetings: ConceptMeeting[]
}

function UpNext({ meetings }: MeetingsProps) {
  const { setModal } = useConceptStudy()
  const [next] = meetings.filter(({ date }) => date >= PRESENT_DAY).sort(byTime)
  if (!next) return null
  return (
    <button type="button" className="study-next card" onClick={() => setModal({ kind: 'event-detail', id: next.id })}>
      <small>UP NEXT · {next.calendar.toUpperCase()}</small>
      <strong>{next.title}</strong>
      <span>
        {conceptLongDate(next.date)} · {conceptTime(next.time)}
      </span>
      <Guests />
      <Icon name="chevron-right" />
    </button>
  )
}

function MonthBoard({ month, meetings }: MeetingsProps & { month: Date }) {
  const { setCalendarView, setDay } = useConceptStudy()
  const days = daysFrom(weekOf(conceptDateKey(month)), MONTH_GRID)
  const open = (date: string) => {
    setDay(date)
    setCalendarView('Day')
  }
  return (
    <div className="study-month">
      {days.slice(0, 7).map((date) => (
        <small key={date}>{weekday(date)}</small>
      ))}
      {days.map((date) => (
        <div key={date} className={noonOf(date).getMonth() === month.getMonth() ? '' : 'outside'}>
          <button
            type="button"
            className="study-day"
            aria-label={`Open ${conceptLongDate(date)}`}
            aria-current={date === PRESENT_DAY ? 'date' : undefined}
            onClick={() => open(date)}
          >
            {Number(date.slice(8))}
          </button>
          <Meetings meetings={meetings.filter((meeting) => meeting.date === date)} />
        </div>
      ))}
    </div>
  )
}

function WeekBoard({ meetings }: MeetingsProps) {
  const { day } = useConceptStudy()
  return (
    <div className="study-week">
      {daysFrom(weekOf(day), 7).map((date) => {
        const ofDay = meetings.filter((meeting) => meeting.date === date)
        return (
          <section key={date}>
            <h4>
              {weekday(date)} <b>{Number(date.slice(8))}</b>
            </h4>
            <Meetings meetings={ofDay} />
            {ofDay.length === 0 && <p className="note">Time to breathe</p>}
          </section>
        )
      })}
    </div>
  )
}

function DayBoard({ meetings }: MeetingsProps) {
  const { day } = useConceptStudy()
  const hours = Array.from({ length: HOURS }, (_, index) => FIRST_HOUR + index)
  return (
    <div className="study-hours">
      <h4>{conceptLongDate(day)}</h4>
      {hours.map((hour) => (
        <div key={hour}>
          <small>
            {hour % 12 || 12} {halfOfDay(hour)}
          </small>
          <div>
            <Meetings
              meetings={meetings.filter(({ date, time }) => date === day && Number(time.slice(0, 2)) === hour)}
            />
          </div>
        </div>
      ))}
    </div>
  )
}

function AgendaBoard({ meetings }: MeetingsProps) {
  const { day } = useConceptStudy()
  const coming = meetings.filter(({ date }) => date >= day).sort(byTime)
  if (coming.length === 0) return <p className="note">No events in the selected calendars.</p>
  return [...Map.groupBy(coming, ({ date }) => date)].map(([date, ofDay]) => (
    <section key={date} className="study-agenda">
      <h4>{conceptLongDate(date)}</h4>
      <Meetings meetings={ofDay} />
    </section>
  ))
}

function Meetings({ meetings }: MeetingsProps) {
  return meetings.map((meeting) => <ConceptMeetingCard key={meeting.id} meeting={meeting} />)
}

function ConceptMeetingCard({ meeting }: { meeting: ConceptMeeting }) {
  const { setModal } = useConceptStudy()
  const { id, calendar, time, title, location } = meeting
  return (
    <button
      type="button"
      className="study-meeting"
      data-calendar={calendar}
      onClick={() => setModal({ kind: 'event-detail', id })}
    >
      <small>{conceptTime(time)}</small>
      <strong>{title}</strong>
      <span>{location}</span>
    </button>
  )
}

function weekday(date: string): string {
  return noonOf(date).toLocaleDateString('en-US', { weekday: 'short' })
}

function byTime(one: ConceptMeeting, other: ConceptMeeting): number {
  return (one.date + one.time).localeCompare(other.date + other.time)
}
