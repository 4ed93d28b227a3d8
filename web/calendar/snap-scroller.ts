interface SnapOptions {
  axis: 'x' | 'y'
  /** The number of visible steps. A step is a day or a week. */
  visibleSteps: number
  /** The number of steps before the visible ones, and also after them. */
  hiddenSteps: number
  onScroll?(offset: number): void
  /**
   * Called when scrolling has ended `offset` steps from the middle. The caller then renders the content around that
   * position and calls `center`.
   */
  onSettle(offset: number): void
  /** Whether the element is used for something else, such as a drag. Then it doesn't settle. */
  isBusy?(): boolean
}

const SCROLL_END_TIMEOUT_MS = 180
/** In pixels. Shorter movements don't count as swipes. */
const MIN_SWIPE_DISTANCE = 60

/**
 * Lets the user scroll endlessly through days or weeks. Only a few steps before and after the visible ones are
 * rendered. When scrolling ends, the caller renders other days, and the scroll position returns to the middle, which
 * the user doesn't notice.
 */
export class SnapScroller {
  readonly #options: SnapOptions
  #element: HTMLElement | undefined
  #isTouched = false
  /** Whether the user has caused the scrolling, and not the page. */
  #isUserScrolling = false
  #timer = 0
  /** Where a touch began, and how far the element was scrolled at that moment. */
  #touchStart = { x: 0, offset: 0 }
  /** Steps of swipes for which there was nothing left to scroll. */
  #extraSteps = 0

  constructor(options: SnapOptions) {
    this.#options = options
  }

  attach(element: HTMLElement): () => void {
    this.#element = element
    const controller = new AbortController()
    const options = { passive: true, signal: controller.signal }
    const supportsScrollEnd = 'onscrollend' in element
    const scheduleSettle = () => {
      clearTimeout(this.#timer)
      this.#timer = window.setTimeout(() => this.#settle(), SCROLL_END_TIMEOUT_MS)
    }
    const handleTouchEnd = ({ changedTouches }: TouchEvent) => {
      this.#isTouched = false
      this.#countSwipe(changedTouches[0]!.clientX)
      scheduleSettle()
    }
    element.addEventListener(
      'scroll',
      ({ target }) => {
        if (target !== element) return
        this.#options.onScroll?.(this.#offset)
        if (supportsScrollEnd) clearTimeout(this.#timer)
        else scheduleSettle()
      },
      options,
    )
    element.addEventListener('scrollend', ({ target }) => target === element && this.#settle(), options)
    element.addEventListener(
      'touchstart',
      ({ touches }) => {
        this.#touchStart = { x: touches[0]!.clientX, offset: this.#offset }
        this.#isTouched = true
        this.#isUserScrolling = true
        clearTimeout(this.#timer)
      },
      options,
    )
    element.addEventListener('touchend', handleTouchEnd, options)
    element.addEventListener('touchcancel', handleTouchEnd, options)
    element.addEventListener(
      'wheel',
      ({ deltaX, shiftKey }) => {
        if (this.#options.axis === 'y' || deltaX || shiftKey) this.#isUserScrolling = true
      },
      options,
    )
    element.addEventListener(
      // Not "pointerdown", which is also sent for the second click on "Save event", when the scrollbar is in its place.
      'mousedown',
      ({ target, button }) => {
        // The user has grabbed the scrollbar, or scrolls with the middle button.
        if (target === element || button === 1) this.#isUserScrolling = true
      },
      options,
    )
    // Also centers the element when a hidden section is shown again.
    let lastStepSize = 0
    const resizeObserver = new ResizeObserver(() => {
      // If only the other dimension has changed, don't interrupt a swipe.
      if (lastStepSize === this.#stepSize) return
      lastStepSize = this.#stepSize
      this.center()
    })
    resizeObserver.observe(element)
    return () => {
      controller.abort()
      resizeObserver.disconnect()
      clearTimeout(this.#timer)
    }
  }

  center(): void {
    clearTimeout(this.#timer)
    this.#isUserScrolling = false
    this.#extraSteps = 0
    this.#scrollTo(0, 'instant')
  }

  /** Scrolls to this number of steps from the middle, even if it is still scrolling. */
  scrollBy(steps: number): void {
    this.#isUserScrolling = true
    this.#scrollTo(steps, matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth')
  }

  get #stepSize(): number {
    const { clientWidth = 0, clientHeight = 0 } = this.#element ?? {}
    if (!this.#element || !clientWidth) return 0
    const size = this.#options.axis === 'x' ? clientWidth : clientHeight
    // The sticky column at the edge doesn't scroll.
    const padding = Number.parseFloat(getComputedStyle(this.#element).scrollPaddingLeft) || 0
    return (size - padding) / this.#options.visibleSteps
  }

  get #offset(): number {
    const { axis, hiddenSteps } = this.#options
    const { scrollLeft = 0, scrollTop = 0 } = this.#element ?? {}
    if (!this.#stepSize) return 0
    const steps = Math.round((axis === 'x' ? scrollLeft : scrollTop) / this.#stepSize) - hiddenSteps
    return Math.min(hiddenSteps, Math.max(-hiddenSteps, steps))
  }

  #scrollTo(steps: number, behavior: ScrollBehavior): void {
    const position = (this.#options.hiddenSteps + steps) * this.#stepSize
    this.#element?.scrollTo({ [this.#options.axis === 'x' ? 'left' : 'top']: position, behavior })
  }

  /** Users often swipe again before the last page has come to rest. Those swipes are counted and added when it has. */
  #countSwipe(x: number): void {
    const { axis, visibleSteps, hiddenSteps } = this.#options
    const direction = Math.sign(this.#touchStart.offset)
    const wasScrolling = Math.abs(this.#touchStart.offset) > hiddenSteps / 2
    if (axis === 'x' && wasScrolling && (this.#touchStart.x - x) * direction > MIN_SWIPE_DISTANCE)
      this.#extraSteps += direction * visibleSteps
  }

  #settle(): void {
    if (this.#isTouched || !this.#stepSize || this.#options.isBusy?.()) return
    const offset = this.#offset
    if (offset && this.#isUserScrolling) this.#options.onSettle(offset + this.#extraSteps)
    else if (offset) this.center()
    this.#isUserScrolling = false
  }
}
