import { dateOf, defaultSlot } from '../../lib/calendar-dates.ts'
import type { EventEditorRequest } from '../calendar-dialog.ts'
import type { Calendar } from '../calendar-store.ts'

export const MINUTES_PER_DAY = 1440

/** Where the event would be placed if the drag ended now. */
export interface DragPreview {
  /** Local times in the displayed time zone. */
  start: string
  end: string
  title: string
  color?: string
}

/** Returns where the event in the editor would be placed. Null if the editor wasn't opened from the grid. */
export function createPreview(request: EventEditorRequest, calendar: Calendar): DragPreview | null {
  const { event, timeChange, date, minutes, duration } = request
  if (event && timeChange) {
    const { start, end } = timeChange
    return { start, end, title: event.title, color: calendar.colorOf(event) }
  }
  if (event || !date || minutes === undefined) return null
  return { ...defaultSlot(date, minutes, duration), title: 'New event' }
}

/** Returns which part of the day a time range covers, in minutes after midnight. */
export function minutesOnDay({ start, end }: Pick<DragPreview, 'start' | 'end'>, day: string): [number, number] {
  const minuteOf = (time: string) => {
    const date = dateOf(time)
    if (date !== day) return date < day ? 0 : MINUTES_PER_DAY
    return Number(time.slice(11, 13)) * 60 + Number(time.slice(14, 16))
  }
  return [minuteOf(start), minuteOf(end)]
}
