import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { dateOf, isoDateTime, defaultSlot, visibleDays } from '../../lib/calendar-dates.ts'
import { endsOnDay, eventTiming } from '../../lib/event-timing.ts'
import { Store } from '../../lib/store.ts'
import type { EventEditorRequest } from '../calendar-dialog.ts'
import type { Calendar } from '../calendar-store.ts'
import { computeEventMove, type EventMoveDraft, slotFromDrag } from '../event-move.ts'

/** What would come of the drag that is under way. */
export interface DragPreview {
  /** Local date-times in the zone that is shown. */
  start: string
  end: string
  title: string
  color?: string
}

interface Point {
  clientX: number
  clientY: number
}

/** A press on a day, which may become a drag. */
interface GridPress {
  column: HTMLElement
  /** Absent on empty space, where a new event begins. */
  event?: EventSummary
  kind: EventMoveDraft['kind']
  from: Point
  /** The minute under the press. */
  minute: number
  at: Point
  /** Absent for a finger. */
  pointerId?: number
  active: boolean
}

const DAY = 1440
/** A movement this long is a drag of the mouse, and no longer a hold of the finger. */
const SLACK = 7
const HOLD = 450
/** So near the lower edge of an event its end is taken; one that is not taller than the second number has no room for it. */
const GRIP = 12
const TOO_LOW = 28
/** Hours run past while the pointer is this near to where they end. */
const EDGE = 28
const SPEED = 7
/** The click that belongs to a drag comes within this time. */
const CLICK_AFTER = 500
const STEP = 15

const keys: Record<string, { days: number; minutes: number }> = {
  ArrowUp: { days: 0, minutes: -STEP },
  ArrowDown: { days: 0, minutes: STEP },
  ArrowLeft: { days: -1, minutes: 0 },
  ArrowRight: { days: 1, minutes: 0 },
}

/**
 * Events are moved and drawn on the same surface that is scrolled, swiped and clicked. Listens to the surface itself, as
 * the moves of a finger must be refused there. What it shows meanwhile lies in this store alone, so that a move of the
 * pointer draws one block and not the week.
 */
export class GridDrag extends Store<{ preview: DragPreview | null }> {
  readonly #calendar: Calendar
  #scroller: HTMLElement | undefined
  #press: GridPress | undefined
  #pressEnd = new AbortController()
  #frame = 0
  #dropped = Number.NEGATIVE_INFINITY
  /** The last move, until the event can be reached where it led. */
  #moving: EventMoveDraft | undefined

  constructor(calendar: Calendar) {
    super({ preview: null })
    this.#calendar = calendar
  }

  get active(): boolean {
    return this.#press?.active ?? false
  }

  mayMove(event: EventSummary): boolean {
    return event.isOrigin && this.#calendar.mayEdit(event)
  }

