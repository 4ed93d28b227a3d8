import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'

/** Where an event is edited, and what follows. */
export interface EditingPlace {
  /** Under which the place in a long form is remembered. */
  navigationScope?: string
  source: CalendarSource
  account: string
  calendars: CalendarItem[]
  /** On whose clock events are shown. */
  zone: string
  onClose(): void
  onSaved(id: string, deleted: boolean): void
}
