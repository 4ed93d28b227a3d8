import { type RefObject, useLayoutEffect, useRef } from 'react'
import { CLASS } from './class-names.ts'
import { type NavigationMemory, useNavigationMemory } from './navigation-memory.ts'

interface ScrollView {
  /** Whether the rows are rendered and can be measured. */
  ready: boolean
  /** The number of loaded rows. */
  count?: number
  hasMore?: boolean
  loadingMore?: boolean
  loadMore?(): void
  /** A row that also has to be loaded before the position can be restored. */
  restoreId?: string
  /** Called when the user scrolls, which ends restoring the position. */
  onCancel?(): void
}

interface ScrollMemoryRecord {
  /** The view of the list that the position belongs to. */
  key: string
  top: number
  count: number
  /** The `data-scroll-id` of the first visible row, and its distance from the top edge. */
  anchor?: string
  offset?: number
}

/**
 * Whether an element is scrolled down, according to its scroll events. Reading or setting `scrollTop` during rendering
 * would make the browser calculate the layout twice.
 */
const isScrolled = new WeakMap<HTMLElement, boolean>()

const MOVING_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ', 'Tab'])

/** Restores the scroll position of a list, even if newer rows were added above. */
export function useScrollMemory(
  scroller: RefObject<HTMLElement | null>,
  scope: string,
  area: string,
  key: string,
  view: ScrollView,
): void {
  const memory = useNavigationMemory<ScrollMemoryRecord>(scope, area)
  const keeper = useRef<ScrollKeeper>(undefined)

  // Runs after every render, because new or larger rows may make it possible to restore the position.
  useLayoutEffect(() => {
    const element = scroller.current
    if (element) trackScrolling(element)
    if (!keeper.current?.matches(element, key, memory)) {
      keeper.current?.stop()
      keeper.current = element && key && scope ? new ScrollKeeper(element, key, memory, view) : undefined
    }
    keeper.current?.update(view)
  })
  useLayoutEffect(
    () => () => {
      keeper.current?.stop()
      keeper.current = undefined
    },
    [],
  )
}

function trackScrolling(element: HTMLElement): void {
  if (isScrolled.has(element)) return
  isScrolled.set(element, false)
  element.addEventListener('scroll', () => isScrolled.set(element, element.scrollTop > 0), { passive: true })
}

/** Remembers the scroll position of one view. */
class ScrollKeeper {
  readonly #element: HTMLElement
  readonly #key: string
  readonly #memory: NavigationMemory<ScrollMemoryRecord>
  #view: ScrollView
  /** The position to restore. It is kept until the user scrolls, because the rows above it may still grow. */
  #target: ScrollMemoryRecord | undefined
  #restoredTop = 0
  /** In document order. Cleared when the contents change. */
  #rows: ArrayLike<HTMLElement> | undefined
  readonly #controller = new AbortController()
  readonly #sizes = new ResizeObserver(() => this.#restore())
  readonly #contents = new MutationObserver((changes) => this.#contentsChanged(changes))
  /** The first visible row, where it was at the latest scroll event. */
  #visibleRow: { row: HTMLElement; top: number; offset: number } | undefined

  constructor(element: HTMLElement, key: string, memory: NavigationMemory<ScrollMemoryRecord>, view: ScrollView) {
    this.#element = element
    this.#key = key
    this.#memory = memory
    this.#view = view
    this.#target = this.#savedPosition()
    if (!this.#target) {
      if (isScrolled.get(element)) element.scrollTop = 0
      memory.save({ key, top: 0, count: 0 })
    }
    this.#listen()
    this.#contents.observe(element, { childList: true, subtree: true })
    this.#contentsChanged([])
  }

  matches(element: HTMLElement | null, key: string, memory: NavigationMemory<ScrollMemoryRecord>): boolean {
    return this.#element === element && this.#key === key && this.#memory === memory
  }

