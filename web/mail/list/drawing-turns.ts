import { CLASS } from '../../ui/class-names.ts'

/** So far from the visible part rows are drawn, in pixels. */
const NEAR = 1000
/** So many blocks at most are left out in one frame. */
const MOST_LEFT = 4

/** Called when the rows of a block are to be drawn, or no longer: then with the height that they leave. */
type Draw = (place: 'near' | number) => void

interface Block {
  near: boolean
  /** Unknown until the first turn. */
  drawn?: boolean
  draw: Draw
}

/**
 * Says which blocks of a great list are drawn, and spreads the work when somebody jumps far: what they see comes at once,
 * what lies near it block by block, one in each frame, and what they have left goes last.
 */
export class DrawingTurns {
  readonly #blocks = new Map<Element, Block>()
  readonly #waiting = new Set<Element>()
  #list: Element | null = null
  #observer: IntersectionObserver | undefined
  #frame = 0

  watch(element: Element, draw: Draw): () => void {
    this.#list ??= element.closest(`.${CLASS.mailList}`)
    this.#observer ??= new IntersectionObserver((moments) => this.#moved(moments), {
      root: this.#list,
      rootMargin: `${NEAR}px 0px`,
    })
    this.#blocks.set(element, { near: true, draw })
    this.#observer.observe(element)
    return () => {
      this.#observer?.unobserve(element)
      this.#blocks.delete(element)
      this.#waiting.delete(element)
    }
  }

  #moved(moments: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting, boundingClientRect } of moments) {
      const block = this.#blocks.get(target)
      // While the whole list is hidden nothing has a height, and nothing needs to change.
      if (!block || boundingClientRect.height === 0) continue
      block.near = isIntersecting || target.contains(document.activeElement)
      if (block.near === block.drawn) this.#waiting.delete(target)
      else this.#waiting.add(target)
    }
    this.#turn()
  }

  #turn(): void {
    cancelAnimationFrame(this.#frame)
    for (const element of this.#next()) {
      const block = this.#blocks.get(element)!
      this.#waiting.delete(element)
      block.drawn = block.near
      block.draw(block.near ? 'near' : element.getBoundingClientRect().height)
    }
    if (this.#waiting.size > 0) this.#frame = requestAnimationFrame(() => this.#turn())
  }

  #next(): Element[] {
    const view = this.#list!.getBoundingClientRect()
    const away = (element: Element) => {
      const { top, bottom } = element.getBoundingClientRect()
      return Math.max(view.top - bottom, top - view.bottom)
    }
    const waiting = Map.groupBy(this.#waiting, (element) => this.#blocks.get(element)!.near)
    const coming = waiting.get(true) ?? []
    const visible = coming.filter((element) => away(element) < 0)
    if (visible.length > 0) return visible
    const nearest = coming.sort((one, other) => away(one) - away(other)).slice(0, 1)
    return [...nearest, ...(waiting.get(false) ?? []).slice(0, MOST_LEFT)]
  }
}
