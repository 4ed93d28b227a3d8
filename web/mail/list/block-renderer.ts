import { CLASS } from '../../ui/class-names.ts'

/** Rows are rendered up to this distance from the visible part, in pixels. */
const RENDER_DISTANCE = 1000
/** The number of blocks that are removed per frame. */
const MAX_REMOVED_PER_FRAME = 4

/**
 * Called with "near" when the rows of a block should be rendered, and with the height of the block when they should be
 * removed.
 */
type SetPlace = (place: 'near' | number) => void

interface Block {
  near: boolean
  /** Undefined until the first update. */
  isRendered?: boolean
  setPlace: SetPlace
}

/**
 * Decides which blocks of a long list are rendered, and spreads the work after a long jump: visible blocks are rendered
 * immediately, those near them one per frame, and distant ones are removed last.
 */
export class BlockRenderer {
  readonly #blocks = new Map<Element, Block>()
  readonly #waiting = new Set<Element>()
  #list: Element | null = null
  #observer: IntersectionObserver | undefined
  #frame = 0

  watch(element: Element, setPlace: SetPlace): () => void {
    this.#list ??= element.closest(`.${CLASS.mailList}`)
    this.#observer ??= new IntersectionObserver((entries) => this.#handleEntries(entries), {
      root: this.#list,
      rootMargin: `${RENDER_DISTANCE}px 0px`,
    })
    this.#blocks.set(element, { near: true, setPlace })
    this.#observer.observe(element)
    return () => {
      this.#observer?.unobserve(element)
      this.#blocks.delete(element)
      this.#waiting.delete(element)
    }
  }

  #handleEntries(entries: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      const block = this.#blocks.get(target)
      // While the list is hidden, all heights are 0 and nothing has to change.
      if (!block || boundingClientRect.height === 0) continue
      block.near = isIntersecting || target.contains(document.activeElement)
      if (block.near === block.isRendered) this.#waiting.delete(target)
      else this.#waiting.add(target)
    }
    this.#update()
  }

  #update(): void {
    cancelAnimationFrame(this.#frame)
    for (const element of this.#next()) {
      const block = this.#blocks.get(element)!
      this.#waiting.delete(element)
      block.isRendered = block.near
      block.setPlace(block.near ? 'near' : element.getBoundingClientRect().height)
    }
    if (this.#waiting.size > 0) this.#frame = requestAnimationFrame(() => this.#update())
  }

  #next(): Element[] {
    const view = this.#list!.getBoundingClientRect()
    const distanceOf = (element: Element) => {
      const { top, bottom } = element.getBoundingClientRect()
      return Math.max(view.top - bottom, top - view.bottom)
    }
    const waiting = Map.groupBy(this.#waiting, (element) => this.#blocks.get(element)!.near)
    const toRender = waiting.get(true) ?? []
    const visible = toRender.filter((element) => distanceOf(element) < 0)
    if (visible.length > 0) return visible
    const nearest = toRender.sort((one, other) => distanceOf(one) - distanceOf(other)).slice(0, 1)
    return [...nearest, ...(waiting.get(false) ?? []).slice(0, MAX_REMOVED_PER_FRAME)]
  }
}