  /** Alt with the arrows moves an event; with Shift it ends later or earlier. */
  moveByKey(event: EventSummary, key: Pick<KeyboardEvent, 'altKey' | 'shiftKey' | 'key' | 'preventDefault'>): void {
    const step = key.altKey ? keys[key.key] : undefined
    if (!step || (key.shiftKey && step.days) || !this.mayMove(event)) return
    key.preventDefault()
    const kind = key.shiftKey ? 'resize' : 'move'
    const timeChange = computeEventMove(event, this.#zone, kind, step.days, step.minutes)
    if (!timeChange) return
    this.#moving = timeChange
    this.#calendar.openDialog({ kind: 'edit-event', event, timeChange })
  }

  /** What a key has moved out of sight brings its days with it. */
  follow(saved: EventMoveDraft): void {
    const date = dateOf(saved.start)
    if (saved === this.#moving && !this.#days.includes(date)) this.#calendar.show({ date })
  }

  /** The focus stays with what was moved, unless somebody has gone to other days meanwhile. */
  keepFocus(saved: EventMoveDraft): void {
    if (saved !== this.#moving) return
    const block = this.#scroller!.querySelector<HTMLElement>(`[data-grid-event="${CSS.escape(saved.original.id)}"]`)
    const isInSight = this.#days.includes(dateOf(saved.start))
    if (isInSight && (!block || block.closest('[inert]'))) return
    this.#moving = undefined
    if (isInSight) block?.focus()
  }

  /** Until the result is called, which also ends a drag. */
  attach(scroller: HTMLElement, eventOf: (id: string) => EventSummary | undefined): () => void {
    this.#scroller = scroller
    const end = new AbortController()
    const { signal } = end
    scroller.addEventListener(
      'pointerdown',
      (pointer) => {
        if (pointer.pointerType === 'touch' || pointer.button !== 0) return
        const press = this.#pressOf(pointer.target, pointer, eventOf)
        if (press) this.#follow({ ...press, pointerId: pointer.pointerId })
      },
      { signal },
    )
    scroller.addEventListener(
      'touchstart',
      ({ touches, target }) => {
        const press = touches.length === 1 ? this.#pressOf(target, touches[0]!, eventOf) : undefined
        if (press) this.#followFinger(press, target!)
      },
      // Asks the browser to wait for an answer before it scrolls.
      { signal, passive: false },
    )
    scroller.addEventListener('click', (click) => this.#swallow(click), { signal, capture: true })
    return () => {
      this.#release()
      end.abort()
    }
  }

  get #zone(): string {
    return this.#calendar.state.place.zone
  }

  /** Those in sight. */
  get #days(): string[] {
    const { date, view } = this.#calendar.state.place
    return visibleDays(date, view === 'week' ? 'week' : 'three-day')
  }

  #pressOf(
    target: EventTarget | null,
    from: Point,
    eventOf: (id: string) => EventSummary | undefined,
  ): GridPress | undefined {
    const column = target instanceof Element && target.closest<HTMLElement>('.time-column')
    if (!column) return undefined
    const press = { column, from, at: from, minute: minuteAt(column, from), active: false }
    const block = target.closest<HTMLElement>('[data-grid-event]')
    if (!block) return target.closest('.slot-picker') ? { ...press, kind: 'move' } : undefined
    const event = eventOf(block.dataset.gridEvent!)
    if (!event || !this.mayMove(event)) return undefined
    const { bottom, height } = block.getBoundingClientRect()
    const onGrip = height > TOO_LOW && from.clientY >= bottom - GRIP
    const resizes = onGrip && endsOnDay(event, column.dataset.day!, this.#zone)
    return { ...press, event, kind: resizes ? 'resize' : 'move' }
  }

  #follow(press: GridPress): void {
    const signal = this.#begin(press)
    const isIts = ({ pointerId }: PointerEvent) => pointerId === press.pointerId
    const moved = (pointer: PointerEvent) => {
      if (!isIts(pointer)) return
      if (!press.active && distance(press.from, pointer) > SLACK) this.#activate()
      this.#move(pointer)
    }
    const ended = (pointer: PointerEvent) => isIts(pointer) && this.#release()
    window.addEventListener('pointermove', moved, { signal })
    window.addEventListener('pointerup', (pointer) => isIts(pointer) && this.#drop(), { signal })
    window.addEventListener('pointercancel', ended, { signal })
    press.column.addEventListener('lostpointercapture', ended, { signal })
  }

  /** Its moves are sent to where it was put down, even when that is no longer in the page. */
  #followFinger(press: GridPress, target: EventTarget): void {
    const signal = this.#begin(press)
    const hold = setTimeout(() => this.#activate(), HOLD)
    signal.addEventListener('abort', () => clearTimeout(hold))
    const on = (name: string, heard: (touch: TouchEvent) => void) =>
      target.addEventListener(name, (event) => heard(event as TouchEvent), { signal, passive: false })
    on('touchmove', (touch) => {
      const finger = touch.touches[0]!
      if (press.active) touch.preventDefault()
      else if (distance(press.from, finger) > SLACK) this.#release()
      this.#move(finger)
    })
    on('touchend', (touch) => {
      if (press.active) touch.preventDefault()
      this.#drop()
    })
    on('touchcancel', () => this.#release())
    window.addEventListener('touchstart', ({ touches }) => touches.length > 1 && this.#release(), { signal })
  }

  /** The result is aborted when the press ends, however it does. */
  #begin(press: GridPress): AbortSignal {
    this.#release()
    this.#press = press
    this.#pressEnd = new AbortController()
    const { signal } = this.#pressEnd
    const escaped = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      this.#release()
    }
    const noMenu = (event: Event) => {
      event.preventDefault()
      event.stopPropagation()
    }
    window.addEventListener('keydown', escaped, { signal, capture: true })
    window.addEventListener('blur', () => this.#release(), { signal })
    press.column.addEventListener('contextmenu', noMenu, { signal, capture: true })
    return signal
  }

  #activate(): void {
    const { column, pointerId } = this.#press!
    this.#press!.active = true
    if (pointerId !== undefined) column.setPointerCapture(pointerId)
    this.#show()
    this.#frame = requestAnimationFrame(this.#autoScroll)
  }

  #move({ clientX, clientY }: Point): void {
    if (!this.active) return
    this.#press!.at = { clientX, clientY }
    this.#show()
  }

  #autoScroll = (): void => {
    const scroller = this.#scroller!
    const { clientY } = this.#press!.at
    const top = scroller.querySelector('.calendar-time-head')!.getBoundingClientRect().bottom
    const { bottom } = scroller.getBoundingClientRect()
    const speed = clientY < top + EDGE ? -SPEED : clientY > bottom - EDGE ? SPEED : 0
    if (speed) {
      scroller.scrollTop += speed
      this.#show()
    }
    this.#frame = requestAnimationFrame(this.#autoScroll)
  }

