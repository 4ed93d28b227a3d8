/*
 * Shows sample meetings as a month, a week, the hours of a day or an agenda, together with a card
 * for the next meeting. The view, the selected day and the calendars come from the shared study
 * state, and meetings of unselected calendars are removed once, before any board receives them.
 * The month view follows `period`, while the other views follow `day`. Clicking a meeting sets a
 * modal in the shared state instead of opening anything here.
 */
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import {
  addDays,
  conceptDateKey,
  conceptLongDate,
  conceptTime,
  daysFrom,
  meridiem,
  startOfWeek,
  toNoon,
} from './formats.ts'
import { GuestList } from './GuestList.tsx'
import { type ConceptMeeting, TODAY } from './sample-data.ts'
import { useConceptStudy } from './study-state.tsx'

/**
 * Six full weeks. Five are not always enough: a month of 31 days that starts on the last day of a
 * week needs 6 + 31 = 37 cells.
 */
const MONTH_GRID_DAYS = 42
/**
 * With twelve rows, the day view covers the hours from 8 to 19.
 */
const FIRST_HOUR = 8
const HOUR_COUNT = 12
/**
 * Days to move with the arrows. Months differ in length, so that view is moved through `period`
 * instead.
 */
const STEP_DAYS = { Month: 0, Week: 7, Day: 1, Agenda: 1 }

export function ConceptCalendar() {
  const { calendarView, calendars, day, meetings, period, setDay, setPeriod } = useConceptStudy()
  // Months count from 0, so 10 is November and `period` is the distance from November 2026. The
  // date carries over into other years: a period of 2 gives month 12, which is January 2027.
  const month = new Date(2026, 10 + period, 1)
  const visibleMeetings = meetings.filter(({ calendar }) => calendars.includes(calendar))
  // Changes either the period or the day, never both, so paging through months leaves the selected
  // day alone. One step back in the week view moves the day by -1 * 7 = -7.
  const move = (step: 1 | -1) => {
    if (calendarView === 'Month') setPeriod(period + step)
    else setDay(addDays(day, step * STEP_DAYS[calendarView]))
  }
  // Resets both values, because the month view depends on one and the other views on the other.
  const goToToday = () => {
    setPeriod(0)
    setDay(TODAY)
  }
  return (
    <section className="study-calendar panel" aria-label="Calendar workspace">
      <div className="study-calendar-top">
        <NextMeeting meetings={visibleMeetings} />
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
        <button type="button" onClick={goToToday}>
          Today
        </button>
      </header>
      <div className="study-board scroller">
        {calendarView === 'Month' && <MonthBoard month={month} meetings={visibleMeetings} />}
        {calendarView === 'Week' && <WeekBoard meetings={visibleMeetings} />}
        {calendarView === 'Day' && <DayBoard meetings={visibleMeetings} />}
        {calendarView === 'Agenda' && <AgendaBoard meetings={visibleMeetings} />}
      </div>
    </section>
  )
}

interface MeetingsProps {
  meetings: ConceptMeeting[]
}

function NextMeeting({ meetings }: MeetingsProps) {
  const { setModal } = useConceptStudy()
  // Dates are compared as text, and all meetings of today count, whatever their time. `filter`
  // returns a new array, so sorting it does not reorder the shared meetings.
  const [next] = meetings.filter(({ date }) => date >= TODAY).sort(compareTimes)
  // With no meeting left, for example when no calendar is selected, the card is omitted.
  if (!next) return null
  return (
    <button type="button" className="study-next card" onClick={() => setModal({ kind: 'event-detail', id: next.id })}>
      <small>UP NEXT · {next.calendar.toUpperCase()}</small>
      <strong>{next.title}</strong>
      <span>
        {conceptLongDate(next.date)} · {conceptTime(next.time)}
      </span>
      <GuestList />
      <Icon name="chevron-right" />
    </button>
  )
}

