import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'

/** Props that the parts of the event editor share. */
export interface EditorProps {
  /** The scope in which the scroll position of a long form is remembered. */
  navigationScope?: string
  source: CalendarSource
  account: string
  calendars: CalendarItem[]
  /** The displayed time zone. */
  zone: string
  onClose(): void
  onSaved(id: string, deleted: boolean): void
}