  update(view: ScrollView): void {
    const reloads = this.#view.ready && !view.ready
    this.#view = view
    if (reloads) this.#target ??= this.#savedPosition()
    this.#restore()
    if (this.#needsMore()) view.loadMore?.()
  }

  stop(): void {
    this.#controller.abort()
    this.#element.style.overflowAnchor = ''
    this.#sizes.disconnect()
    this.#contents.disconnect()
    if (this.#target) this.#memory.save(this.#target)
  }

  /** Returns undefined for a list that was never scrolled, because there is nothing to restore. */
  #savedPosition(): ScrollMemoryRecord | undefined {
    const record = this.#memory.read()
    const hasPosition = record && (record.top > 0 || record.anchor !== undefined)
    return hasPosition && record.key === this.#key ? record : undefined
  }

  #listen(): void {
    const options = { passive: true, signal: this.#controller.signal }
    const onUserScroll = () => this.#userMoved()
    this.#element.addEventListener('wheel', onUserScroll, options)
    this.#element.addEventListener('touchstart', onUserScroll, options)
    this.#element.addEventListener('tavro-scroll-reset', onUserScroll, options)
    this.#element.addEventListener(
      'pointerdown',
      ({ target }) => {
        if (!(target instanceof Element && target.closest('[data-scroll-preserve]'))) this.#userMoved()
      },
      options,
    )
    this.#element.addEventListener(
      'keydown',
      (event) => {
        if (MOVING_KEYS.has(event.key)) this.#userMoved()
      },
      options,
    )
    this.#element.addEventListener('scroll', () => this.#scrolled(), options)
    // Because of `content-visibility`, rows only have their real height near the visible area.
    this.#element.addEventListener('contentvisibilityautostatechange', () => this.#restore(), options)
  }

  #scrolled(): void {
    const hasMoved = Math.abs(this.#element.scrollTop - this.#restoredTop) > 1
    if (this.#target && hasMoved && this.#canMeasure()) this.#userMoved()
    else this.#save()
  }

  #userMoved(): void {
    if (!this.#target) return
    this.#target = undefined
    this.#element.style.overflowAnchor = ''
    this.#view.onCancel?.()
    this.#save()
  }

  #save(): void {
    if (this.#target) {
      this.#memory.save(this.#target)
      return
    }
    if (!this.#canMeasure()) return
    const edge = this.#element.getBoundingClientRect().top
    this.#rows ??= this.#element.querySelectorAll<HTMLElement>('[data-scroll-id]')
    const row = firstVisibleRow(this.#rows, edge)
    const top = this.#element.scrollTop
    const offset = row ? row.getBoundingClientRect().top - edge : 0
    this.#visibleRow = row && { row, top, offset }
    this.#memory.save({
      key: this.#key,
      top,
      count: this.#view.count ?? 0,
      ...(row && { anchor: row.dataset.scrollId, offset }),
    })
  }

  #restore(): void {
    const target = this.#target
    if (!target || !this.#canMeasure()) return
    // Scroll anchoring by the browser would look as if the user had scrolled.
    this.#element.style.overflowAnchor = 'none'
    // A list that was at the top stays there, so that new mail is visible.
    const anchor = target.top > 0 && target.anchor !== undefined ? this.#row(target.anchor) : null
    const distance = anchor && anchor.getBoundingClientRect().top - this.#element.getBoundingClientRect().top
    const top = distance === null ? target.top : this.#element.scrollTop + distance - (target.offset ?? 0)
    this.#element.scrollTop = Math.max(0, top)
    this.#restoredTop = this.#element.scrollTop
  }

  #needsMore(): boolean {
    const { ready, count = 0, hasMore, loadingMore, restoreId } = this.#view
    if (!this.#target || !ready || loadingMore || !hasMore) return false
    return count < this.#target.count || (restoreId !== undefined && !this.#row(restoreId))
  }

  #contentsChanged(changes: MutationRecord[]): void {
    this.#rows = undefined
    this.#sizes.disconnect()
    if (!this.#target) {
      if (!CSS.supports('overflow-anchor', 'auto')) this.#keepRowInPlace(changes)
      return
    }
    const { firstElementChild, lastElementChild } = this.#element
    const inner = this.#element.querySelectorAll(`.${CLASS.reading}, ul`)
    for (const part of [this.#element, firstElementChild, lastElementChild, ...inner]) part && this.#sizes.observe(part)
    this.#restore()
  }

  /**
   * Safari doesn't do this itself: when new mail arrived at the top, somebody who reads further down would click the
   * wrong message.
   */
  #keepRowInPlace(changes: MutationRecord[]): void {
    const { row, top = 0, offset = 0 } = this.#visibleRow ?? {}
    // After the latest scroll movement, its event may not have been handled yet.
    if (!row || top === 0 || this.#element.scrollTop !== top || !this.#canMeasure()) return
    // A row that was renamed or completed may have gone elsewhere. The list must not follow it.
    const hasLeft = changes.some(({ removedNodes }) => [...removedNodes].some((node) => node.contains(row)))
    if (!hasLeft)
      this.#element.scrollTop += row.getBoundingClientRect().top - this.#element.getBoundingClientRect().top - offset
    this.#save()
  }

  #canMeasure(): boolean {
    return this.#view.ready && this.#element.clientHeight > 0
  }

  #row(id: string): HTMLElement | null {
    return this.#element.querySelector(`[data-scroll-id="${CSS.escape(id)}"]`)
  }
}

/** Uses a binary search, because measuring a thousand rows at every scroll event would be too slow. */
function firstVisibleRow(rows: ArrayLike<HTMLElement>, edge: number): HTMLElement | undefined {
  let from = 0
  let to = rows.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (bottomOf(rows[middle]!) > edge) to = middle
    else from = middle + 1
  }
  return rows[from]
}

/**
 * For rows in a part that isn't rendered because of `content-visibility`, measures that part. Measuring the row itself
 * would force the browser to lay it out.
 */
function bottomOf(row: HTMLElement): number {
  const visibleElement = row.checkVisibility({ contentVisibilityAuto: true }) ? row : row.parentElement!
  return visibleElement.getBoundingClientRect().bottom
}
