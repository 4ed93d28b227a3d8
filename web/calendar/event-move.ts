import type { EventSummary } from '../../shared/calendar.ts'

/** A new time for an event, as it was dragged there. */
export interface EventMoveDraft {
  /** "resize" changes the end alone. */
  kind: 'move' | 'resize'
  /** As it was drawn. */
  original: EventSummary
  /** Local date-times in `zone`, to the second. */
  start: string
  end: string
  zone: string
}
