import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { dateOf, defaultSlot, isoDateTime, visibleDays } from '../../lib/calendar-dates.ts'
import { endsOnDay, eventTiming } from '../../lib/event-timing.ts'
import { Store } from '../../lib/store.ts'
import type { EventEditorRequest } from '../calendar-dialog.ts'
import type { Calendar } from '../calendar-store.ts'
import { computeEventMove, type EventMoveDraft, slotFromDrag } from '../event-move.ts'

/** Where the event would be placed if the drag ended now. */
export interface DragPreview {
  /** Local times in the displayed time zone. */
  start: string
  end: string
  title: string
  color?: string
}

interface Point {
  clientX: number
  clientY: number
}

/** A mouse press or touch on a day, which may become a drag. */
interface GridPress {
  column: HTMLElement
  /** Undefined on empty space, where a drag creates an event. */
  event?: EventSummary
  kind: EventMoveDraft['kind']
  start: Point
  /** The time at the start of the press, in minutes after midnight. */
  minute: number
  current: Point
  /** Undefined for touches. */
  pointerId?: number
  active: boolean
}

const MINUTES_PER_DAY = 1440
/**
 * A mouse or finger that moves this far starts to move the event. That is a quarter of an hour, the shortest move, so
 * that a shaking hand doesn't move it.
 */
const DRAG_THRESHOLD_PX = 15
/** A finger that moves this far scrolls. */
const SCROLL_THRESHOLD_PX = 7
const LONG_PRESS_MS = 450
/**
 * Dragging this part of an event at its lower edge changes its end. Events shorter than `MIN_RESIZABLE_HEIGHT` can only
 * be moved.
 */
const RESIZE_GRIP_PX = 12
const MIN_RESIZABLE_HEIGHT = 28
/**
 * The grid scrolls while the pointer is this close to its upper or lower edge. If the drag started there, the pointer
 * has to move further out, so that an event at the edge keeps its time when it is moved to another day.
 */
const AUTO_SCROLL_EDGE_PX = 28
/** In pixels per millisecond. Displays differ in how many frames they show, and many phones show 120 a second. */
const AUTO_SCROLL_SPEED = 0.42
/** A longer frame counts as this one, so that a page that was busy doesn't jump. */
const MAX_FRAME_MS = 50
/** A click that follows a drag within this time belongs to the drag. */
const CLICK_TIMEOUT_MS = 500
const KEY_STEP_MINUTES = 15

const keySteps: Record<string, { days: number; minutes: number }> = {
  ArrowUp: { days: 0, minutes: -KEY_STEP_MINUTES },
  ArrowDown: { days: 0, minutes: KEY_STEP_MINUTES },
  ArrowLeft: { days: -1, minutes: 0 },
  ArrowRight: { days: 1, minutes: 0 },
}

/**
 * Moves, resizes and creates events by dragging in the time grid, which also scrolls and reacts to swipes and clicks.
 * The listeners are added to the grid itself, because touch moves have to be prevented there. The preview has its own
 * store, so that a pointer move renders only one block instead of the whole week.
 */
export class GridDrag extends Store<{ preview: DragPreview | null }> {
  readonly #calendar: Calendar
  #scroller: HTMLElement | undefined
  #press: GridPress | undefined
  #pressController = new AbortController()
  #frame = 0
  #frameTime = 0
  #lastDropTime = Number.NEGATIVE_INFINITY
  /** The focused event was reached with the mouse or a finger, not with the keyboard. */
  #isPointedAt = false
  /** The last move, until its event can be focused at the new time. */
  #lastMove: EventMoveDraft | undefined

  constructor(calendar: Calendar) {
    super({ preview: null })
    this.#calendar = calendar
  }