  #show(): void {
    const preview = previewOf(this.#request(), this.#calendar)
    const { preview: shown } = this.state
    if (preview?.start !== shown?.start || preview?.end !== shown?.end) this.set({ preview })
  }

  /** What the editor would be asked for by a drop. */
  #request(): EventEditorRequest {
    const { event, column, minute, at } = this.#press!
    if (event) return { event, timeChange: this.#eventMove(event) }
    const { day: date, minutes, duration } = slotFromDrag(column.dataset.day!, minute, minuteAt(column, at))
    return { date, minutes, duration }
  }

  #eventMove(event: EventSummary): EventMoveDraft | undefined {
    const { column, kind, from, minute, at } = this.#press!
    const days = this.#days
    const index = days.indexOf(column.dataset.day!)
    const aside = Math.round((at.clientX - from.clientX) / column.getBoundingClientRect().width)
    const target = Math.min(days.length - 1, Math.max(0, index + aside))
    return computeEventMove(event, this.#zone, kind, target - index, minuteAt(column, at) - minute)
  }

  #drop(): void {
    const request = this.active ? this.#request() : undefined
    this.#release()
    if (!request) return
    const { event, timeChange } = request
    if (event && !(timeChange && isElsewhere(timeChange))) return
    this.#moving = timeChange
    this.#calendar.openDialog({ kind: 'edit-event', ...request })
  }

  /** Ends the press, and a drag without any effect. */
  #release(): void {
    const press = this.#press
    if (!press) return
    this.#press = undefined
    this.#pressEnd.abort()
    cancelAnimationFrame(this.#frame)
    if (!press.active) return
    this.#dropped = performance.now()
    const { column, pointerId } = press
    if (pointerId !== undefined && column.hasPointerCapture(pointerId)) column.releasePointerCapture(pointerId)
    this.set({ preview: null })
  }

  #swallow(click: MouseEvent): void {
    if (performance.now() - this.#dropped > CLICK_AFTER) return
    if (!(click.target as Element).closest('.time-column')) return
    click.preventDefault()
    click.stopPropagation()
    this.#dropped = Number.NEGATIVE_INFINITY
  }
}

/** Where an event would stand that the editor was asked for from a place on the grid. */
export function previewOf(request: EventEditorRequest, calendar: Calendar): DragPreview | null {
  const { event, timeChange, date, minutes, duration } = request
  if (event && timeChange) {
    const { start, end } = timeChange
    return { start, end, title: event.title, color: calendar.colorOf(event) }
  }
  if (event || !date || minutes === undefined) return null
  return { ...defaultSlot(date, minutes, duration), title: 'New event' }
}

/** The part of a day that a stretch of time covers, in minutes. */
export function minutesOnDay({ start, end }: Pick<DragPreview, 'start' | 'end'>, day: string): [number, number] {
  const minuteOf = (time: string) => {
    const date = dateOf(time)
    if (date !== day) return date < day ? 0 : DAY
    return Number(time.slice(11, 13)) * 60 + Number(time.slice(14, 16))
  }
  return [minuteOf(start), minuteOf(end)]
}

function minuteAt(column: HTMLElement, { clientY }: Point): number {
  const { top, height } = column.getBoundingClientRect()
  return ((clientY - top) / height) * DAY
}

function distance(from: Point, to: Point): number {
  return Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY)
}

function isElsewhere({ original, start, end, zone }: EventMoveDraft): boolean {
  const timing = eventTiming(original, zone)!
  return isoDateTime(timing.start) !== start || isoDateTime(timing.end) !== end
}
