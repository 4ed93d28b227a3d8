interface SnapOptions {
  axis: 'x' | 'y'
  /** Steps that are in sight at once. */
  visible: number
  /** Steps before those, and as many after them. */
  beyond: number
  onMove?(offset: number): void
  /** The user has left it so many steps away; what it shows is to move by as many, and then `center`. */
  onSettle(offset: number): void
  /** Something else is being done with the surface, which turns no page. */
  isBusy?(): boolean
}

const QUIET_AFTER = 180
/** A finger that moved this far to the side wanted to turn the page. */
const SWIPE = 60

/** A surface that seems endless: it shows other days after each move, and is back in its middle in the same moment. */
export class SnapScroller {
  readonly #options: SnapOptions
  #element: HTMLElement | undefined
  #touched = false
  /** The user scrolls, and not the page itself. */
  #moved = false
  #timer = 0
  /** Where the finger was put down, and how far the surface was on its way then. */
  #from = { x: 0, offset: 0 }
  /** Steps that were swiped while there was nothing left to scroll. */
  #more = 0

  constructor(options: SnapOptions) {
    this.#options = options
  }

  attach(element: HTMLElement): () => void {
    this.#element = element
    const end = new AbortController()
    const options = { passive: true, signal: end.signal }
    const reportsEnd = 'onscrollend' in element
    const settleSoon = () => {
      clearTimeout(this.#timer)
      this.#timer = window.setTimeout(() => this.#settle(), QUIET_AFTER)
    }
    const lifted = ({ changedTouches }: TouchEvent) => {
      this.#touched = false
      this.#countSwipe(changedTouches[0]!.clientX)
      settleSoon()
    }
    element.addEventListener(
      'scroll',
      ({ target }) => {
        if (target !== element) return
        this.#options.onMove?.(this.#offset)
        if (reportsEnd) clearTimeout(this.#timer)
        else settleSoon()
      },
      options,
    )
    element.addEventListener('scrollend', ({ target }) => target === element && this.#settle(), options)
    element.addEventListener(
      'touchstart',
      ({ touches }) => {
        this.#from = { x: touches[0]!.clientX, offset: this.#offset }
        this.#touched = true
        this.#moved = true
        clearTimeout(this.#timer)
      },
      options,
    )
    element.addEventListener('touchend', lifted, options)
    element.addEventListener('touchcancel', lifted, options)
    element.addEventListener(
      'wheel',
      ({ deltaX, shiftKey }) => {
        if (this.#options.axis === 'y' || deltaX || shiftKey) this.#moved = true
      },
      options,
    )
    element.addEventListener(
      'pointerdown',
      ({ target, button }) => {
        // A scrollbar, or the wheel pressed down.
        if (target === element || button === 1) this.#moved = true
      },
      options,
    )
    // Also when a section that was hidden is shown again.
    let step = 0
    const sizes = new ResizeObserver(() => {
      // A line more or less beside it disturbs no swipe.
      if (step === this.#step) return
      step = this.#step
      this.center()
    })
    sizes.observe(element)
    return () => {
      end.abort()
      sizes.disconnect()
      clearTimeout(this.#timer)
    }
  }

  center(): void {
    clearTimeout(this.#timer)
    this.#moved = false
    this.#more = 0
    this.#scrollTo(0, 'instant')
  }

  /** So many steps away from the middle, wherever it is on its way to. */
  go(steps: number): void {
    this.#moved = true
    this.#scrollTo(steps, matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth')
  }

  get #step(): number {
    const { clientWidth = 0, clientHeight = 0 } = this.#element ?? {}
    if (!this.#element || !clientWidth) return 0
    const size = this.#options.axis === 'x' ? clientWidth : clientHeight
    // What stands still at its edge takes no part.
    const edge = Number.parseFloat(getComputedStyle(this.#element).scrollPaddingLeft) || 0
    return (size - edge) / this.#options.visible
  }

  get #offset(): number {
    const { axis, beyond } = this.#options
    const { scrollLeft = 0, scrollTop = 0 } = this.#element ?? {}
    if (!this.#step) return 0
    const steps = Math.round((axis === 'x' ? scrollLeft : scrollTop) / this.#step) - beyond
    return Math.min(beyond, Math.max(-beyond, steps))
  }

  #scrollTo(steps: number, behavior: ScrollBehavior): void {
    const place = (this.#options.beyond + steps) * this.#step
    this.#element?.scrollTo({ [this.#options.axis === 'x' ? 'left' : 'top']: place, behavior })
  }

  /** Swipes follow each other faster than pages come to rest. */
  #countSwipe(x: number): void {
    const { axis, visible, beyond } = this.#options
    const direction = Math.sign(this.#from.offset)
    const isOnItsWay = Math.abs(this.#from.offset) > beyond / 2
    if (axis === 'x' && isOnItsWay && (this.#from.x - x) * direction > SWIPE) this.#more += direction * visible
  }

  #settle(): void {
    if (this.#touched || !this.#step || this.#options.isBusy?.()) return
    const offset = this.#offset
    if (offset && this.#moved) this.#options.onSettle(offset + this.#more)
    else if (offset) this.center()
    this.#moved = false
  }
}
