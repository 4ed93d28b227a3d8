import type { NavigationMemory } from '../../ui/navigation-memory.ts'

/** The row at the top, and how far from the edge it began. */
export interface AgendaPosition {
  key: string
  day: string
  offset: number
}

type Direction = 1 | -1

const GAP = 12
const NEAR_END = 220
const NEAR_START = 160
const SWIPE = 20
const KEYS: Record<string, Direction> = { ArrowDown: 1, PageDown: 1, ArrowUp: -1, PageUp: -1 }

/** Keeps the row that somebody looks at where it is while days come and go above it. */
export class AgendaScroll {
  readonly #key: string
  readonly #memory: NavigationMemory<AgendaPosition>
  #element: HTMLElement | undefined
  /** The date that is held at the top until its days are there. */
  #pinned: string | undefined
  #anchor: AgendaPosition | undefined
  /** The user's own hand moves the list. */
  #byUser = false
  #placed: number | undefined
  #top = 0
  /** All that is shown is as it should be, so that the place is worth remembering. */
  #settled = false
  /** Wants more days at an end. */
  onEdge: (direction: Direction) => void = () => {}

  constructor(key: string, date: string, memory: NavigationMemory<AgendaPosition>) {
    this.#key = key
    this.#memory = memory
    if (memory.saved?.key === key) this.#anchor = memory.saved
    else this.#pinned = date
  }

  /** The day to begin with. */
  get day(): string {
    return this.#pinned ?? this.#anchor!.day
  }

  pin(date: string): void {
    this.#pinned = date
    this.#anchor = undefined
    this.#memory.save({ key: this.#key, day: date, offset: GAP })
  }

  release(): void {
    this.#pinned = undefined
  }

  attach(element: HTMLElement): () => void {
    this.#element = element
    const end = new AbortController()
    const options = { passive: true, signal: end.signal }
    const moves = () => {
      this.#pinned = undefined
      this.#byUser = true
    }
    element.addEventListener('pointerdown', ({ target }) => target === element && moves(), options)
    element.addEventListener(
      'wheel',
      ({ deltaY }) => {
        moves()
        if (deltaY) this.#lookAhead(deltaY > 0 ? 1 : -1)
      },
      options,
    )
    element.addEventListener('keydown', ({ key }) => this.#keyDown(key, moves), options)
    let from = 0
    element.addEventListener(
      'touchstart',
      ({ touches }) => {
        moves()
        from = touches[0]!.clientY
      },
      options,
    )
    element.addEventListener(
      'touchend',
      ({ changedTouches }) => {
        const way = from - changedTouches[0]!.clientY
        if (Math.abs(way) > SWIPE) this.#lookAhead(way > 0 ? 1 : -1)
      },
      options,
    )
    element.addEventListener('scroll', () => this.#scrolled(), options)
    // A section that was hidden, or a narrower window, has moved the rows.
    const sizes = new ResizeObserver(() => this.place(this.#settled))
    sizes.observe(element)
    return () => {
      end.abort()
      sizes.disconnect()
    }
  }

  /** After every change of the rows. */
  place(settled: boolean): void {
    this.#settled = settled
    const element = this.#element
    if (!element?.clientHeight) return
    const day = this.#pinned ?? this.#anchor?.day
    const row = day && this.#rows().find(({ dataset }) => dataset.day! <= day && dataset.end! >= day)
    if (row) {
      const away = this.#offsetOf(row) - (this.#pinned ? GAP : this.#anchor!.offset)
      if (Math.abs(away) > 1) {
        element.scrollTop += away
        this.#placed = element.scrollTop
      }
    }
    if (this.#pinned && settled) {
      this.#pinned = undefined
      this.#capture()
    }
    this.#top = element.scrollTop
  }

  scrollTo(day: string): void {
    const row = this.#rows().find(({ dataset }) => dataset.day === day)
    if (!row || !this.#element) return
    this.#pinned = undefined
    this.#byUser = false
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
    this.#element.scrollBy({ top: this.#offsetOf(row) - GAP, behavior })
  }

  #keyDown(key: string, moves: () => void): void {
    const direction = KEYS[key]
    if (direction) {
      moves()
      this.#lookAhead(direction)
    } else if (key === 'Home' || key === 'End') {
      this.#pinned = undefined
      this.#byUser = false
    }
  }

  #scrolled(): void {
    const element = this.#element!
    const { scrollTop, clientHeight } = element
    const direction = scrollTop > this.#top ? 1 : -1
    this.#top = scrollTop
    const isOwn = scrollTop === this.#placed
    this.#placed = undefined
    if (isOwn || !clientHeight) return
    if (this.#byUser || this.#settled) this.#capture()
    if (this.#byUser) this.#lookAhead(direction)
  }

  #lookAhead(direction: Direction): void {
    if (this.#pinned || !this.#element) return
    const { scrollHeight, clientHeight, scrollTop } = this.#element
    const isNear = direction === 1 ? scrollHeight - clientHeight - scrollTop < NEAR_END : scrollTop < NEAR_START
    if (isNear) this.onEdge(direction)
  }

  #capture(): void {
    if (this.#pinned) return
    const first = this.#rows().find((row) => this.#offsetOf(row) + row.offsetHeight > GAP)
    this.#anchor = first && { key: this.#key, day: first.dataset.day!, offset: this.#offsetOf(first) }
    if (this.#anchor && this.#settled) this.#memory.save(this.#anchor)
  }

  #rows(): HTMLElement[] {
    return [...(this.#element?.querySelectorAll<HTMLElement>('[data-day]') ?? [])]
  }

  #offsetOf(row: HTMLElement): number {
    return row.getBoundingClientRect().top - this.#element!.getBoundingClientRect().top
  }
}
