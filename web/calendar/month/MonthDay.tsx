import { formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { useCalendar } from '../use-calendar.ts'

interface MonthDayProps {
  day: string
  index: DayIndex
  /** How much there is. */
  description: string
  selected: boolean
  today: boolean
  /** Of another month than the one in view. */
  outside: boolean
}

const MOST_DOTS = 4

export function MonthDay({ day, index, description, selected, today, outside }: MonthDayProps) {
  const calendar = useCalendar()
  const items = [...(index.events.get(day) ?? []), ...(index.tasks.get(day) ?? [])]
  return (
    <button
      type="button"
      className={outside ? 'month-day outside' : 'month-day'}
      aria-label={`View ${formatLongDate(day)}`}
      aria-description={description}
      aria-pressed={selected}
      aria-current={today ? 'date' : undefined}
      title={description}
      onClick={() => calendar.show({ date: day })}
    >
      <span>{Number(day.slice(8))}</span>
      <span className="month-dots">
        {items.slice(0, MOST_DOTS).map((item) => (
          <i key={item.id} style={{ background: calendar.colorOf(item) }} />
        ))}
        {items.length > MOST_DOTS && '+'}
      </span>
    </button>
  )
}