  get active(): boolean {
    return this.#press?.active ?? false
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
    const kind = key.shiftKey ? 'resize' : 'move'
    const timeChange = computeEventMove(event, this.#zone, kind, step.days, step.minutes)
    if (!timeChange) return
    this.#lastMove = timeChange
    this.#calendar.openDialog({ kind: 'edit-event', event, timeChange })
  }

  /** Shows the new day of an event that was moved out of sight with the keyboard. */
  followMove(move: EventMoveDraft): void {
    const date = dateOf(move.start)
    if (move === this.#lastMove && !this.#days.includes(date)) this.#calendar.select({ date })
  }

  /** Focuses the moved event, unless the user has gone to other days. */
  restoreFocus(move: EventMoveDraft): void {
    if (move !== this.#lastMove) return
    const selector = `[data-grid-event="${CSS.escape(move.original.id)}"]`
    const blocks = Array.from(this.#scroller!.querySelectorAll<HTMLElement>(selector))
    // An event past midnight has several blocks. Don't scroll from the one that was moved to another one.
    const block = blocks.find((candidate) => isInView(candidate, this.#scroller!)) ?? blocks[0]
    const isVisible = this.#days.includes(dateOf(move.start))
    if (isVisible && (!block || block.closest('[inert]'))) return
    this.#lastMove = undefined
    if (isVisible) block?.focus()
  }

  /** Handles drags in the grid. The returned function stops that and cancels a drag in progress. */
  attach(scroller: HTMLElement, findEvent: (id: string) => EventSummary | undefined): () => void {
    this.#scroller = scroller
    const controller = new AbortController()
    const { signal } = controller
    const onKeyUp = ({ key }: KeyboardEvent) => {
      if (key === 'Tab') this.#isPointedAt = false
    }
    const onMouseDown = ({ detail }: MouseEvent) => {
      // If a screen reader presses an event, Chromium reports a mouse that was clicked zero times.
      this.#isPointedAt = detail > 0
    }
    scroller.addEventListener('keyup', onKeyUp, { signal })
    scroller.addEventListener('mousedown', onMouseDown, { signal })
    scroller.addEventListener(
      'pointerdown',
      (pointer) => {
        if (pointer.pointerType === 'touch' || pointer.button !== 0) return
        const press = this.#createPress(pointer.target, pointer, findEvent)
        if (press) this.#trackPointer({ ...press, pointerId: pointer.pointerId })
      },
      { signal },
    )
    scroller.addEventListener(
      'touchstart',
      ({ touches, target }) => {
        const press = touches.length === 1 ? this.#createPress(target, touches[0]!, findEvent) : undefined
        if (press) this.#trackTouch(press, target!)
      },
      // Not passive, so that the browser waits for the handler before it scrolls.
      { signal, passive: false },
    )
    scroller.addEventListener('click', (click) => this.#suppressClick(click), { signal, capture: true })
    return () => {
      this.#endPress()
      controller.abort()
    }
  }

  get #zone(): string {
    return this.#calendar.state.selection.zone
  }

  /** The visible days. */
  get #days(): string[] {
    const { date, view } = this.#calendar.state.selection
    return visibleDays(date, view === 'week' ? 'week' : 'three-day')
  }

  #createPress(
    target: EventTarget | null,
    from: Point,
    findEvent: (id: string) => EventSummary | undefined,
  ): GridPress | undefined {
    const column = target instanceof Element && target.closest<HTMLElement>('.time-column')
    if (!column) return undefined
    const press = { column, start: from, current: from, minute: minuteAt(column, from), active: false }
    const block = target.closest<HTMLElement>('[data-grid-event]')
    if (!block) return target.closest('.slot-picker') ? { ...press, kind: 'move' } : undefined
    const event = findEvent(block.dataset.gridEvent!)
    if (!event || !this.canMove(event)) return undefined
    const { bottom, height } = block.getBoundingClientRect()
    const isOnGrip = height > MIN_RESIZABLE_HEIGHT && from.clientY >= bottom - RESIZE_GRIP_PX
    const isResize = isOnGrip && endsOnDay(event, column.dataset.day!, this.#zone)
    return { ...press, event, kind: isResize ? 'resize' : 'move' }
  }

  #trackPointer(press: GridPress): void {
    const signal = this.#startPress(press)
    const isSamePointer = ({ pointerId }: PointerEvent) => pointerId === press.pointerId
    const onMove = (pointer: PointerEvent) => {
      if (!isSamePointer(pointer)) return
      if (!press.active && distance(press.start, pointer) >= DRAG_THRESHOLD_PX) this.#startDrag()
      this.#move(pointer)
    }
    const onCancel = (pointer: PointerEvent) => isSamePointer(pointer) && this.#endPress()
    window.addEventListener('pointermove', onMove, { signal })
    window.addEventListener('pointerup', (pointer) => isSamePointer(pointer) && this.#drop(), { signal })
    window.addEventListener('pointercancel', onCancel, { signal })
    press.column.addEventListener('lostpointercapture', onCancel, { signal })
  }

  /** Touch events are sent to the element where the touch began, even if it has been removed from the page. */
  #trackTouch(press: GridPress, target: EventTarget): void {
    const signal = this.#startPress(press)
    const hold = setTimeout(() => this.#startDrag(), LONG_PRESS_MS)
    signal.addEventListener('abort', () => clearTimeout(hold))
    const on = (name: string, listener: (touch: TouchEvent) => void) =>
      target.addEventListener(name, (event) => listener(event as TouchEvent), { signal, passive: false })
    on('touchmove', (touch) => {
      const finger = touch.touches[0]!
      if (press.active) touch.preventDefault()
      else if (distance(press.start, finger) > SCROLL_THRESHOLD_PX) this.#endPress()
      this.#move(finger)
    })
    on('touchend', (touch) => {
      if (press.active) touch.preventDefault()
      this.#drop()
    })
    on('touchcancel', () => this.#endPress())
    window.addEventListener('touchstart', ({ touches }) => touches.length > 1 && this.#endPress(), { signal })
    // Android requests a context menu after a long press. Stop that before the page opens its own.
    const preventMenu = (event: Event) => {
      event.preventDefault()
      event.stopPropagation()
    }
    window.addEventListener('contextmenu', preventMenu, { signal, capture: true })
  }

  /** The returned signal is aborted as soon as the press ends for any reason. */
  #startPress(press: GridPress): AbortSignal {
    this.#endPress()
    this.#press = press
    this.#pressController = new AbortController()
    const { signal } = this.#pressController
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      this.#endPress()
    }
    window.addEventListener('keydown', onKeyDown, { signal, capture: true })
    window.addEventListener('blur', () => this.#endPress(), { signal })
    return signal
  }

  #startDrag(): void {
    const { column, pointerId } = this.#press!
    this.#press!.active = true
    if (pointerId !== undefined) column.setPointerCapture(pointerId)
    this.#updatePreview()
    this.#frameTime = performance.now()
    this.#frame = requestAnimationFrame(this.#autoScroll)
  }

  #move({ clientX, clientY }: Point): void {
    const press = this.#press
    if (!press?.active) return
    // A finger that was held long enough may still shake.
    const isStill = press.current === press.start && distance(press.start, { clientX, clientY }) < DRAG_THRESHOLD_PX
    if (isStill) return
    press.current = { clientX, clientY }
    this.#updatePreview()
  }

  #autoScroll = (time: number): void => {
    const step = AUTO_SCROLL_SPEED * Math.min(time - this.#frameTime, MAX_FRAME_MS)
    this.#frameTime = time
    const scroller = this.#scroller!
    const { start, current } = this.#press!
    const top = scroller.querySelector('.calendar-time-head')!.getBoundingClientRect().bottom
    const { bottom } = scroller.getBoundingClientRect()
    const upperEdge = Math.min(top + AUTO_SCROLL_EDGE_PX, start.clientY - DRAG_THRESHOLD_PX)
    const lowerEdge = Math.max(bottom - AUTO_SCROLL_EDGE_PX, start.clientY + DRAG_THRESHOLD_PX)
    const direction = current.clientY < upperEdge ? -1 : current.clientY > lowerEdge ? 1 : 0
    if (direction) scroller.scrollTop += direction * step
    // In each frame, because the wheel scrolls, too.
    this.#updatePreview()
    this.#frame = requestAnimationFrame(this.#autoScroll)
  }

  #updatePreview(): void {
    const preview = createPreview(this.#editorRequest(), this.#calendar)
    const { preview: currentPreview } = this.state
    if (preview?.start !== currentPreview?.start || preview?.end !== currentPreview?.end) this.set({ preview })
  }

  /** What a drop would open in the editor. */
  #editorRequest(): EventEditorRequest {
    const { event, column, minute, current } = this.#press!
    if (event) return { event, timeChange: this.#eventMove(event) }
    const { day, minutes, duration } = slotFromDrag(column.dataset.day!, minute, minuteAt(column, current))
    return { date: day, minutes, duration }
  }

  #eventMove(event: EventSummary): EventMoveDraft | undefined {
    const { column, kind, start, minute, current } = this.#press!
    const days = this.#days
    const index = days.indexOf(column.dataset.day!)
    const dayOffset = Math.round((current.clientX - start.clientX) / column.getBoundingClientRect().width)
    const target = Math.min(days.length - 1, Math.max(0, index + dayOffset))
    return computeEventMove(event, this.#zone, kind, target - index, minuteAt(column, current) - minute)
  }

  #drop(): void {
    const request = this.active ? this.#editorRequest() : undefined
    this.#endPress()
    if (!request) return
    const { event, timeChange } = request
    if (event && !(timeChange && hasMoved(timeChange))) return
    this.#lastMove = timeChange
    this.#calendar.openDialog({ kind: 'edit-event', ...request })
  }

  /** Ends the press and removes the preview of a drag. */
  #endPress(): void {
    const press = this.#press
    if (!press) return
    this.#press = undefined
    this.#pressController.abort()
    cancelAnimationFrame(this.#frame)
    if (!press.active) return
    this.#lastDropTime = performance.now()
    const { column, pointerId } = press
    if (pointerId !== undefined && column.hasPointerCapture(pointerId)) column.releasePointerCapture(pointerId)
    this.set({ preview: null })
  }

  #suppressClick(click: MouseEvent): void {
    if (performance.now() - this.#lastDropTime > CLICK_TIMEOUT_MS) return
    if (!(click.target as Element).closest('.time-column')) return
    click.preventDefault()
    click.stopPropagation()
    this.#lastDropTime = Number.NEGATIVE_INFINITY
  }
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

/** Below the column is empty space, which must not count as the next day. */
function minuteAt(column: HTMLElement, { clientY }: Point): number {
  const { top, height } = column.getBoundingClientRect()
  return Math.min(Math.max(0, (clientY - top) / height), 1) * MINUTES_PER_DAY
}

function isInView(block: HTMLElement, scroller: HTMLElement): boolean {
  const { top, bottom } = block.getBoundingClientRect()
  const view = scroller.getBoundingClientRect()
  return bottom > view.top && top < view.bottom
}

function distance(from: Point, to: Point): number {
  return Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY)
}

function hasMoved({ original, start, end, zone }: EventMoveDraft): boolean {
  const timing = eventTiming(original, zone)!
  return isoDateTime(timing.start) !== start || isoDateTime(timing.end) !== end
}