function MonthBoard({ month, meetings }: MeetingsProps & { month: Date }) {
  const { setCalendarView, setDay } = useConceptStudy()
  // Starts with the week that contains the first of the month, so days of the neighboring months
  // fill the grid. The first seven days also supply the headings for the weekdays.
  const days = daysFrom(startOfWeek(conceptDateKey(month)), MONTH_GRID_DAYS)
  // Selects the day before switching the view, because the day board shows whatever day is in the
  // shared state.
  const open = (date: string) => {
    setDay(date)
    setCalendarView('Day')
  }
  // Comparing only the number of the month is enough to find outside days, because 42 days cannot
  // reach the same month of another year. The day is cut from the end of the date and converted,
  // so `05` is shown as 5.
  return (
    <div className="study-month">
      {days.slice(0, 7).map((date) => (
        <small key={date}>{weekday(date)}</small>
      ))}
      {days.map((date) => (
        <div key={date} className={toNoon(date).getMonth() === month.getMonth() ? '' : 'outside'}>
          <button
            type="button"
            className="study-day"
            aria-label={`Open ${conceptLongDate(date)}`}
            aria-current={date === TODAY ? 'date' : undefined}
            onClick={() => open(date)}
          >
            {Number(date.slice(8))}
          </button>
          <MeetingCards meetings={meetings.filter((meeting) => meeting.date === date)} />
        </div>
      ))}
    </div>
  )
}

function WeekBoard({ meetings }: MeetingsProps) {
  const { day } = useConceptStudy()
  return (
    <div className="study-week">
      {daysFrom(startOfWeek(day), 7).map((date) => {
        // Kept in a variable because both the cards and the note for an empty day depend on it.
        const dayMeetings = meetings.filter((meeting) => meeting.date === date)
        return (
          <section key={date}>
            <h4>
              {weekday(date)} <b>{Number(date.slice(8))}</b>
            </h4>
            <MeetingCards meetings={dayMeetings} />
            {dayMeetings.length === 0 && <p className="note">Time to breathe</p>}
          </section>
        )
      })}
    </div>
  )
}

function DayBoard({ meetings }: MeetingsProps) {
  const { day } = useConceptStudy()
  const hours = Array.from({ length: HOUR_COUNT }, (_, index) => FIRST_HOUR + index)
  // Hours are shown on a twelve-hour clock: 13 % 12 gives 1, while 12 % 12 gives 0 and is replaced
  // by 12. A meeting belongs to the row of the hour in which it starts, so one at `09:30` is
  // placed at 9.
  return (
    <div className="study-hours">
      <h4>{conceptLongDate(day)}</h4>
      {hours.map((hour) => (
        <div key={hour}>
          <small>
            {hour % 12 || 12} {meridiem(hour)}
          </small>
          <div>
            <MeetingCards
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
  // Starts at the selected day and not at today, so the arrows move the beginning of the list.
  const upcoming = meetings.filter(({ date }) => date >= day).sort(compareTimes)
  if (upcoming.length === 0) return <p className="note">No events in the selected calendars.</p>
  // The groups keep the order in which their dates first occur, so the sorting above also puts the
  // days in order.
  return [...Map.groupBy(upcoming, ({ date }) => date)].map(([date, dayMeetings]) => (
    <section key={date} className="study-agenda">
      <h4>{conceptLongDate(date)}</h4>
      <MeetingCards meetings={dayMeetings} />
    </section>
  ))
}

function MeetingCards({ meetings }: MeetingsProps) {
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
  return toNoon(date).toLocaleDateString('en-US', { weekday: 'short' })
}

/**
 * Compares date and time as one text, such as `2026-11-02` followed by `09:30`. This gives the
 * order in time only while every part has a fixed length with leading zeros: `9:30` would come
 * after `10:00`.
 */
function compareTimes(one: ConceptMeeting, other: ConceptMeeting): number {
  return (one.date + one.time).localeCompare(other.date + other.time)
}
