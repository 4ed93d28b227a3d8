/*
 * Renders one day of the month grid as a button that selects its date, with a colored dot for each
 * of its first few items.
 */
import { formatLongDate } from '../../lib/calendar-dates.ts'
import type { DayIndex } from '../loading/day-index.ts'
import { useCalendar } from '../use-calendar.ts'

interface MonthDayProps {
  day: string
  index: DayIndex
  /** The number of events and tasks as a text. */
  description: string
  isSelected: boolean
  isToday: boolean
  /** Whether the day belongs to another month than the displayed one. */
  isOutside: boolean
}

const MAX_DOTS = 4

export function MonthDay({ day, index, description, isSelected, isToday, isOutside }: MonthDayProps) {
  const calendar = useCalendar()
  // A day without entries is missing from the maps and counts as empty. Events come before tasks,
  // so tasks lose their dots first: three events and two tasks show three event dots, one task dot
  // and a plus sign.
  const items = [...(index.events.get(day) ?? []), ...(index.tasks.get(day) ?? [])]
  return (
    <button
      type="button"
      className={isOutside ? 'month-day outside' : 'month-day'}
      aria-label={`View ${formatLongDate(day)}`}
      aria-description={description}
      aria-pressed={isSelected}
      aria-current={isToday ? 'date' : undefined}
      title={description}
      onClick={() => calendar.select({ date: day })}
    >
      <span>{Number(day.slice(8))}</span>
      <span className="month-dots">
        {items.slice(0, MAX_DOTS).map((item) => (
          <i key={item.id} style={{ background: calendar.colorOf(item) }} />
        ))}
        {items.length > MAX_DOTS && '+'}
      </span>
    </button>
  )
}
