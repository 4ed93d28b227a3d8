import { FOCUSABLE } from '../../ui/focusable.ts'
import type { NavigationMemory } from '../../ui/navigation-memory.ts'

/** The first visible row, and its distance from the top edge. */
export interface AgendaPosition {
  key: string
  day: string
  offset: number
}

type Direction = 1 | -1

const TOP_GAP = 12
const BOTTOM_THRESHOLD = 220
const TOP_THRESHOLD = 160
const MIN_SWIPE_DISTANCE = 20
const KEYS: Record<string, Direction> = { ArrowDown: 1, PageDown: 1, ArrowUp: -1, PageUp: -1 }

/** Keeps the visible row in place while days are added or removed above it. */
export class AgendaScroll {
  readonly #key: string
  readonly #memory: NavigationMemory<AgendaPosition>
  #element: HTMLElement | undefined
  /** The date that stays at the top until its events have loaded. */
  #pinnedDate: string | undefined
  #anchor: AgendaPosition | undefined
  /** Whether the user has caused the scrolling, and not this class. */
  #isUserScrolling = false
  /** The position that this class has scrolled to. Its scroll event is ignored. */
  #ownScrollTop: number | undefined
  #lastScrollTop = 0
  /** Whether all events have loaded. Only then the position is remembered. */
  #isSettled = false
  /** Called when the user gets close to the first or the last day. */
  onEdge: (direction: Direction) => void = () => {}

  constructor(key: string, date: string, memory: NavigationMemory<AgendaPosition>) {
    this.#key = key
    this.#memory = memory
    if (memory.saved?.key === key) this.#anchor = memory.saved
    else this.#pinnedDate = date
  }

  /** The first day to show. */
  get initialDay(): string {
    return this.#pinnedDate ?? this.#anchor!.day
  }

  pinDate(date: string): void {
    this.#pinnedDate = date
    this.#anchor = undefined
    this.#memory.save({ key: this.#key, day: date, offset: TOP_GAP })
  }

  unpin(): void {
    this.#pinnedDate = undefined
  }

  attach(element: HTMLElement): () => void {
    this.#element = element
    const controller = new AbortController()
    const options = { passive: true, signal: controller.signal }
    const onUserScroll = () => {
      this.#pinnedDate = undefined
      this.#isUserScrolling = true
    }
    element.addEventListener('pointerdown', ({ target }) => target === element && onUserScroll(), options)
    element.addEventListener(
      'wheel',
      ({ deltaY }) => {
        onUserScroll()
        if (deltaY) this.#extendIfNearEdge(deltaY > 0 ? 1 : -1)
      },
      options,
    )
    element.addEventListener('keydown', ({ key }) => this.#onKeyDown(key, onUserScroll), options)
    let touchStart = 0
    element.addEventListener(
      'touchstart',
      ({ touches }) => {
        onUserScroll()
        touchStart = touches[0]!.clientY
      },
      options,
    )
    element.addEventListener(
      'touchend',
      ({ changedTouches }) => {
        const distance = touchStart - changedTouches[0]!.clientY
        if (Math.abs(distance) > MIN_SWIPE_DISTANCE) this.#extendIfNearEdge(distance > 0 ? 1 : -1)
      },
      options,
    )
    element.addEventListener('scroll', () => this.#onScroll(), options)
    // Rows move when a hidden section is shown again or the window becomes narrower.
    const resizeObserver = new ResizeObserver(() => this.restorePosition(this.#isSettled))
    resizeObserver.observe(element)
    return () => {
      controller.abort()
      resizeObserver.disconnect()
    }
  }

  /** Call this after every change of the rows. */
  restorePosition(isSettled: boolean): void {
    this.#isSettled = isSettled
    const element = this.#element
    if (!element?.clientHeight) return
    const day = this.#pinnedDate ?? this.#anchor?.day
    const row = day && this.#rows().find(({ dataset }) => dataset.day! <= day && dataset.end! >= day)
    if (row) {
      const offset = this.#offsetOf(row) - (this.#pinnedDate ? TOP_GAP : this.#anchor!.offset)
      if (Math.abs(offset) > 1) {
        element.scrollTop += offset
        this.#ownScrollTop = element.scrollTop
      }
    }
    if (this.#pinnedDate && isSettled) {
      this.#pinnedDate = undefined
      this.#updateAnchor()
    }
    this.#lastScrollTop = element.scrollTop
  }

  scrollTo(day: string): void {
    const row = this.#rows().find(({ dataset }) => dataset.day === day)
    if (!row || !this.#element) return
    this.#pinnedDate = undefined
    this.#isUserScrolling = false
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
    this.#element.scrollBy({ top: this.#offsetOf(row) - TOP_GAP, behavior })
  }

  /** Returns false if there is no control in sight. */
  focusVisibleControl(): boolean {
    const controls = [...(this.#element?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])]
    const control = controls.find((each) => this.#offsetOf(each) >= 0)
    control?.focus()
    return control !== undefined
  }

  #onKeyDown(key: string, onUserScroll: () => void): void {
    const direction = KEYS[key]
    if (direction) {
      onUserScroll()
      this.#extendIfNearEdge(direction)
    } else if (key === 'Home' || key === 'End') {
      this.#pinnedDate = undefined
      this.#isUserScrolling = false
    }
  }

  #onScroll(): void {
    const element = this.#element!
    const { scrollTop, clientHeight } = element
    const direction = scrollTop > this.#lastScrollTop ? 1 : -1
    this.#lastScrollTop = scrollTop
    const isOwnScroll = scrollTop === this.#ownScrollTop
    this.#ownScrollTop = undefined
    if (isOwnScroll || !clientHeight) return
    if (this.#isUserScrolling || this.#isSettled) this.#updateAnchor()
    if (this.#isUserScrolling) this.#extendIfNearEdge(direction)
  }

  #extendIfNearEdge(direction: Direction): void {
    if (this.#pinnedDate || !this.#element) return
    const { scrollHeight, clientHeight, scrollTop } = this.#element
    const isNear =
      direction === 1 ? scrollHeight - clientHeight - scrollTop < BOTTOM_THRESHOLD : scrollTop < TOP_THRESHOLD
    if (isNear) this.onEdge(direction)
  }

  #updateAnchor(): void {
    if (this.#pinnedDate) return
    const first = this.#rows().find((row) => this.#offsetOf(row) + row.offsetHeight > TOP_GAP)
    this.#anchor = first && { key: this.#key, day: first.dataset.day!, offset: this.#offsetOf(first) }
    if (this.#anchor && this.#isSettled) this.#memory.save(this.#anchor)
  }

  #rows(): HTMLElement[] {
    return [...(this.#element?.querySelectorAll<HTMLElement>('[data-day]') ?? [])]
  }

  #offsetOf(row: HTMLElement): number {
    return row.getBoundingClientRect().top - this.#element!.getBoundingClientRect().top
  }
}
