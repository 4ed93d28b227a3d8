import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { isoDateTime } from '../../lib/calendar-dates.ts'
import { endsOnDay, eventTiming } from '../../lib/event-timing.ts'
import { Store } from '../../lib/store.ts'
import type { EventEditorRequest } from '../calendar-dialog.ts'
import type { Calendar } from '../calendar-store.ts'
import { computeEventMove, type EventMoveDraft, slotFromDrag } from '../event-move.ts'
import { createPreview, type DragPreview, MINUTES_PER_DAY } from './drag-preview.ts'
import type { EventMoves } from './event-moves.ts'

/** Returns a displayed event of this day. */
export type FindEvent = (day: string, id: string) => EventSummary | undefined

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

/**
 * Moves, resizes and creates events by dragging in the time grid, which also scrolls and reacts to swipes and clicks.
 * The listeners are added to the grid itself, because touch moves have to be prevented there. The preview has its own
 * store, so that a pointer move renders only one block instead of the whole week.
 */
export class GridDrag extends Store<{ preview: DragPreview | null }> {
  readonly #calendar: Calendar
  readonly #moves: EventMoves
  #scroller: HTMLElement | undefined
  #press: GridPress | undefined
  #pressController = new AbortController()
  #frame = 0
  #frameTime = 0
  #lastDropTime = Number.NEGATIVE_INFINITY

  constructor(calendar: Calendar, moves: EventMoves) {
    super({ preview: null })
    this.#calendar = calendar
    this.#moves = moves
  }

  get active(): boolean {
    return this.#press?.active ?? false
  }

  /** Handles drags in the grid. The returned function stops that and cancels a drag in progress. */
  attach(scroller: HTMLElement, findEvent: FindEvent): () => void {
    this.#scroller = scroller
    const controller = new AbortController()
    const { signal } = controller
    this.#moves.attach(scroller, signal)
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

  #createPress(target: EventTarget | null, from: Point, findEvent: FindEvent): GridPress | undefined {
    const column = target instanceof Element && target.closest<HTMLElement>('.time-column')
    if (!column) return undefined
    const press = { column, start: from, current: from, minute: minuteAt(column, from), active: false }
    const block = target.closest<HTMLElement>('[data-grid-event]')
    if (!block) return target.closest('.slot-picker') ? { ...press, kind: 'move' } : undefined
    const event = findEvent(column.dataset.day!, block.dataset.gridEvent!)
    if (!event || !this.#moves.canMove(event)) return undefined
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
    const { days } = this.#moves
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
    this.#moves.openEditor(request)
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

/** Below the column is empty space, which must not count as the next day. */
function minuteAt(column: HTMLElement, { clientY }: Point): number {
  const { top, height } = column.getBoundingClientRect()
  return Math.min(Math.max(0, (clientY - top) / height), 1) * MINUTES_PER_DAY
}

function distance(from: Point, to: Point): number {
  return Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY)
}

function hasMoved({ original, start, end, zone }: EventMoveDraft): boolean {
  const timing = eventTiming(original, zone)!
  return isoDateTime(timing.start) !== start || isoDateTime(timing.end) !== end
}
