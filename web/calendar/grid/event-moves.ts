import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { dateOf, visibleDays } from '../../lib/calendar-dates.ts'
import type { EventEditorRequest } from '../calendar-dialog.ts'
import type { Calendar } from '../calendar-store.ts'
import { computeEventMove, type EventMoveDraft } from '../event-move.ts'

const KEY_STEP_MINUTES = 15

const keySteps: Record<string, { days: number; minutes: number }> = {
  ArrowUp: { days: 0, minutes: -KEY_STEP_MINUTES },
  ArrowDown: { days: 0, minutes: KEY_STEP_MINUTES },
  ArrowLeft: { days: -1, minutes: 0 },
  ArrowRight: { days: 1, minutes: 0 },
}

/** Moves events with the keyboard. Those that were moved keep the focus, also after a drag. */
export class EventMoves {
  readonly #calendar: Calendar
  #scroller: HTMLElement | undefined
  /** The focused event was reached with the mouse or a finger, not with the keyboard. */
  #isPointedAt = false
  /** The last move, until its event can be focused at the new time. */
  #lastMove: EventMoveDraft | undefined

  constructor(calendar: Calendar) {
    this.#calendar = calendar
  }

  /** Notices how the user reaches the events of the grid. */
  attach(scroller: HTMLElement, signal: AbortSignal): void {
    this.#scroller = scroller
    const onKeyUp = ({ key }: KeyboardEvent) => {
      if (key === 'Tab') this.#isPointedAt = false
    }
    const onMouseDown = ({ detail }: MouseEvent) => {
      // If a screen reader presses an event, Chromium reports a mouse that was clicked zero times.
      this.#isPointedAt = detail > 0
    }
    scroller.addEventListener('keyup', onKeyUp, { signal })
    scroller.addEventListener('mousedown', onMouseDown, { signal })
  }

  /** The visible days. */
  get days(): string[] {
    const { date, view } = this.#calendar.state.selection
    return visibleDays(date, view === 'week' ? 'week' : 'three-day')
  }

  canMove(event: EventSummary): boolean {
    return event.isOrigin && this.#calendar.canEdit(event)
  }

  /**
   * Alt with an arrow key moves an event. With Shift as well, it changes the end. After a click, Alt with Left or Right
   * remains "back" or "forward" in the browser, since people who use a mouse don't expect these keys to move anything.
   */
  moveByKey(event: EventSummary, key: Pick<KeyboardEvent, 'altKey' | 'shiftKey' | 'key' | 'preventDefault'>): void {
    const step = key.altKey ? keySteps[key.key] : undefined
    if (!step || (step.days && (key.shiftKey || this.#isPointedAt)) || !this.canMove(event)) return
    key.preventDefault()
    this.#isPointedAt = false
    const { zone } = this.#calendar.state.selection
    const timeChange = computeEventMove(event, zone, key.shiftKey ? 'resize' : 'move', step.days, step.minutes)
    if (timeChange) this.openEditor({ event, timeChange })
  }

  /** Opens the editor for an event that was moved, or for a new one. */
  openEditor(request: EventEditorRequest): void {
    this.#lastMove = request.timeChange
    this.#calendar.openDialog({ kind: 'edit-event', ...request })
  }

  /** Shows the new day of an event that was moved out of sight with the keyboard. */
  follow(move: EventMoveDraft): void {
    const date = dateOf(move.start)
    if (move === this.#lastMove && !this.days.includes(date)) this.#calendar.select({ date })
  }

  /** Focuses the moved event, unless the user has gone to other days. */
  restoreFocus(move: EventMoveDraft): void {
    if (move !== this.#lastMove) return
    const selector = `[data-grid-event="${CSS.escape(move.original.id)}"]`
    const blocks = Array.from(this.#scroller!.querySelectorAll<HTMLElement>(selector))
    // An event past midnight has several blocks. Don't scroll from the one that was moved to another one.
    const block = blocks.find((candidate) => isInView(candidate, this.#scroller!)) ?? blocks[0]
    const isVisible = this.days.includes(dateOf(move.start))
    if (isVisible && (!block || block.closest('[inert]'))) return
    this.#lastMove = undefined
    if (isVisible) block?.focus()
  }
}

function isInView(block: HTMLElement, scroller: HTMLElement): boolean {
  const { top, bottom } = block.getBoundingClientRect()
  const view = scroller.getBoundingClientRect()
  return bottom > view.top && top < view.bottom
}
